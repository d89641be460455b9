#include <re2/re2.h>

#include <algorithm>
#include <charconv>
#include <cmath>

#include "agents/access/turn_folder.h"
#include "base/json_object.h"
#include "base/secrets.h"
#include "base/text.h"
#include "studio/toolchain/tool_locator.h"
#include "studio/tools/media_programs.h"
#include "studio/tools/overlay_script.h"
#include "studio/tools/video_tools.h"
#include "studio/workspace/media_bin.h"

namespace pelora::studio {

namespace {

constexpr auto textDescription =
    "Burn one or more branded text overlays (titles, lower thirds, callout cards) into a video. The bridge builds the "
    "subtitle render itself, so pass plain text - never write drawtext filters by hand, they break on this FFmpeg "
    "build. Brand fonts dropped into assets/ are resolved by family name; system fonts work too. Writes the overlay "
    "script to intermediates/overlay-build/ for reproducibility.";

constexpr auto textSchema = R"json({
  "type": "object",
  "properties": {
    "input": {
      "type": "string",
      "description": "Workspace video to overlay onto, for example renders/rough-cut.mp4 or a media/ bin entry (linked sources are read in place)."
    },
    "output": {
      "type": "string",
      "description": "Workspace-relative output under renders/ or intermediates/, for example renders/titled.mp4. Never overwrite the input."
    },
    "overlays": {
      "type": "array",
      "description": "All texts of the video, up to 2000, such as its subtitles: they are burned in one pass.",
      "items": {
        "type": "object",
        "properties": {
          "text": {"type": "string", "description": "The text, verbatim. Newlines become line breaks. No escaping needed."},
          "start": {"type": "number", "description": "Seconds the overlay appears."},
          "end": {"type": "number", "description": "Seconds the overlay leaves."},
          "position": {
            "type": "string",
            "enum": ["top-left", "top-center", "top-right", "middle-left", "center", "middle-right", "bottom-left", "bottom-center", "bottom-right"],
            "description": "Placement preset (default bottom-center)."
          },
          "size": {"type": "integer", "description": "Font size in pixels of the source frame (default 48, range 8-400)."},
          "color": {"type": "string", "description": "Text colour as #RRGGBB (default #FFFFFF). Use the brand palette tokens' values from brand.md."},
          "font": {"type": "string", "description": "Font family name (default Arial). A brand font file placed in assets/ is found by its family name."},
          "box": {"type": "boolean", "description": "Draw a filled box behind the text (default false)."},
          "boxColor": {"type": "string", "description": "Box colour as #RRGGBB (default #000000)."},
          "boxOpacity": {"type": "number", "description": "Box opacity 0-1 (default 0.6)."},
          "animate": {"type": "string", "enum": ["fade", "slide", "none"], "description": "Entrance/exit: fade (default), slide up into place, or none."}
        },
        "required": ["text", "start", "end"]
      }
    }
  },
  "required": ["input", "output", "overlays"]
})json";

constexpr auto imageDescription =
    "Composite one image (logo bug, screenshot, product shot) over a video for a time window, with sizing, placement, "
    "opacity and fade handled by the bridge. Put brand images in assets/ or use a media/ bin file.";

constexpr auto imageSchema = R"json({
  "type": "object",
  "properties": {
    "input": {"type": "string", "description": "Workspace video to overlay onto, for example renders/rough-cut.mp4."},
    "output": {"type": "string", "description": "Workspace-relative output under renders/ or intermediates/. Never overwrite the input."},
    "image": {"type": "string", "description": "Workspace-relative png, jpg or webp, for example assets/logo.png."},
    "start": {"type": "number", "description": "Seconds the image appears (default 0)."},
    "end": {"type": "number", "description": "Seconds the image leaves (default: end of video)."},
    "position": {
      "type": "string",
      "enum": ["top-left", "top-center", "top-right", "middle-left", "center", "middle-right", "bottom-left", "bottom-center", "bottom-right"],
      "description": "Placement preset (default top-right)."
    },
    "width": {"type": "number", "description": "Image width as a fraction of the frame width, above 0 and at most 1 (default 0.2)."},
    "opacity": {"type": "number", "description": "Image opacity 0-1 (default 1)."},
    "fade": {"type": "number", "description": "Fade in/out duration in seconds (default 0.3, 0 disables, max 5)."}
  },
  "required": ["input", "output", "image"]
})json";

constexpr std::string_view videoOverlayOutputExts[] = {".mp4", ".mov", ".mkv"};
constexpr std::string_view videoOverlayImageExts[] = {".png", ".jpg", ".jpeg", ".webp"};
constexpr std::string_view fontExtensions[] = {".ttf", ".otf", ".ttc", ".otc", ".pfb"};
constexpr std::string_view writtenSubtitles[] = {"subrip", "ass", "mov_text", "webvtt", "text"};  // others are pictures
constexpr std::size_t largestImage = 256 << 20;

struct TextArguments {
  std::string input, output;
  std::vector<json::Raw> overlays;

  void members(auto&& json) {
    json("input", input);
    json("output", output);
    json("overlays", overlays);
  }
};

struct ImageArguments {
  std::string input, output, image, position;
  DecimalNumber start, end, width{0.2}, opacity{1}, fade{0.3};

  void members(auto&& json) {
    json("input", input);
    json("output", output);
    json("image", image);
    json("start", start);
    json("end", end);
    json("position", position);
    json("width", width);
    json("opacity", opacity);
    json("fade", fade);
  }
};

bool hasExtension(const fs::path& file, const auto& extensions) {
  return text::isOneOf(text::lower(file.extension().string()), extensions);
}

Result<std::string> videoOverlayOutputRel(const fs::path& workspace, std::string_view output) {
  if (text::isBlank(output)) return fail("output is required, for example renders/titled.mp4");
  auto path = fs::path(pathInWorkspace(workspace, output)).lexically_normal();
  auto name = path.string();
  if (!name.starts_with("renders/") && !name.starts_with("intermediates/")) {
    return fail("output {} must live under renders/ or intermediates/", text::quote(name));
  }
  if (hasExtension(path, videoOverlayOutputExts)) return name;
  return fail("output {} must be an mp4, mov or mkv file", text::quote(name));
}

Result<> rejectInPlaceOutput(const fs::path& source, const fs::path& output) {
  std::error_code missing;
  if (source != output && !fs::equivalent(source, output, missing)) return {};
  return fail("output must not be the input file - write to a new name under renders/ or intermediates/");
}

// "titled" for "renders/titled.mp4", without what would mean something in a filter: agents may use the script again.
std::string buildNameOf(const std::string& output) {
  auto name = fs::path(output).stem().string();
  RE2::GlobalReplace(&name, R"([^\w.-]+)", "-");
  return name.empty() || name == "-" ? "overlay" : name;
}

// A video on its way from one file to another.
struct Render {
  std::shared_ptr<const Config> config;
  fs::path workspace, source;
  std::string output;    // told from the workspace
  Descriptor lock;       // no other render writes the same files meanwhile
  TemporaryFolder work;  // for what ffmpeg makes
  ProbedVideo video;     // the source
};

// For arguments that are right otherwise: another render of that name may take its time.
Result<Render> beginRender(VideoSession& session, const Context& context, const std::string& input,
                           std::string_view wantedOutput) {
  auto config = session.bridge.config();
  auto workspace = TRY(session.workspace());
  auto source = TRY(resolveVideoMediaSource(workspace, input));
  auto output = TRY(videoOverlayOutputRel(workspace, wantedOutput));
  TRY(workspaceOutputPath(workspace, output));  // before all the work
  TRY(rejectInPlaceOutput(source, workspace / output));
  auto lockFile = fmt::format("intermediates/overlay-build/.{}.lock", buildNameOf(output));
  auto lock = TRY(files::lock(context, TRY(workspaceOutputPath(workspace, lockFile))));
  auto work = TRY(agents::makeToolFolder(*config));
  auto video = TRY(probeVideo(*config, context, source));
  if (video.width == 0 || video.height == 0)
    return fail("probe dimensions: unexpected ffprobe output \"\" - {} has no pictures", input);
  return Render{config, workspace, source, output, std::move(lock), std::move(work), video};
}

Result<> startsWithin(const ProbedVideo& video, double start) {
  if (video.duration <= 0 || start < video.duration) return {};  // some don't tell how long they are
  return fail("start {:.2f}s is at or past the end of the video ({:.2f}s) - nothing would be overlaid", start,
              video.duration);
}

// Whether it is heard on all that plays a file of that kind.
bool takesSound(std::string_view extension, std::string_view codec) {
  if (extension == ".mkv" || text::isOneOf(codec, {"aac", "mp3"})) return true;
  return extension == ".mov" && codec.starts_with("pcm_");
}

std::vector<std::string> encodingFor(const Render& render) {
  const auto extension = text::lower(fs::path(render.output).extension().string());
  const auto& sound = render.video.sound;
  std::vector<std::string> encoding;
  bool copies = true;
  for (std::size_t i = 0; i < sound.size(); ++i) {
    if (sound[i].empty()) continue;  // phones add a track that only they know
    copies = copies && takesSound(extension, sound[i]);
    encoding.insert(encoding.end(), {"-map", fmt::format("0:a:{}", i)});  // each microphone may have its own
  }
  for (std::size_t i = 0; i < render.video.subtitles.size(); ++i) {
    if (!text::isOneOf(render.video.subtitles[i], writtenSubtitles)) continue;
    encoding.insert(encoding.end(), {"-map", fmt::format("1:s:{}", i)});
  }
  // Players show no other pixels.
  encoding.insert(encoding.end(), {"-c:v", "libx264", "-crf", "18", "-preset", "veryfast", "-pix_fmt", "yuv420p",
                                   "-c:s", extension == ".mkv" ? "ass" : "mov_text", "-c:a", copies ? "copy" : "aac"});
  // They know no other places of AAC sound, such as the sides, from which that of camcorders comes.
  if (!copies) encoding.insert(encoding.end(), {"-af", "aformat=channel_layouts=mono|stereo|5.1"});
  return encoding;
}

// What comes before anything lies over the film. Browsers record a picture when there is a new one: ffmpeg takes that
// for up to a thousand a second, and a title in a pause would never be seen. The half pictures of tapes and camcorders
// are made whole, as no player does it afterwards. Windows are recorded in each size that they get: all pictures find
// their place in one, before any filter that bears no other size. The encoder takes even sizes only, and so does `pad`.
std::string preparing(const ProbedVideo& video) {
  return fmt::format(
      "scale={0}:{1}:force_original_aspect_ratio=decrease:eval=frame,"
      "pad=ceil({0}/2)*2:ceil({1}/2)*2:-1:-1:eval=frame,"
      "yadif=deint=interlaced,fps='if(between(source_fps,1,240),source_fps,30)',"
      "crop=trunc({0}/2)*2:trunc({1}/2)*2:0:0,{2},format=yuv420p",
      video.width, video.height, video.colors.filter);
}

struct Rendered {
  std::uint64_t size;
  std::string complaints;  // of ffmpeg
};

// An earlier file of that name stays until the new one is whole. `filter` is what comes between the source and the
// encoder.
Result<Rendered> renderOverlayOutput(const Context& context, const Render& render, std::string_view label,
                                     const std::vector<std::string>& filter) {
  auto part = render.work.path() / ("video" + fs::path(render.output).extension().string());
  // For pictures of another size ffmpeg makes new filters, and forgets what the old ones still hold. They go on
  // instead, but for the one with which it turns the films of phones: that would crash. The film comes a second time
  // for the subtitles: ffmpeg reads on until the next one, and would keep all pictures before it.
  std::vector<std::string> arguments = {
      "-reinit_filter:v", render.video.isTurned ? "1" : "0", "-i", render.source, "-i", render.source};
  for (const auto& more : {filter, encodingFor(render), {part.string()}}) {
    arguments.insert(arguments.end(), more.begin(), more.end());
  }
  auto complaints = TRY(runFFmpeg(*render.config, context, label, arguments, render.work.path()));
  if (complaints.find("partial file") != complaints.npos) return fail("{}: the film is only a partial file", label);
  const Command firstPicture{TRY(resolveVideoTool(*render.config, "ffprobe")).path,
                             {"-v", "error", "-select_streams", "v:0", "-read_intervals", "%+#1", "-show_entries",
                              "packet=size", "-of", "csv=p=0", part}};
  if (text::isBlank(TRY(runMediaProgram(context, label, firstPicture))))
    return fail("{}: ffmpeg reported success but wrote no pictures", label);
  TRY_IN(fmt::format("{}: move the finished render into place", label),
         moveIntoWorkspace(context, part, render.workspace, render.output));
  std::error_code unknown;
  return Rendered{fs::file_size(render.workspace / render.output, unknown), std::move(complaints)};
}

// Boxes stand in their place.
std::string missingCharacters(std::string_view complaints) {
  constexpr std::string_view sign = "failed to find any fallback with glyph 0x";
  std::string missing;
  for (auto at = complaints.find(sign); at != complaints.npos; at = complaints.find(sign, at)) {
    at += sign.size();
    std::uint32_t code = 0;
    std::from_chars(complaints.data() + at, complaints.data() + complaints.size(), code, 16);
    auto character = text::toText(char32_t(code));
    if (missing.find(character) == missing.npos) missing += character;
  }
  if (missing.empty()) return "";
  return fmt::format("{} - no font here has them; put one that does into assets/ and name its family", missing);
}

// The user's fonts alone. All files of their folder are read into memory, and `assets` may hold whole films.
void gatherFonts(const fs::path& workspace, const fs::path& folder) {
  std::error_code ignored;  // a font that can't be had is replaced by another
  fs::create_directory(folder, ignored);
  for (const auto& entry : fs::directory_iterator(workspace / "assets", ignored)) {
    const auto& file = entry.path();
    if (!hasExtension(file, fontExtensions) || !videoToolFileIsRegular(file)) continue;
    fs::create_symlink(file, folder / file.filename(), ignored);
  }
}

// Gives them the colours by which they look in an HDR film as they do elsewhere.
Result<> suitFilm(const Context& context, const Render& render, std::vector<VideoTextOverlay>& overlays) {
  const auto& filter = render.video.fromScreen;
  if (filter.empty()) return {};
  auto picture = fmt::format("P6\n2 {} 255\n", overlays.size());
  for (const auto& overlay : overlays) picture += TRY(pixelOf(overlay.color)) + TRY(pixelOf(overlay.boxColor));
  const auto file = render.work.path() / "colors";
  TRY(runFFmpeg(*render.config, context, "convert colors",
                {"-i", "-", "-vf", filter, "-pix_fmt", "rgb24", "-f", "rawvideo", file}, {}, picture));
  const auto colors = toHex(TRY(files::read(file)));
  for (std::size_t i = 0; i < overlays.size(); ++i) {
    overlays[i].color = colors.substr(i * 12, 6);
    overlays[i].boxColor = colors.substr(i * 12 + 6, 6);
  }
  return {};
}

// The filter that draws them. Greys are the same in all films; other colours are drawn into each plane apart.
Result<std::string> drawing(const Render& render, const std::vector<VideoTextOverlay>& overlays) {
  const auto& video = render.video;
  std::vector<std::string> scripts, filters;
  for (int number = 0; number < 3; ++number) {
    const Plane plane{number, video.colors.light};
    scripts.push_back(TRY(buildOverlayASS(video.width, video.height, overlays, &plane)));
    TRY_IN("write the overlay script",
           files::create(render.work.path() / fmt::format("{}.ass", number), scripts[number]));
    filters.push_back(fmt::format("ass={}.ass:fontsdir=fonts:original_size={}x{}", number,
                                  std::lround(video.width * video.stretch), video.height));
  }
  if (scripts[1] == scripts[2]) return filters[0];
  return fmt::format("split=3[a][b][c];[a]{}[a];[b]{}[b];[c]{}[c];[a][b]blend=c1_opacity=0[a];[a][c]blend=c2_opacity=0",
                     filters[0], filters[1], filters[2]);
}

Result<json::Raw> overlayText(VideoSession& session, const Context& context, const TextArguments& arguments) {
  auto overlays = TRY(parseVideoTextOverlays(arguments.overlays));
  auto render = TRY(beginRender(session, context, arguments.input, arguments.output));
  for (std::size_t i = 0; i < overlays.size(); ++i) {
    TRY_IN(fmt::format("overlay {}", i + 1), startsWithin(render.video, overlays[i].start));
  }
  auto script = TRY(buildOverlayASS(render.video.width, render.video.height, overlays));
  auto scriptPath = fmt::format("intermediates/overlay-build/{}.ass", buildNameOf(render.output));
  auto scriptFile = TRY(workspaceOutputPath(render.workspace, scriptPath));
  TRY_IN("write the overlay script", files::replace(scriptFile, script, 0644, files::Links::replace));
  TRY_IN("prepare the assets folder", workspaceFolder(render.workspace, "assets"));

  gatherFonts(render.workspace, render.work.path() / "fonts");
  TRY(suitFilm(context, render, overlays));
  auto filter = fmt::format("{},{}", preparing(render.video), TRY(drawing(render, overlays)));
  auto rendered = TRY(
      renderOverlayOutput(context, render, "render text overlays", {"-map", "0:V:0", "-vf", filter, "-v", "warning"}));
  return videoToolResult(json::object("missingCharacters", missingCharacters(rendered.complaints), json::OmitEmpty,
                                      "output", render.output, "overlayCount", overlays.size(), "overlayScript",
                                      scriptPath, "sizeBytes", rendered.size, "videoOverlayApplied", true));
}

Result<std::string> readImage(const fs::path& workspace, const std::string& image) {
  if (image.empty()) return fail("image is required, for example assets/logo.png or media/logo.png");
  if (!hasExtension(image, videoOverlayImageExts)) {
    return fail("image {} must be a png, jpg or webp file", text::quote(image));
  }
  auto file = TRY_IN(fmt::format("image {} is not in the workspace", text::quote(image)),
                     resolveVideoMediaSource(workspace, image));
  return files::read(file, largestImage);
}

Result<> check(const ImageArguments& arguments) {
  if (arguments.end > 0 && arguments.start >= arguments.end) {
    return fail("end {:.2f}s is before start {:.2f}s", arguments.end.value, arguments.start.value);
  }
  if (arguments.width <= 0 || arguments.width > 1) {
    return fail("width {} is out of range: pass a fraction of the frame width between 0 and 1", arguments.width.value);
  }
  if (arguments.opacity <= 0 || arguments.opacity > 1) {
    return fail("opacity {} is out of range (0-1]", arguments.opacity.value);
  }
  if (arguments.fade < 0 || arguments.fade > 5) {
    return fail("fade {} is out of range (0-5 seconds)", arguments.fade.value);
  }
  return {};
}

// When the image leaves: with the video's last picture at the latest.
Result<double> endOf(const ImageArguments& arguments, const ProbedVideo& video) {
  TRY(startsWithin(video, arguments.start));
  double end = arguments.end > 0 ? arguments.end.value : video.duration;
  if (end <= 0) return fail("probe duration: the video doesn't tell how long it is - pass end");
  return video.duration > 0 ? std::min(end, video.duration) : end;
}

// The image in the size in which it lies in the film's pictures. ffmpeg decodes it anew for each picture of the video,
// and would go on for ever with a broken one; it would also take some names for patterns.
Result<std::string> prepareImage(const Context& context, const Render& render, const std::string& image, int width,
                                 const std::string& content) {
  auto path = (render.work.path() / "image.png").string();
  auto filter = fmt::format("format=rgba,scale={0}:round({0}*ih/iw*{1})", width, render.video.stretch);
  if (const auto& colors = render.video.fromScreen; !colors.empty()) filter += "," + colors;
  TRY(runFFmpeg(*render.config, context, fmt::format("read image {}", text::quote(image)),
                {"-xerror", "-i", "-", "-frames:v", "1", "-vf", filter, path}, render.workspace, content));
  return path;
}

Result<json::Raw> overlayImage(VideoSession& session, const Context& context, const ImageArguments& arguments) {
  auto image = text::trimmed(arguments.image);
  auto content = TRY(readImage(TRY(session.workspace()), image));
  TRY(check(arguments));
  auto render = TRY(beginRender(session, context, arguments.input, arguments.output));

  VideoImageOverlay overlay{.width = std::max(1, int(render.video.width * arguments.width)),
                            .film = preparing(render.video),
                            .colors = render.video.colors.filter,
                            .opacity = arguments.opacity,
                            .start = arguments.start,
                            .fade = arguments.fade};
  overlay.end = TRY(endOf(arguments, render.video));
  if (!text::isBlank(arguments.position)) overlay.position = text::trimmed(arguments.position);
  auto graph = TRY(buildImageOverlayFilter(overlay));
  auto prepared = TRY(prepareImage(context, render, image, overlay.width, content));
  auto rendered = TRY(renderOverlayOutput(
      context, render, "render image overlay",
      {"-loop", "1", "-t", fmt::format("{}", overlay.end), "-i", prepared, "-filter_complex", graph}));
  const std::vector window{overlay.start, overlay.end};
  return videoToolResult(json::object("image", image, "output", render.output, "sizeBytes", rendered.size,
                                      "videoOverlayApplied", true, "window", window));
}

}  // namespace

Tool overlayTextTool(VideoSession& session) {
  return {.name = "video_overlay_text",
          .description = textDescription,
          .inputSchema = {textSchema},
          .run = calling(overlayText, session)};
}

Tool overlayImageTool(VideoSession& session) {
  return {.name = "video_overlay_image",
          .description = imageDescription,
          .inputSchema = {imageSchema},
          .run = calling(overlayImage, session)};
}

}  // namespace pelora::studio
