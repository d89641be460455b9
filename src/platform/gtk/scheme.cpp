#include <libsoup/soup.h>

#include "platform/gtk/objects.h"
#include "platform/gtk/pages.h"

namespace pelora::platform::gtk {

namespace {

WebKitURISchemeResponse* toWebKit(SchemeResponse response) {
  auto* headers = ::soup_message_headers_new(SOUP_MESSAGE_HEADERS_RESPONSE);
  for (const auto& [name, value] : response.headers)
    ::soup_message_headers_append(headers, name.c_str(), value.c_str());

  auto* body = new std::string(std::move(response.body));
  auto drop = [](gpointer body) { delete static_cast<std::string*>(body); };
  g_autoptr(GBytes) bytes = ::g_bytes_new_with_free_func(body->data(), body->size(), drop, body);
  g_autoptr(GInputStream) stream = ::g_memory_input_stream_new_from_bytes(bytes);

  auto* converted = ::webkit_uri_scheme_response_new(stream, gint64(body->size()));
  ::webkit_uri_scheme_response_set_status(converted, guint(response.status), nullptr);
  if (auto* type = ::soup_message_headers_get_one(headers, "Content-Type"))
    ::webkit_uri_scheme_response_set_content_type(converted, type);
  ::webkit_uri_scheme_response_set_http_headers(converted, headers);
  return converted;
}

}  // namespace

void Pages::serve(WebKitURISchemeRequest* request) {
  std::string path = ::webkit_uri_scheme_request_get_path(request);
  g_object_ref(request);  // the page may leave meanwhile
  loop_.runOnWorker([this, request, path = std::move(path)] {
    auto response = std::make_shared<SchemeResponse>(answer_(path));
    loop_.post([request, response] {
      g_autoptr(WebKitURISchemeResponse) converted = toWebKit(std::move(*response));
      ::webkit_uri_scheme_request_finish_with_response(request, converted);
      ::g_object_unref(request);
    });
  });
}

}  // namespace pelora::platform::gtk
