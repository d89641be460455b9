#pragma once

#include "base/files.h"
#include "http/message.h"

namespace pelora::http {

// Answers with a file: whole, one range or several, or just that it hasn't changed; 404 when it is no
// file that can be read. Sets Content-Type unless it is set already. For GET; the caller has checked
// that the file may be read.
void serveFile(const Request& request, ResponseWriter& reply, const fs::path& file);

// By the name's extension, else by how its content begins; "application/octet-stream" when unknown.
std::string_view mediaTypeOf(const fs::path& file, std::string_view beginning = {});

}  // namespace pelora::http
