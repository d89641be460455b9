/*
 * Keeps one web bundle status for the shell behind a mutex, handing out copies of it, and sends
 * the pages events about it. Setting and announcing are separate calls, so a change that pages
 * should hear of needs both.
 */
#include "shell/web/status.h"

#include <mutex>

namespace pelora::shell {

namespace {

struct StatusRecord {
  std::mutex mutex;
  WebBundleStatus status;
};

StatusRecord& statusRecord(Shell& shell) {
  return shell.component<StatusRecord>([] { return std::make_unique<StatusRecord>(); });
}

}  // namespace

WebBundleStatus webBundleStatus(Shell& shell) {
  auto& record = statusRecord(shell);
  std::lock_guard lock(record.mutex);
  return record.status;
}

void setWebBundleStatus(Shell& shell, WebBundleStatus status) {
  auto& record = statusRecord(shell);
  std::lock_guard lock(record.mutex);
  record.status = std::move(status);
}

void announceWebBundle(Shell& shell, std::string_view name, const std::map<std::string, std::string>& details) {
  shell.emit(fmt::format("web-bundle://{}", name), details.empty() ? "null" : json::encode(details));
}

}  // namespace pelora::shell
