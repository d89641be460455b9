/*
 * Saves PDF bytes from a page to a file that the user picks. saveDocument() checks the bytes,
 * offers a cleaned file name in the dialog, waits for the choice and writes the file. The page
 * gets true when it was saved, false when the user cancelled, and an error otherwise.
 */
#include "shell/pages/pdf.h"

#include "base/files.h"
#include "shell/pages/pickers.h"

namespace pelora::shell {

namespace {

// 67,108,864 bytes; a document of just this size still passes.
constexpr std::size_t longestPDF = 64 << 20;
constexpr std::size_t longestName = 120;      // characters
constexpr std::size_t longestFileName = 255;  // bytes
constexpr std::string_view extension = ".pdf";

// Slashes needn't be listed, since pdfDefaultFileName() has cut off all up to the last one.
bool mayStandInName(char32_t c) {
  bool control = c < 0x20 || (c >= 0x7F && c < 0xA0);
  return !control && std::u32string_view(U"\"*:<>?|").find(c) == std::u32string_view::npos;
}

// The mode that a file has, or that the user's programs give to new ones.
mode_t modeOf(const fs::path& file) {
  std::error_code missing;
  if (auto status = fs::status(file, missing); fs::exists(status)) return mode_t(status.permissions());
  auto process = files::read("/proc/self/status").value_or("");  // umask() would change it for all threads
  // Stays in use when the process file can't be read or has no such line. It turns 0666 into 0644.
  unsigned mask = 022;
  if (auto at = process.find("Umask:"); at != process.npos) std::sscanf(process.c_str() + at, "Umask: %o", &mask);
  return 0666 & ~mask;
}

// True when it was saved, false when the user cancelled.
Result<bool> writePDFOnSave(const std::vector<platform::Chosen>& chosen, std::string_view pdf) {
  if (chosen.empty()) return false;
  if (!chosen[0].local) return fail("Could not use the selected PDF path");
  fs::path file = chosen[0].path;
  // The user may have changed the name in the dialog, so the ending is tested again, in any case
  // of letters.
  if (text::lower(file.extension().native()) != extension) return fail("The selected file must use the .pdf extension");
  auto written = files::replace(file, pdf, modeOf(file));
  // Where the folder takes no new file, the old one can still be written.
  if (!written && written.error().is(errors::denied)) written = files::overwrite(file, pdf);
  if (!written) return fail("Could not save the PDF");
  return true;
}

Result<std::string> saveDocument(platform::Dialogs& dialogs, const Call& call) {
  auto suggested = TRY(call.text("suggestedName")), pdf = TRY(call.bytes("bytes"));
  // Size and start are tested before the dialog opens, so that nobody picks a place for a document
  // that would be refused.
  if (pdf.size() > longestPDF) return fail("PDF is too large to save");
  if (!pdf.starts_with("%PDF-")) return fail("PDF payload is invalid");
  auto chosen = awaitChoice(call.context(), dialogs,
                            {.kind = platform::FileChoice::save,
                             .title = "Save PDF",
                             .suggestedName = pdfDefaultFileName(suggested),
                             .filter = platform::FileFilter{"PDF document", "pdf"}});
  return json::encode(TRY(writePDFOnSave(chosen, pdf)));
}

}  // namespace

std::string pdfDefaultFileName(std::string_view suggested) {
  // Without a slash, npos + 1 is 0 and the whole text stays. "docs/Q3: plan .PDF" becomes "Q3:
  // plan " here, loses the colon below and ends as "Q3 plan.pdf".
  auto rest = text::trim(suggested.substr(suggested.find_last_of("/\\") + 1));
  if (text::lower(rest).ends_with(extension)) rest.remove_suffix(extension.size());
  std::string name;
  for (std::size_t kept = 0; !rest.empty() && kept < longestName;) {
    auto c = text::takeCharacter(rest);
    if (!mayStandInName(c)) continue;
    std::string next;
    text::append(next, c);
    // Characters may take several bytes, so the byte limit can come first: of four-byte ones 62
    // fit, as 248 + 4 is within 255. Whole characters are added, never a part.
    if (name.size() + next.size() + extension.size() > longestFileName) break;
    name += next;
    ++kept;
  }
  // If only blanks and dots are left, npos + 1 is 0 and all is erased; the name is then
  // "document".
  name.erase(name.find_last_not_of(" .") + 1);
  name.erase(0, name.find_first_not_of(" ."));
  return fmt::format("{}{}", name.empty() ? "document" : name, extension);
}

Commands pdfCommands(platform::Dialogs& dialogs) {
  return {{"save_document_pdf_cmd", Runs::asTask, [&](const Call& call) { return saveDocument(dialogs, call); }}};
}

}  // namespace pelora::shell
