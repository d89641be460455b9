#include "base/gzip.h"

#include <zlib.h>

#include <algorithm>
#include <climits>

namespace pelora {

namespace {

constexpr int gzipFormat = 15 + 16;  // the largest window, with the head and checksum of gzip

}  // namespace

void Gzip::End::operator()(z_stream_s* stream) const {
  way == Way::pack ? ::deflateEnd(stream) : ::inflateEnd(stream);
  delete stream;
}

Gzip::Gzip(Way way, Take take) : stream_(new z_stream_s(), End{way}), take_(std::move(take)) {
  if (way == Way::pack) {
    ::deflateInit2(stream_.get(), Z_DEFAULT_COMPRESSION, Z_DEFLATED, gzipFormat, 8, Z_DEFAULT_STRATEGY);
  } else {
    ::inflateInit2(stream_.get(), gzipFormat);
  }
}

Result<> Gzip::add(std::string_view piece) {
  for (; !piece.empty(); piece.remove_prefix(std::min<std::size_t>(piece.size(), INT_MAX))) {
    TRY(run(piece.substr(0, INT_MAX), Z_NO_FLUSH));
  }
  return {};
}

Result<> Gzip::finish() {
  if (stream_.get_deleter().way == Way::pack) return run({}, Z_FINISH);
  if (!whole_) return fail("gzip: unexpected end");
  return {};
}

Result<> Gzip::run(std::string_view piece, int flush) {
  bool packing = stream_.get_deleter().way == Way::pack;
  stream_->next_in = reinterpret_cast<Bytef*>(const_cast<char*>(piece.data()));
  stream_->avail_in = uInt(piece.size());
  char room[64 << 10];
  do {
    // A file may be several streams in a row.
    if (!packing && whole_ && stream_->avail_in > 0) ::inflateReset(stream_.get()), whole_ = false;
    stream_->next_out = reinterpret_cast<Bytef*>(room);
    stream_->avail_out = sizeof room;
    int status = packing ? ::deflate(stream_.get(), flush) : ::inflate(stream_.get(), flush);
    if (status != Z_OK && status != Z_STREAM_END && status != Z_BUF_ERROR) {
      return fail("gzip: {}", stream_->msg ? stream_->msg : "damaged data");
    }
    whole_ = status == Z_STREAM_END;
    auto size = sizeof room - stream_->avail_out;
    if (size > 0) TRY(take_({room, size}));
  } while (stream_->avail_in > 0 || stream_->avail_out == 0);
  return {};
}

}  // namespace pelora
