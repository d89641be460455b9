/*
 * Runs openssl's s_server on a free port, with a key and a self-signed certificate made in a
 * temporary folder. The constructor returns once the server has told its address, which url() then
 * puts before a path. answer() writes a file that the server sends as it stands, so the file holds
 * the status line and headers too.
 */
#pragma once

#include "base/process.h"
#include "base/queue.h"
#include "base/text.h"
#include "fakes/folder.h"
#include "fakes/need.h"
#include "fakes/patience.h"

namespace pelora::fakes {

// A site on this machine with a certificate of its own. Its pages are files that hold whole answers.
class HTTPSSite {
 public:
  HTTPSSite() {
    // The certificate names the IP address because url() uses that and no host name.
    auto made = run(Context(), openssl("req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -keyout key "
                                       "-out certificate -subj /CN=test -addext subjectAltName=IP:127.0.0.1"));
    if (!made.succeeded()) throw std::runtime_error("no certificate");
    auto tell = byLine([this](std::string_view line) { lines_.offer(std::string(line)); });
    server_ =
        Child::start(openssl("s_server -accept 127.0.0.1:0 -cert certificate -key key -HTTP"), {tell, {}}).value();
    while (!address_.starts_with("ACCEPT ")) address_ = lines_.pop(fakes::patience()).value();
    address_ = "https://" + address_.substr(7);
  }

  std::string url(std::string_view path) const { return address_ + std::string(path); }
  std::string authorities() const { return folder_.path() / "certificate"; }

  void answer(const std::string& path, std::string_view body, std::string_view status = "200 OK") {
    // Without its leading slash the path stays below the folder; joined with it, it would replace
    // the folder.
    auto file = folder_.path() / path.substr(1);
    need(files::makeFolders(file.parent_path()));
    auto head = fmt::format("HTTP/1.1 {}\r\nContent-Length: {}\r\nConnection: close\r\n\r\n", status, body.size());
    need(files::replace(file, head + std::string(body)));
  }

 private:
  // Splits at each space, so no argument may contain one. The folder's own path does, and is
  // therefore passed apart from them.
  Command openssl(std::string_view arguments) const {
    auto words = text::split(arguments, " ");
    return {"openssl", {words.begin(), words.end()}, folder_.path(), {}};
  }

  // The order matters: server_ goes first, while the queue that its output is put into still
  // exists.
  Folder folder_;
  Queue<std::string> lines_{1000};
  std::string address_;
  std::unique_ptr<Child> server_;
};

}  // namespace pelora::fakes
