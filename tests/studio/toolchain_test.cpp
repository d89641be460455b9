#include <gmock/gmock.h>

#include "base/crypto.h"
#include "base/secrets.h"
#include "fakes/call.h"
#include "fakes/machine.h"
#include "fakes/patience.h"
#include "fakes/tar.h"
#include "fakes/zip.h"
#include "http/replies.h"
#include "http/server.h"
#include "studio/toolchain/doctor.h"
#include "studio/toolchain/tool_locator.h"
#include "studio/toolchain/toolchain_routes.h"
#include "studio/workspace/workspaces.h"

using testing::HasSubstr;
using testing::StartsWith;

namespace pelora::studio {
namespace {

using fakes::need;

// A program that tells its version.
std::string tool(std::string_view version) { return fmt::format("#!/bin/sh\necho {}\n", version); }

// The page that sets the video tools up, with a server of its own for the manifest and the downloads.
class Toolchain : public testing::Test {
 protected:
  Toolchain() { addToolchainRoutes(room, *machine.bridge); }
  ~Toolchain() override { site.shutdown(); }

  std::string siteURL() {
    if (site.port() == 0) need(site.listen());
    return fmt::format("http://127.0.0.1:{}", site.port());
  }

  // `archive` as it stands in the manifest.
  std::string offer(std::string_view key, std::string_view version, std::string_view archive, std::string bytes,
                    std::string_view paths) {
    download = std::move(bytes);
    return fmt::format(R"({{"key":"{}","name":"The tool","version":"{}","license":"MIT","platforms":{{"{}":{{)"
                       R"("url":"{}/download","sha256":"{}","sizeBytes":5,"archive":"{}","pathsInArchive":[{}]}}}}}})",
                       key, version, videoToolsPlatformKey(), siteURL(), toHex(sha256(download)), archive, paths);
  }
  void publish(const std::string& tools, const std::string& environments = "") {
    manifest = fmt::format(R"({{"version":1,"tools":[{}],"environments":[{}]}})", tools, environments);
  }

  fakes::Recorder call(const std::string& method, const std::string& path, const std::string& body = "") {
    return fakes::call(room, method, "/video-studio/" + path, body, {{"Origin", "pelora-app://localhost"}}, patience);
  }
  // The last event.
  std::string install(const std::string& what, const std::string& key) {
    auto events = call("POST", what + "/install", fmt::format(R"({{"key":"{}"}})", key)).body;
    return events.substr(events.rfind("data: "));
  }
  std::vector<std::string> filesOf(const std::string& folder) {
    std::vector<std::string> names;
    for (const auto& entry : fs::directory_iterator(tools / folder)) names.push_back(entry.path().filename());
    return names;
  }

  std::string manifest, download;
  std::function<void(http::Request& request, http::ResponseWriter& reply)> onDownload;
  http::Server site{[this](http::Request& request, http::ResponseWriter& reply) {
    if (request.path == "/manifest") return http::writeJSONText(reply, 200, manifest);
    if (onDownload) return onDownload(request, reply);
    (void)reply.write(download);
  }};
  fakes::Machine machine{{}, [this](Config& config) { config.videoToolManifestURL = siteURL() + "/manifest"; }};
  const fs::path tools = videoToolsDir(*machine.bridge->config());
  const Context patience = fakes::patience();
  Room room;
};

TEST_F(Toolchain, ReplacesAToolOnlyByOneThatRuns) {
  constexpr auto paths = R"({"from":"a/probe","to":"ffprobe"},{"from":"a/ffmpeg","to":"FFmpeg.exe"})";
  auto publishFFmpeg = [&](std::string_view version, const std::string& program) {
    publish(offer("ffmpeg", version, "zip", fakes::zipOf({{"a/ffmpeg", program}, {"a/probe", tool(version)}}), paths));
  };
  auto installed = [&] { return need(files::read(tools / "ffmpeg/ffprobe")); };
  constexpr auto done = "data: {\"file\":\"ffmpeg\",\"phase\":\"done\",\"bytes\":0,\"total\":0,\"percent\":100}\n\n";

  publishFFmpeg("1 beta", tool("1"));
  EXPECT_EQ(install("tools", "ffmpeg"), done);
  publishFFmpeg("2", "#!/bin/sh\nexit 3\n");
  EXPECT_THAT(install("tools", "ffmpeg"), HasSubstr("\"installed FFmpeg.exe does not run: exit status 3\""));
  EXPECT_EQ(installed(), tool("1 beta"));
  EXPECT_THAT(filesOf("ffmpeg"), testing::UnorderedElementsAre("ffprobe", "FFmpeg.exe", ".pelora-version"));
  publishFFmpeg("2", "");
  manifest.replace(manifest.find("a/ffmpeg"), 8, "b/ffmpeg");
  EXPECT_THAT(install("tools", "ffmpeg"), HasSubstr("\"archive is missing b/ffmpeg\""));
  EXPECT_EQ(installed(), tool("1 beta"));
  EXPECT_EQ(need(files::read(tools / "ffmpeg/.pelora-version")), "1 beta");
  EXPECT_TRUE(fs::exists(tools / ".downloads/ffmpeg-1-beta.zip"));

  need(files::replace(tools / "ffmpeg" / fmt::format("{}killed", Draft::prefix), "part"));
  publishFFmpeg("3", tool("3"));
  EXPECT_EQ(install("tools", "ffmpeg"), done);
  EXPECT_EQ(installed(), tool("3"));
  EXPECT_THAT(filesOf("ffmpeg"), testing::UnorderedElementsAre("ffprobe", "FFmpeg.exe", ".pelora-version"));

  // Others go on with the old one while the new one is tried.
  publishFFmpeg("4", fmt::format("#!/bin/sh\ncp \"{0}/ffprobe\" \"{0}/used\"\n", (tools / "ffmpeg").string()));
  EXPECT_EQ(install("tools", "ffmpeg"), done);
  EXPECT_EQ(need(files::read(tools / "ffmpeg/used")), tool("3"));
  EXPECT_EQ(installed(), tool("4"));
}

TEST_F(Toolchain, GoesOnWithADownloadThatWasCut) {
  publish(offer("uv", "1", "none", tool("1"), ""));
  onDownload = [&](http::Request&, http::ResponseWriter& reply) {
    reply.headers().set("Content-Length", std::to_string(download.size()));
    (void)reply.write(download.substr(0, 9));
    (void)reply.flush();
    reply.breakOff();
  };
  EXPECT_THAT(install("tools", "uv"), HasSubstr("\"phase\":\"error\""));
  std::string range;
  onDownload = [&](http::Request& request, http::ResponseWriter& reply) {
    range = request.headers.get("Range");
    reply.start(206);
    (void)reply.write(download.substr(9));
  };
  EXPECT_THAT(install("tools", "uv"), HasSubstr("\"done\""));
  EXPECT_EQ(range, "bytes=9-");
  EXPECT_EQ(need(files::read(tools / "uv/uv")), tool("1"));
}

TEST_F(Toolchain, InstallsAToolOnlyOnceAtATime) {
  publish(offer("uv", "1", "none", tool("1"), ""));
  const std::string wanted = R"({"key":"uv"})";
  const Context page, done;
  onDownload = [&, isFirst = true](http::Request&, http::ResponseWriter& reply) mutable {
    if (!std::exchange(isFirst, false)) return void(reply.write(download));
    auto refused = call("POST", "tools/install", wanted);
    EXPECT_EQ(refused.status, 409);
    EXPECT_EQ(refused.body, "{\"error\":\"an install of uv is already in progress\"}\n");
    // It is loaded anew: before the server notices, and before its install has ended.
    Tasks leaving;
    need(leaving.start("leaving", [&](const Context& context) {
      (void)context.sleep(200ms);
      page.cancel();
    }));
    EXPECT_THAT(install("tools", "uv"), HasSubstr("\"done\""));
    done.cancel();
  };
  fakes::call(room, "POST", "/video-studio/tools/install", wanted, {{"Origin", "pelora-app://localhost"}}, page);
  EXPECT_TRUE(done.awaitEnd(patience));
}

TEST_F(Toolchain, WritesNothingElsewhere) {
  need(files::makeFolders(tools / "environments/whisperx"));
  auto path = [](std::string_view to) { return fmt::format(R"({{"from":"a","to":"{}"}})", to); };
  for (auto to : {"", ".", "..", "/tmp/a", "../a", "b/../../a", "b/"}) {
    publish(offer("uv", "1", "zip", fakes::zipOf({{"a", tool("1")}}), path(to)));
    EXPECT_THAT(install("tools", "uv"), HasSubstr("escapes the tool directory")) << to;
  }
  for (auto key : {"..", ".", "../environments", "a/b", "a\\\\b", "\\u0000", ".downloads"}) {
    publish(offer(key, "1", "none", tool("1"), ""),
            fmt::format(R"({{"key":"{}","packages":["a"],"platforms":{{"{}":{{}}}}}})", key, videoToolsPlatformKey()));
    for (auto what : {"tools", "environments"}) {
      auto refused = call("POST", fmt::format("{}/install", what), fmt::format(R"({{"key":"{}"}})", key));
      EXPECT_EQ(refused.status, 404) << key;
    }
  }
  EXPECT_TRUE(fs::exists(tools / "environments/whisperx"));
  EXPECT_THAT(filesOf(""), testing::ElementsAre("environments"));
}

TEST_F(Toolchain, TellsWhyItCantBegin) {
  auto elsewhere = offer("node", "1", "none", "x", "");
  elsewhere.replace(elsewhere.find(videoToolsPlatformKey()), videoToolsPlatformKey().size(), "elsewhere");
  publish(offer("uv", "1", "rar", "x", "") + "," + elsewhere);
  const struct {
    std::string body;
    int status;
    std::string error;
  } cases[] = {
      {"{", 400, "bad JSON"},
      {R"({"key":" "})", 400, "key is required"},
      {R"({"key":"ffmpeg"})", 404, "tool not in manifest: ffmpeg"},
      {R"({"key":"node"})", 400, "no build of node for this platform"},
  };
  for (const auto& each : cases) {
    auto refused = call("POST", "tools/install", each.body);
    EXPECT_EQ(refused.status, each.status);
    EXPECT_EQ(refused.body, fmt::format("{{\"error\":\"{}\"}}\n", each.error));
  }
  EXPECT_THAT(install("tools", "uv"), HasSubstr(R"(install: unsupported archive type \"rar\")"));
  manifest.insert(1, std::string(1 << 20, ' '));
  EXPECT_THAT(call("POST", "tools/install", R"({"key":"uv"})").body, HasSubstr("exceeds 1048576 bytes"));
}

TEST_F(Toolchain, ListsWhatThereIs) {
  machine.program("path/node", "echo v20");
  publish(offer("uv", "2", "none", tool("uv 2"), ""), R"({"key":"align","name":"Aligner","version":"4",)"
                                                      R"("requires":["uv","node","git-lfs2"],"platforms":{}})");
  EXPECT_THAT(install("tools", "uv"), HasSubstr("\"done\""));
  auto platform = fmt::format(R"("platform":"{}")", videoToolsPlatformKey());
  EXPECT_EQ(call("GET", "tools").body,
            R"({"tools":[{"key":"uv","name":"The tool","version":"2","required":false,"installed":true,)"
            R"("source":"managed","resolvedVersion":"uv 2","installedVersion":"2","license":"MIT","sizeBytes":5,)"
            R"("available":true}],"environments":[{"key":"align","name":"Aligner","version":"4","required":false,)"
            R"("available":false,"installed":false,"missingRequires":["git-lfs2"]}],)" +
                platform + "}\n");

  machine.program(tools / "environments/whisperx-align/bin/python", "");
  machine.program(tools / "environments/broken/bin/python", "");
  need(files::replace(tools / "environments/whisperx-align/.pelora-version", "3\n"));
  manifest = R"({"version":2})";
  auto list = call("GET", "tools").body;
  EXPECT_THAT(list, StartsWith(R"({"tools":[{"key":"ffmpeg","name":"FFmpeg","version":"","required":true,)"));
  EXPECT_THAT(list, HasSubstr(R"("installed":true,"source":"system","resolvedVersion":"v20")"));
  EXPECT_THAT(list, HasSubstr(R"("environments":[{"key":"whisperx-align","name":"WhisperX aligner","version":"3",)"
                              R"("required":false,"available":false,"installed":true,"installedVersion":"3"}],)" +
                              platform + R"(,"manifestError":"unsupported manifest version 2"})"));
}

class PythonEnvironments : public Toolchain {
 protected:
  PythonEnvironments() { publishWith(R"("packages":["torch","align==3"])"); }

  void publishWith(const std::string& packages) {
    publish("", fmt::format(R"({{"key":"align","version":"4","pythonVersion":"3.12",{},"platforms":{{"{}":{{)"
                            R"("indexURL":"http://more"}}}}}})",
                            packages, videoToolsPlatformKey()));
  }
  void makeUv(const std::string& onInstall) {
    machine.program("path/uv", "if [ $1 = venv ]; then mkdir -p \"$4/bin\"; echo Python $3; exit; fi\n" + onInstall);
  }

  const fs::path folder = tools / "environments/align";
};

TEST_F(PythonEnvironments, AreBuiltAnew) {
  makeUv("echo; echo \" $* \"; touch \"$4\"");
  auto built = call("POST", "environments/install", R"({"key":"align"})").body;
  EXPECT_THAT(built,
              StartsWith("data: {\"file\":\"align\",\"phase\":\"extracting\",\"bytes\":0,\"total\":0,\"percent\":0,"
                         "\"message\":\"Python 3.12\"}\n\ndata: {\"file\":\"align\",\"phase\":\"downloading\","));
  EXPECT_THAT(built, HasSubstr(fmt::format("\"pip install --python {}/bin/python --extra-index-url http://more "
                                           "torch align==3\"}}\n\ndata: {{\"file\":\"align\",\"phase\":\"done\",",
                                           folder.string())));
  EXPECT_EQ(need(files::read(folder / ".pelora-version")), "4");

  publishWith(R"("packages":[])");
  EXPECT_THAT(install("environments", "align"), HasSubstr("\"this environment declares no packages to install\""));
  fakes::Variable nothing("PATH", "");
  EXPECT_THAT(install("environments", "align"), HasSubstr("\"uv is not installed yet - install it first"));
  EXPECT_TRUE(fs::exists(folder / ".pelora-version"));
}

TEST_F(PythonEnvironments, StayWhenTheirUpdateFails) {
  makeUv("touch \"$4\"");
  EXPECT_THAT(install("environments", "align"), HasSubstr("\"done\""));
  need(files::replace(folder / "lib", "works"));
  makeUv("exit 2");
  for (int i = 0; i < 2; ++i) EXPECT_THAT(install("environments", "align"), HasSubstr("exit status 2"));
  EXPECT_EQ(need(files::read(folder / "lib")), "works");
  EXPECT_TRUE(fs::exists(folder / "bin/python"));
  makeUv("touch \"$4\"");
  EXPECT_THAT(install("environments", "align"), HasSubstr("\"done\""));
  EXPECT_FALSE(fs::exists(folder / "lib"));
}

TEST_F(PythonEnvironments, TellTheLastLinesOfAFailure) {
  makeUv("for i in 1 2 3 4 5 6 7 8 9 10 11 12 13; do echo $i >&2; done; head -c 300000 /dev/zero | tr '\\0' x; exit 2");
  EXPECT_THAT(
      install("environments", "align"),
      HasSubstr("\"install torch align==3: exit status 2: 2 | 3 | 4 | 5 | 6 | 7 | 8 | 9 | 10 | 11 | 12 | 13\""));
  EXPECT_FALSE(fs::exists(folder / ".pelora-version"));
}

// A page that is closed when it reads this.
struct ClosedPage : fakes::Recorder {
  explicit ClosedPage(std::string_view text) : last(text) {}
  Result<> write(std::string_view bytes) override {
    if (bytes.find(last) != bytes.npos) context.cancel();
    return Recorder::write(bytes);
  }
  const std::string_view last;
  const Context context;
};

TEST_F(PythonEnvironments, EndWithAllThatTheirBuildHasStarted) {
  makeUv("sleep 1000 & echo sleeps; wait");
  ClosedPage page("sleeps");
  http::Request request{.method = "POST", .context = page.context, .stream = http::bodyOf(R"({"key":"align"})")};
  request.headers.set("Origin", "pelora-app://localhost");
  for (const auto& route : room.routes) {
    if (route.path == "/video-studio/environments/install") route.handler(request, page);
  }
  EXPECT_THAT(page.body, HasSubstr("context canceled: sleeps"));
}

TEST(VideoDoctor, WantsRoomOnTheDisk) {
  constexpr std::uint64_t gibibyte = 1 << 30;
  const std::pair<std::uint64_t, std::string_view> cases[] = {
      {0, "fail"},
      {5 * gibibyte - 1, "fail"},
      {5 * gibibyte, "warn"},
      {20 * gibibyte - 1, "warn"},
      {20 * gibibyte, "pass"},
  };
  for (auto [free, status] : cases) EXPECT_EQ(videoDiskCheck(free).status, status) << free;
}

TEST_F(Toolchain, IsExamined) {
  fakes::Variable onlyOurs("PATH", (machine.home() / "path").string());
  machine.program("path/ffmpeg", "echo version 7; echo more");
  machine.program("path/ffprobe", "exit 1");
  machine.program("path/whisper-cli", "");
  auto report = text::replaceAll(call("GET", "doctor").body, machine.home().string(), "HOME");
  for (auto part : {
           R"({"ok":false,"root":"HOME/Movies/Pelora Video Projects","freeBytes":)",
           R"({"key":"workspace.root","status":"pass","summary":"Video workspace folder is ready.",)"
           R"("evidence":{"path":"HOME/Movies/Pelora Video Projects"}},{"key":"disk.free",)",
           R"({"key":"tool.ffmpeg","status":"pass","summary":"ffmpeg is installed.",)"
           R"("evidence":{"path":"HOME/path/ffmpeg","source":"system","version":"version 7"}})",
           R"({"key":"tool.ffprobe","status":"fail","summary":"Required tool ffprobe was found but could not be run. )"
           R"(Reinstall the video toolchain.",)"
           R"("evidence":{"error":"exit status 1","path":"HOME/path/ffprobe","source":"system"}})",
           R"({"key":"tool.yt-dlp","status":"warn","summary":"Optional tool yt-dlp is not installed."})",
           R"({"key":"tool.whisper-cli","status":"pass","summary":"whisper-cli is installed.",)"
           R"("evidence":{"path":"HOME/path/whisper-cli","source":"system"}})",
       }) {
    EXPECT_THAT(report, HasSubstr(part));
  }
  EXPECT_TRUE(fs::is_empty(videoWorkspaceRoot()));

  fs::remove(machine.home() / "path/ffprobe");
  fs::remove(machine.home() / "path/whisper-cli");
  fs::remove(videoWorkspaceRoot());
  need(files::replace(videoWorkspaceRoot(), "a file"));
  report = call("GET", "doctor").body;
  EXPECT_THAT(report, HasSubstr("\"The video workspace folder is not writable.\""));
  EXPECT_THAT(report, HasSubstr("\"Required tool ffprobe is not installed. Run the video toolchain setup.\""));
  EXPECT_EQ(report.find("whisper-cli"), report.npos);
}

}  // namespace
}  // namespace pelora::studio
