#include "base/text.h"
#include "http/file_serving.h"

namespace pelora::http {

namespace {

using Row = std::pair<std::string_view, std::string_view>;

constexpr Row byExtension[] = {
    {".aac", "audio/aac"},
    {".avi", "video/x-msvideo"},
    {".avif", "image/avif"},
    {".bmp", "image/bmp"},
    {".css", "text/css; charset=utf-8"},
    {".csv", "text/csv; charset=utf-8"},
    {".docx", "application/vnd.openxmlformats-officedocument.wordprocessingml.document"},
    {".flac", "audio/flac"},
    {".gif", "image/gif"},
    {".gz", "application/gzip"},
    {".htm", "text/html; charset=utf-8"},
    {".html", "text/html; charset=utf-8"},
    {".ico", "image/x-icon"},
    {".jpeg", "image/jpeg"},
    {".jpg", "image/jpeg"},
    {".js", "text/javascript; charset=utf-8"},
    {".json", "application/json"},
    {".m4a", "audio/mp4"},
    {".m4v", "video/mp4"},
    {".md", "text/markdown; charset=utf-8"},
    {".mjs", "text/javascript; charset=utf-8"},
    {".mkv", "video/x-matroska"},
    {".mov", "video/quicktime"},
    {".mp3", "audio/mpeg"},
    {".mp4", "video/mp4"},
    {".oga", "audio/ogg"},
    {".ogg", "audio/ogg"},
    {".ogv", "video/ogg"},
    {".opus", "audio/ogg"},
    {".otf", "font/otf"},
    {".pdf", "application/pdf"},
    {".png", "image/png"},
    {".pptx", "application/vnd.openxmlformats-officedocument.presentationml.presentation"},
    {".srt", "application/x-subrip"},
    {".svg", "image/svg+xml"},
    {".ttf", "font/ttf"},
    {".txt", "text/plain; charset=utf-8"},
    {".vtt", "text/vtt; charset=utf-8"},
    {".wasm", "application/wasm"},
    {".wav", "audio/wav"},
    {".webm", "video/webm"},
    {".webp", "image/webp"},
    {".woff", "font/woff"},
    {".woff2", "font/woff2"},
    {".xlsx", "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet"},
    {".xml", "text/xml; charset=utf-8"},
    {".zip", "application/zip"},
};

// "?" stands for any byte.
constexpr Row byBeginning[] = {
    {"%PDF-", "application/pdf"},
    {"\x89PNG\r\n\x1A\n", "image/png"},
    {"\xFF\xD8\xFF", "image/jpeg"},
    {"GIF8", "image/gif"},
    {"RIFF????WEBP", "image/webp"},
    {"RIFF????WAVE", "audio/wav"},
    {"RIFF????AVI ", "video/x-msvideo"},
    {"????ftyp", "video/mp4"},
    {"\x1A\x45\xDF\xA3", "video/webm"},
    {"OggS", "audio/ogg"},
    {"ID3", "audio/mpeg"},
    {"fLaC", "audio/flac"},
    {"PK\x03\x04", "application/zip"},
    {"\x1F\x8B\x08", "application/gzip"},
};

bool beginsWith(std::string_view text, std::string_view pattern) {
  return text.size() >= pattern.size() &&
         std::equal(pattern.begin(), pattern.end(), text.begin(), [](char p, char c) { return p == '?' || p == c; });
}

bool looksLikeText(std::string_view bytes) {
  constexpr std::string_view usual = "\t\n\f\r\x1B";
  return !bytes.empty() && std::none_of(bytes.begin(), bytes.end(),
                                        [&](unsigned char c) { return c < ' ' && usual.find(char(c)) == usual.npos; });
}

}  // namespace

std::string_view mediaTypeOf(const fs::path& file, std::string_view beginning) {
  auto extension = text::lower(file.extension().string());
  for (auto [name, type] : byExtension) {
    if (name == extension) return type;
  }
  for (auto [pattern, type] : byBeginning) {
    if (beginsWith(beginning, pattern)) return type;
  }
  return looksLikeText(beginning) ? "text/plain; charset=utf-8" : "application/octet-stream";
}

}  // namespace pelora::http
