#include "platform/gtk/downloads.h"

#include <memory>
#include <optional>

#include "base/files.h"
#include "base/text.h"
#include "platform/gtk/objects.h"

namespace pelora::platform::gtk {

namespace {

fs::path downloadsFolder() {
  auto* known = ::g_get_user_special_dir(G_USER_DIRECTORY_DOWNLOAD);
  return known ? fs::path(known) : fs::path(::g_get_home_dir()) / "Downloads";
}

// Where a page's file is until it is whole. What a killed program has left of others goes.
Result<TemporaryFolder> newWorkplace() {
  const auto folder = downloadsFolder();
  TRY(files::makeFolders(folder));
  files::removeLeftovers(folder, Draft::prefix);
  return TemporaryFolder::make(Draft::prefix, folder);
}

// ".pdf" for "application/pdf". Nothing where such files are called otherwise, as with "text/plain".
std::string endingOf(const char* given) {
  std::string_view type = given ? given : "", kind = type.substr(type.find('/') + 1);
  auto ending = fmt::format(".{}", kind.substr(0, kind.find('+')));
  return taken(::g_content_type_guess(("a" + ending).c_str(), nullptr, 0, nullptr)) == type ? ending : "";
}

// The user may have worked on an earlier file of that name, so this one gets a number then.
Result<std::string> putIntoPlace(const fs::path& file, std::string name) {
  name = fs::path(name).filename();
  name.erase(0, name.find_first_not_of('.'));  // or nobody would see it
  if (text::isBlank(name)) name = "download";
  const fs::path whole(name);
  auto ending = (whole.stem().extension() == ".tar" ? ".tar" : "") + whole.extension().string();
  auto beginning = text::cutBytes(std::string_view(name).substr(0, name.size() - ending.size()), 200);
  for (int number = 0;; ++number) {
    auto place =
        downloadsFolder() / fmt::format("{}{}{}", beginning, number ? fmt::format(" ({})", number) : "", ending);
    auto taken = files::create(place, "");
    if (!taken && taken.error().is(errors::exists)) continue;
    TRY(std::move(taken));
    TRY(files::move(file, place));
    return place.string();
  }
}

int running = 0;

struct Download {
  std::string name = "the file", failure;
  std::optional<TemporaryFolder> workplace;

  fs::path file() const { return workplace->path() / "download"; }
};

}  // namespace

bool isDownloading() { return running > 0; }

void keepDownloads(WebKitWebContext* context, std::function<void(Result<std::string> path)> done) {
  connect(context, "download-started", [done](WebKitWebContext*, WebKitDownload* started) {
    auto download = std::make_shared<Download>();
    ++running;
    connect(started, "decide-destination", [download](WebKitDownload* started, char* name) {
      auto* response = ::webkit_download_get_response(started);
      download->name = *name ? name : "download" + endingOf(::webkit_uri_response_get_mime_type(response));
      auto workplace = newWorkplace();
      if (workplace) {
        download->workplace.emplace(std::move(*workplace));
        g_autofree char* address = ::g_filename_to_uri(download->file().c_str(), nullptr, nullptr);
        ::webkit_download_set_destination(started, address);
      } else {
        download->failure = workplace.error().text();
        ::webkit_download_cancel(started);
      }
      return true;
    });
    connect(started, "failed", [download](WebKitDownload*, GError* error) {
      if (!download->failure.empty()) return;
      // Nobody cancels any: what a page has made itself ends so when it can't be written.
      bool isUnwritten = ::g_error_matches(error, WEBKIT_NETWORK_ERROR, WEBKIT_NETWORK_ERROR_CANCELLED);
      download->failure = isUnwritten       ? "the file can't be written, perhaps as the disk is full"
                          : *error->message ? error->message
                                            : "it is gone";
    });
    connect(started, "finished", [download, done](WebKitDownload*) {
      --running;
      auto& [name, failure, workplace] = *download;
      auto place = failure.empty() ? putIntoPlace(download->file(), name) : fail("{}: {}", name, failure);
      workplace.reset();
      done(std::move(place));
    });
  });
}

}  // namespace pelora::platform::gtk
