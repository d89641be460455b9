/*
 * Sends audio to a speech server's "/inference" endpoint as a multipart form and decodes the JSON
 * reply into a transcript. Both transcribe functions build one Form, pass it to infer() together
 * with the body, and decode what comes back; transcribeWAV() puts the body together in memory,
 * while transcribeFile() hands out its bytes piece by piece. The Form must be the same for header
 * and body, since each Form draws its own boundary. languageCode() stands apart and turns a user's
 * word for a language into a code from the table.
 */
#include "models/whisper_client.h"

#include <algorithm>
#include <cmath>
#include <fstream>

#include "base/secrets.h"
#include "base/text.h"
#include "http/client.h"

namespace pelora::models {

namespace {

// The parts of a form, as texts that are sent one after the other.
class Form {
 public:
  std::string type() const { return "multipart/form-data; boundary=" + boundary_; }

  std::string field(std::string_view name, std::string_view value) const {
    return fmt::format("--{}\r\nContent-Disposition: form-data; name=\"{}\"\r\n\r\n{}\r\n", boundary_, name, value);
  }
  // Its content follows, then a line break.
  std::string fileHead(std::string name) const {
    // A quote would end the quoted filename, and a line break would end the header line, so these
    // are percent-encoded: a"b.wav becomes a%22b.wav.
    for (auto [bad, good] : {std::pair{"\"", "%22"}, {"\r", "%0D"}, {"\n", "%0A"}}) {
      name = text::replaceAll(std::move(name), bad, good);
    }
    return fmt::format(
        "--{}\r\nContent-Disposition: form-data; name=\"file\"; filename=\"{}\"\r\n"
        "Content-Type: application/octet-stream\r\n\r\n",
        boundary_, name);
  }
  // The times of each sentence, but not what else the language might be: that takes as long as the text.
  std::string wishes(std::string_view language) const {
    return field("temperature", "0.0") + field("response_format", "verbose_json") +
           field("no_language_probabilities", "true") + field("language", language);
  }
  // The two dashes after the boundary mark the end of the whole form; without them the server
  // would wait for another part.
  std::string end() const { return fmt::format("--{}--\r\n", boundary_); }

 private:
  // Drawn once for each Form, so that the Content-Type header and all the parts agree on it. It is
  // random so that the audio is very unlikely to contain it.
  const std::string boundary_ = randomHex(24);
};

// Comes with a status of success.
struct InferenceFailure {
  std::string error;

  void members(auto&& json) { json("error", error); }
};

Result<std::string> infer(const Context& context, std::string_view baseURL, const Form& form,
                          http::ClientRequest request) {
  while (baseURL.ends_with('/')) baseURL.remove_suffix(1);
  request.method = "POST";
  request.url = std::string(baseURL) + "/inference";
  request.headers = {{"Content-Type", form.type()}};
  auto reply = TRY_IN("inference " + request.url, http::fetch(context, request));
  // Looked at before the status, because an error text counts as failure even in a 200 reply. A
  // body that doesn't decode this way, or whose error is empty, goes on to the check of the
  // status.
  auto failed = json::decode<InferenceFailure>(reply.body);
  if (failed && !failed->error.empty()) return fail("inference: {}", text::cutBytes(failed->error, 300));
  if (reply.status >= 200 && reply.status <= 299) return std::move(reply.body);
  return fail("inference: status {}: {}", reply.status, text::cutBytes(text::trim(reply.body), 300));
}

// Those that the models have learnt. Each name in one word.
constexpr std::pair<std::string_view, std::string_view> languages[] = {
    {"af", "afrikaans"},  {"am", "amharic"},    {"ar", "arabic"},        {"as", "assamese"},   {"az", "azerbaijani"},
    {"ba", "bashkir"},    {"be", "belarusian"}, {"bg", "bulgarian"},     {"bn", "bengali"},    {"bo", "tibetan"},
    {"br", "breton"},     {"bs", "bosnian"},    {"ca", "catalan"},       {"cs", "czech"},      {"cy", "welsh"},
    {"da", "danish"},     {"de", "german"},     {"el", "greek"},         {"en", "english"},    {"es", "spanish"},
    {"et", "estonian"},   {"eu", "basque"},     {"fa", "persian"},       {"fi", "finnish"},    {"fo", "faroese"},
    {"fr", "french"},     {"gl", "galician"},   {"gu", "gujarati"},      {"ha", "hausa"},      {"haw", "hawaiian"},
    {"he", "hebrew"},     {"hi", "hindi"},      {"hr", "croatian"},      {"ht", "haitian"},    {"hu", "hungarian"},
    {"hy", "armenian"},   {"id", "indonesian"}, {"is", "icelandic"},     {"it", "italian"},    {"ja", "japanese"},
    {"jw", "javanese"},   {"ka", "georgian"},   {"kk", "kazakh"},        {"km", "khmer"},      {"kn", "kannada"},
    {"ko", "korean"},     {"la", "latin"},      {"lb", "luxembourgish"}, {"ln", "lingala"},    {"lo", "lao"},
    {"lt", "lithuanian"}, {"lv", "latvian"},    {"mg", "malagasy"},      {"mi", "maori"},      {"mk", "macedonian"},
    {"ml", "malayalam"},  {"mn", "mongolian"},  {"mr", "marathi"},       {"ms", "malay"},      {"mt", "maltese"},
    {"my", "myanmar"},    {"ne", "nepali"},     {"nl", "dutch"},         {"nn", "nynorsk"},    {"no", "norwegian"},
    {"oc", "occitan"},    {"pa", "punjabi"},    {"pl", "polish"},        {"ps", "pashto"},     {"pt", "portuguese"},
    {"ro", "romanian"},   {"ru", "russian"},    {"sa", "sanskrit"},      {"sd", "sindhi"},     {"si", "sinhala"},
    {"sk", "slovak"},     {"sl", "slovenian"},  {"sn", "shona"},         {"so", "somali"},     {"sq", "albanian"},
    {"sr", "serbian"},    {"su", "sundanese"},  {"sv", "swedish"},       {"sw", "swahili"},    {"ta", "tamil"},
    {"te", "telugu"},     {"tg", "tajik"},      {"th", "thai"},          {"tk", "turkmen"},    {"tl", "tagalog"},
    {"tr", "turkish"},    {"tt", "tatar"},      {"uk", "ukrainian"},     {"ur", "urdu"},       {"uz", "uzbek"},
    {"vi", "vietnamese"}, {"yi", "yiddish"},    {"yo", "yoruba"},        {"yue", "cantonese"}, {"zh", "chinese"}};

}  // namespace

Result<std::string> languageCode(std::string_view named) {
  auto name = text::lower(text::trim(named));
  // Cuts at the first separator: "de-DE" is "de-de" in lower case and becomes "de". Without a
  // separator the search gives npos, which min() turns into the full length, so the name stays
  // whole.
  name.resize(std::min(name.find_first_of("-_ "), name.size()));
  if (text::isOneOf(name, {"", "auto"})) return "";
  std::string known;
  for (auto [code, language] : languages) {
    if (text::isOneOf(name, {code, language})) return std::string(code);
    // Collects the codes passed so far; after a loop without a match it holds the whole list for
    // the error message.
    known += fmt::format("{}{}", known.empty() ? "" : ", ", code);
  }
  return fail("no language is called {} here - leave it out, or pass one of {}", text::quote(named), known);
}

Result<std::vector<TranscriptSegment>> transcribeWAV(const Context& context, const std::string& baseURL,
                                                     std::string_view wav) {
  Form form;
  auto body = form.fileHead("audio.wav");
  body += wav;
  body += "\r\n" + form.wishes("auto") + form.end();
  // A short clip has a short answer, so 4 << 20 = 4,194,304 bytes is the limit for the reply.
  auto reply = TRY(infer(context, baseURL, form, {.body = std::move(body), .longestBody = std::size_t(4) << 20}));
  auto said = TRY_IN("parse inference response", json::decode<Transcript>(reply));
  // Without segments the whole text becomes one that starts at 0 and has no known end, hence the
  // infinite HUGE_VAL. A successful result therefore holds at least one segment, though its text
  // may be empty.
  if (said.segments.empty()) return std::vector{TranscriptSegment{0, HUGE_VAL, std::move(said.text)}};
  return std::move(said.segments);
}

Result<Transcript> transcribeFile(const Context& context, const std::string& baseURL, const fs::path& audio,
                                  const std::string& language) {
  std::ifstream file(audio, std::ios::binary);
  if (!file) return fail(Error::ofSystem(errno).in("open audio"));

  Form form;
  // The fields come before the file, so this one text covers everything up to the first byte of
  // audio.
  std::string text =
      form.wishes(text::isBlank(language) ? "auto" : language) + form.fileHead(audio.filename());  // what is sent next
  // Fills the buffer in three stages: first what `text` holds, then the file, then the closing
  // text. It refers to `file`, `text` and `form` in this function, so they have to live until
  // infer() returns. `sent` belongs to the lambda itself and keeps the closing text from being
  // queued twice.
  auto upload = [&, sent = false](char* buffer, std::size_t size) mutable -> Result<std::size_t> {
    if (text.empty() && !sent) {
      file.read(buffer, std::streamsize(size));
      if (file.bad()) return fail(Error::ofSystem(errno).in("stream audio"));
      // The last read usually comes up short and sets the stream's fail bit, yet its bytes count.
      // With 100 bytes left and a buffer of 64, the calls give 64, then 36; the next one reads
      // nothing and moves on to the closing text.
      if (file.gcount() > 0) return std::size_t(file.gcount());
      text = "\r\n" + form.end();
      sent = true;
    }
    // copy() takes no more than fits, and what remains waits for the next call. Once the closing
    // text is used up, this gives 0, which ends the upload.
    size = text.copy(buffer, size);
    text.erase(0, size);
    return size;
  };
  // Long recordings bring many segments, so the reply may have 64 << 20 = 67,108,864 bytes,
  // sixteen times what a short clip gets.
  auto reply = TRY(infer(context, baseURL, form, {.upload = upload, .longestBody = std::size_t(64) << 20}));
  return TRY_IN("parse inference response", json::decode<Transcript>(reply));
}

}  // namespace pelora::models
