#include <gtest/gtest.h>
#include <gtk/gtk.h>
#include <webkit2/webkit2.h>

#include "base/files.h"
#include "http/message.h"
#include "markup/mend_markdown.h"
#include "markup/editor_to_markdown.h"
#include "markup/markdown_to_editor.h"
#include "shell/web/app_scheme.h"
#include "shell/web/built_in_content.h"
#include "shell/web/media_types.h"

namespace pelora {
namespace {

void answer(WebKitURISchemeRequest* request, std::string_view content, std::string_view type) {
  g_autoptr(GBytes) bytes = ::g_bytes_new(content.data(), content.size());
  g_autoptr(GInputStream) stream = ::g_memory_input_stream_new_from_bytes(bytes);
  ::webkit_uri_scheme_request_finish(request, stream, gssize(content.size()), std::string(type).c_str());
}

// What a document's Markdown has become once it is read again.
std::string stored(std::string_view markdown) {
  return markup::editorToMarkdown(markup::markdownToEditor(markup::mendMarkdown(markdown)));
}

void serve(WebKitURISchemeRequest* request, gpointer) {
  std::string_view address = ::webkit_uri_scheme_request_get_uri(request);
  std::string path = ::webkit_uri_scheme_request_get_path(request);
  if (path == "/stored")
    return answer(request, stored(http::percentDecode(address.substr(address.find('?') + 1))), "text/plain");
  if (path == "/_nuxt/stored_drafts.js") return answer(request, "export default disk.drafts;", "text/javascript");
  for (const auto& candidate : shell::bundlePathCandidates(path.substr(1))) {
    auto content = shell::builtInContent().lookup("/" + candidate);
    if (content) return answer(request, *content, shell::webMediaTypeOf(candidate));
  }
}

std::string read(const char* name) { return files::read(fs::path(TESTS_FOLDER) / name).value(); }

// The script's answer, or its error.
std::string run(WebKitWebView* view, const std::string& script) {
  std::optional<std::string> answer;
  auto take = +[](GObject* view, GAsyncResult* result, gpointer answer) {
    g_autoptr(GError) error = nullptr;
    g_autoptr(JSCValue) value =
        ::webkit_web_view_call_async_javascript_function_finish(WEBKIT_WEB_VIEW(view), result, &error);
    g_autofree char* text = value ? ::jsc_value_to_string(value) : nullptr;
    *static_cast<std::optional<std::string>*>(answer) = text ? text : error->message;
  };
  ::webkit_web_view_call_async_javascript_function(view, script.c_str(), -1, nullptr, nullptr, nullptr, nullptr, take,
                                                   &answer);
  while (!answer) ::g_main_context_iteration(nullptr, true);
  return *answer;
}

// The tests themselves stand in tests.js. They open the site's pages in frames, within made-up surroundings.
TEST(Site, PassesItsTests) {
  ::gtk_init(nullptr, nullptr);
  auto* context = ::webkit_web_context_new_ephemeral();
  ::webkit_web_context_register_uri_scheme(context, "pelora-app", &serve, nullptr, nullptr);
  auto* manager = ::webkit_user_content_manager_new();
  ::webkit_user_content_manager_add_script(
      manager, ::webkit_user_script_new(read("surroundings.js").c_str(), WEBKIT_USER_CONTENT_INJECT_ALL_FRAMES,
                                        WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, nullptr, nullptr));
  auto* view = WEBKIT_WEB_VIEW(
      ::g_object_new(WEBKIT_TYPE_WEB_VIEW, "web-context", context, "user-content-manager", manager, nullptr));
  auto* window = ::gtk_window_new(GTK_WINDOW_TOPLEVEL);
  ::gtk_window_set_default_size(GTK_WINDOW(window), 1000, 500);
  ::gtk_container_add(GTK_CONTAINER(window), GTK_WIDGET(view));
  ::gtk_widget_show_all(window);
  ::webkit_web_view_load_uri(view, "pelora-app://localhost/splash.html");
  while (::webkit_web_view_is_loading(view)) ::g_main_context_iteration(nullptr, true);
  EXPECT_EQ(run(view, read("tests.js")), "");
  ::gtk_widget_destroy(window);
}

}  // namespace
}  // namespace pelora
