#pragma once

#include <functional>
#include <memory>
#include <string_view>

#include "base/result.h"

struct z_stream_s;

namespace pelora {

// Packs or unpacks a gzip stream that comes in pieces. What results goes to `take`, in pieces too.
class Gzip {
 public:
  enum class Way { pack, unpack };
  using Take = std::function<Result<>(std::string_view piece)>;

  Gzip(Way way, Take take);

  Result<> add(std::string_view piece);
  Result<> finish();  // fails when a packed stream isn't whole

 private:
  struct End {
    Way way;
    void operator()(z_stream_s* stream) const;
  };
  Result<> run(std::string_view piece, int flush);

  std::unique_ptr<z_stream_s, End> stream_;
  Take take_;
  bool whole_ = false;  // nothing of a packed stream is missing at this point
};

}  // namespace pelora
