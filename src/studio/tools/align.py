# pelora-managed: align.py v1
# Edit freely: delete the marker line above and Pelora will stop replacing this file.
#
# Upgrades whisper's segment timings to word timings with WhisperX forced alignment. Reads
#   {"segments": [{"start", "end", "text"}]}
# and writes
#   {"segments": [{"start", "end", "text", "words": [{"word", "start", "end"}]}]}
import argparse
import json
import sys
import wave

import numpy
import whisperx


def read_audio(path):
    with wave.open(path, "rb") as audio:
        if (audio.getnchannels(), audio.getsampwidth(), audio.getframerate()) != (1, 2, 16000):
            sys.exit("align.py expects 16 kHz mono 16-bit PCM")
        samples = numpy.frombuffer(audio.readframes(audio.getnframes()), dtype="<i2")
    return samples.astype(numpy.float32) / 32768.0


def timed_words(segment):
    return [
        {"word": word.get("word", ""), "start": float(word["start"]), "end": float(word["end"])}
        for word in segment.get("words", [])
        if word.get("start") is not None and word.get("end") is not None
    ]


parser = argparse.ArgumentParser()
parser.add_argument("--audio", required=True)
parser.add_argument("--segments", required=True)
parser.add_argument("--out", required=True)
parser.add_argument("--language", default="en")
parser.add_argument("--device", default="cpu")
options = parser.parse_args()

audio = read_audio(options.audio)
with open(options.segments, encoding="utf-8") as file:
    segments = json.load(file)["segments"]

model, metadata = whisperx.load_align_model(language_code=options.language, device=options.device)
result = whisperx.align(segments, model, metadata, audio, options.device, return_char_alignments=False)

aligned = [
    {
        "start": float(segment.get("start") or 0.0),
        "end": float(segment.get("end") or 0.0),
        "text": segment.get("text", ""),
        "words": timed_words(segment),
    }
    for segment in result["segments"]
]
with open(options.out, "w", encoding="utf-8") as file:
    json.dump({"segments": aligned}, file, ensure_ascii=False)
print("aligned %d segments" % len(aligned))
