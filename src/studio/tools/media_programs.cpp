#include "studio/tools/media_programs.h"

#include <fcntl.h>
#include <re2/re2.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <map>

#include "base/json.h"
#include "base/text.h"
#include "studio/toolchain/tool_locator.h"
#include "studio/workspace/workspaces.h"

namespace pelora::studio {

namespace {

Result<fs::path> find(const Config& config, std::string_view tool) {
  if (auto found = resolveVideoTool(config, tool)) return found->path;
  return fail("{} is not installed - open Setup and install the video toolchain", tool);
}

// What ffprobe answers.
struct ProbedMedia {
  struct Stream {
    std::string type, codec, duration, colors, brightness, pixelShape;
    int width = 0, height = 0;
    std::vector<std::map<std::string, double>> sideData;
    std::map<std::string, std::string> tags;  // its language
    std::map<std::string, int> disposition;   // "attached_pic": 1 for a cover

    bool isTurned() const {
      return std::any_of(sideData.begin(), sideData.end(), [](auto each) { return std::abs(each["rotation"]) == 90; });
    }

    void members(auto&& json) {
      json("codec_type", type);
      json("codec_name", codec);
      json("width", width);
      json("height", height);
      json("duration", duration);
      json("color_space", colors);
      json("color_transfer", brightness);
      json("sample_aspect_ratio", pixelShape);
      json("side_data_list", sideData);
      json("tags", tags);
      json("disposition", disposition);
    }
  };

  std::vector<Stream> streams;
  std::map<std::string, std::string> format;

  void members(auto&& json) {
    json("streams", streams);
    json("format", format);
  }
};

// HDR films have room for what is brighter than white, which has 203 nits there (ITU-R BT.2408), and for deeper
// colours.
std::string fromScreenTo(const std::string& brightness) {
  if (!text::isOneOf(brightness, {"arib-std-b67", "smpte2084"})) return "";
  return fmt::format(
      "format=gbrap,zscale=min=gbr:rin=full:pin=bt709:tin=iec61966-2-1:m=gbr:r=full:p=bt2020:t={}:npl=203", brightness);
}

// All numbers are given: ffmpeg takes what doesn't tell its colours for SD, while players go by the size.
FilmColors colorsOf(const ProbedMedia::Stream& stream) {
  std::string_view colors = stream.width >= 1280 || stream.height > 576 ? "bt709" : "smpte170m";
  if (text::isOneOf(stream.colors, {"bt709", "smpte170m", "bt2020nc"})) colors = stream.colors;
  if (stream.colors == "bt470bg") colors = "smpte170m";  // which means the same
  auto filter = fmt::format(
      "scale=in_color_matrix={0}:out_color_matrix={0}:out_range=tv:flags=area+accurate_rnd,setparams=colorspace={1}",
      colors.substr(0, colors.find("nc")), colors);
  if (colors == "bt709") return {filter, {0.7152, 0.0722, 0.2126}};
  if (colors == "bt2020nc") return {filter, {0.6780, 0.0593, 0.2627}};
  return {filter, {0.587, 0.114, 0.299}};
}

// 1.33 for "4:3"
double stretchOf(const std::string& pixelShape) {
  const double width = std::strtod(pixelShape.c_str(), nullptr);
  const double height = std::strtod(pixelShape.c_str() + pixelShape.find(':') + 1, nullptr);
  return width > 0 && height > 0 ? width / height : 1;
}

// 0 for "N/A"
double secondsOf(const std::string& duration) { return std::max(std::strtod(duration.c_str(), nullptr), 0.0); }

// What programs say of a file that grows is true of a part of it, or that it is damaged.
Result<std::string> runOn(const fs::path& file, const Context& context, std::string_view what, const Command& command,
                          std::string_view input = {}) {
  std::error_code gone;
  const auto size = fs::file_size(file, gone);
  auto output = runMediaProgram(context, what, command, input);
  if (fs::file_size(file, gone) == size) return output;
  return fail("{}: {} {}", what, file.filename().string(),
              gone ? "can't be reached any more" : "is still being written - try again once it is complete");
}

}  // namespace

Result<std::string> runMediaProgram(const Context& context, std::string_view what, Command command,
                                    std::string_view input) {
  endWithThisThread(command);
  auto finished = run(context, command, input);
  if (auto ended = finished.succeeded(); !ended) {
    auto lastWords = videoTailOfOutput(text::isBlank(finished.errorOutput) ? finished.output : finished.errorOutput);
    return fail(ended.error().kind(), "{}: {}{}{}", what, ended.error().text(), lastWords.empty() ? "" : ": ",
                lastWords);
  }
  return std::move(finished.output);
}

Result<std::string> runFFmpeg(const Config& config, const Context& context, std::string_view what,
                              const std::vector<std::string>& arguments, const fs::path& folder,
                              std::string_view input) {
  // Without "-v error" its progress would fill the last lines, which explain a failure.
  Command command{TRY(find(config, "ffmpeg")), {"-nostdin", "-v", "error", "-y"}, folder};
  command.arguments.insert(command.arguments.end(), arguments.begin(), arguments.end());
  command.oneOutput = true;
  const auto source = std::ranges::find(arguments, "-i") + 1;
  auto complaints = TRY(runOn(folder / *source, context, what, command, input));
  for (auto line : text::split(complaints, "\n")) {  // it ends there as if the film did
    for (auto sign : {"Input/output error", "No space left on device"}) {
      if (line.find(sign) != line.npos) return fail("{}: {}", what, line);
    }
  }
  return complaints;
}

Result<> moveIntoWorkspace(const Context& context, const fs::path& made, const fs::path& workspace,
                           std::string_view relative) {
  auto place = TRY(workspaceOutputPath(workspace, relative));
  const Descriptor file(::open(made.c_str(), O_RDONLY | O_CLOEXEC));
  if (files::moveIntoPlace(file, made, place)) return {};
  auto draft = TRY(Draft::of(place, 0644, files::Links::replace));  // it is another disk
  TRY(files::readPieces(context, made, [&](std::string_view piece) { return draft.write(piece); }));
  return draft.replace();
}

Result<ProbedVideo> probeVideo(const Config& config, const Context& context, const fs::path& file) {
  constexpr auto entries =
      "stream=codec_type,codec_name,width,height,sample_aspect_ratio,duration,color_space,color_transfer:"
      "stream_side_data=rotation:stream_tags=language:stream_disposition=attached_pic:format=duration,format_name";
  Command command{TRY(find(config, "ffprobe")), {"-v", "error", "-show_entries", entries, "-of", "json", file}};
  auto output = TRY(runOn(file, context, "probe dimensions", command));
  auto answer = json::decode<ProbedMedia>(output).value_or(ProbedMedia());
  ProbedVideo probed;
  const ProbedMedia::Stream* firstSound = nullptr;
  for (auto& stream : answer.streams) {
    if (stream.type == "audio" && !stream.codec.empty()) {
      if (!firstSound) firstSound = &stream;
      if (stream.tags == firstSound->tags) probed.speakers.push_back(probed.sound.size());
    }
    if (stream.type == "audio") probed.sound.push_back(stream.codec);
    if (stream.type == "subtitle") probed.subtitles.push_back(stream.codec);
    if (stream.type != "video" || stream.disposition["attached_pic"] != 0 || probed.width > 0) continue;
    probed.width = stream.isTurned() ? stream.height : stream.width;
    probed.height = stream.isTurned() ? stream.width : stream.height;
    probed.isTurned = std::ranges::any_of(stream.sideData, [](auto& each) { return each.contains("rotation"); });
    probed.stretch = std::pow(stretchOf(stream.pixelShape), stream.isTurned() ? -1 : 1);
    probed.duration = secondsOf(stream.duration);
    probed.colors = colorsOf(stream);
    probed.fromScreen = fromScreenTo(stream.brightness);
  }
  if (probed.duration == 0) probed.duration = secondsOf(answer.format["duration"]);
  if (probed.duration == 0 && probed.width > 0) {  // as in what browsers record, but it has a last picture
    command.arguments = {"-v",      "error", "-select_streams", "V:0", "-show_entries", "packet=pts_time", "-of",
                         "csv=p=0", file};
    auto times = text::trimmed(TRY(runOn(file, context, "probe duration", command)));
    probed.duration = secondsOf(times.substr(times.rfind('\n') + 1));
  }
  if (probed.width > 0 && answer.format["format_name"] == "matroska,webm") {  // what browsers record
    // Calls begin small, and grow within the first minute.
    command.arguments = {
        "-v",   "error",         "-select_streams",    "V:0", "-skip_frame", "nokey", "-read_intervals",
        "%+60", "-show_entries", "frame=width,height", "-of", "csv=p=0",     file};
    const auto sizes = TRY(runOn(file, context, "probe sizes", command));
    re2::StringPiece rest(sizes);
    for (int width, height; RE2::FindAndConsume(&rest, R"((\d+),(\d+))", &width, &height);) {
      if (width * height > probed.width * probed.height)
        std::tie(probed.width, probed.height) = std::pair(width, height);
    }
  }
  return probed;
}

}  // namespace pelora::studio
