#include "agents/cli/claude_program_cache.h"

#include <sys/stat.h>

#include <algorithm>

#include "base/crypto.h"
#include "base/gzip.h"
#include "base/process.h"
#include "base/product_settings.h"
#include "base/secrets.h"
#include "base/text.h"

namespace pelora::agents {

namespace {

fs::path cacheFolder() {
  auto named = environmentVariable("PELORA_CLAUDE_CLI_CACHE_DIR");
  if (!text::isBlank(named)) return text::trim(named);
  fs::path caches = environmentVariable("XDG_CACHE_HOME");
  return (caches.is_absolute() ? caches : product::homeFolder() / ".cache") / "Pelora" / "claude-cli";
}

Result<std::string> readChecksum(const fs::path& file) {
  constexpr std::size_t longest = 4096;
  auto content = TRY(files::read(file, longest));
  auto checksum = text::trim(content);
  bool whole = checksum.size() == 64 &&
               std::all_of(checksum.begin(), checksum.end(), [](char digit) { return text::hexDigit(digit) >= 0; });
  if (!whole) return fail("invalid managed Claude CLI checksum");
  return text::lower(checksum);
}

bool matches(const Context& context, const fs::path& file, const std::string& checksum) {
  auto digest = sha256OfFile(context, file);
  return digest && toHex(*digest) == checksum;
}

Result<> unpack(const Context& context, const fs::path& packed, const fs::path& program, const std::string& checksum) {
  TRY(files::makeFolders(program.parent_path()));
  files::removeLeftovers(program.parent_path(), Draft::prefix);
  auto draft = TRY(Draft::of(program, 0700));
  Sha256 sum;
  Gzip unpacker(Gzip::Way::unpack, [&](std::string_view piece) {
    sum.add(piece);
    return draft.write(piece);
  });
  TRY(files::readPieces(context, packed, [&](std::string_view piece) { return unpacker.add(piece); }));
  TRY(unpacker.finish());
  if (toHex(sum.digest()) != checksum) return fail("managed Claude CLI checksum mismatch");
  return draft.replace();
}

}  // namespace

Result<fs::path> materializeManagedClaudeCLI(const Context& context, const fs::path& helper) {
  auto shipped = helper.parent_path().parent_path() / "claude-cli";
  std::error_code unreadable;
  if (!fs::exists(shipped / "claude.gz", unreadable)) return fs::path();
  auto checksum = TRY(readChecksum(shipped / "claude.sha256"));
  auto program = cacheFolder() / checksum / "claude";
  if (!matches(context, program, checksum)) TRY(unpack(context, shipped / "claude.gz", program, checksum));
  if (::chmod(program.c_str(), 0700) != 0) return fail(Error::ofSystem(errno).in(program.string()));
  return program;
}

}  // namespace pelora::agents
