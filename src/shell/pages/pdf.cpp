#include "shell/pages/pdf.h"

#include "base/files.h"
#include "shell/pages/pickers.h"

namespace pelora::shell {

namespace {

constexpr std::size_t longestPDF = 64 << 20, longestName = 120;

bool mayStandInName(char32_t c) {
  bool control = c < 0x20 || (c >= 0x7F && c < 0xA0);
  return !control && std::u32string_view(U"\"*:<>?|").find(c) == std::u32string_view::npos;
}

// True when it was saved, false when the user cancelled.
Result<bool> writePDFOnSave(const std::vector<platform::Chosen>& chosen, std::string_view pdf) {
  if (chosen.empty()) return false;
  if (!chosen[0].local) return fail("Could not use the selected PDF path");
  fs::path file = chosen[0].path;
  if (text::lower(file.extension().native()) != ".pdf") return fail("The selected file must use the .pdf extension");
  auto written = files::replace(file, pdf, 0644);
  // Where the folder takes no new file, the old one can still be written.
  if (!written && written.error().is(errors::denied)) written = files::overwrite(file, pdf);
  if (!written) return fail("Could not save the PDF");
  return true;
}

Result<std::string> saveDocument(platform::Dialogs& dialogs, const Call& call) {
  auto suggested = TRY(call.text("suggestedName")), pdf = TRY(call.bytes("bytes"));
  if (pdf.size() > longestPDF) return fail("PDF is too large to save");
  if (!pdf.starts_with("%PDF-")) return fail("PDF payload is invalid");
  auto chosen = awaitChoice(call.context(), dialogs,
                            {.kind = platform::FileChoice::save,
                             .title = "Save PDF",
                             .suggestedName = pdfDefaultFileName(suggested),
                             .filter = platform::FileFilter{"PDF document", {"pdf"}}});
  return json::encode(TRY(writePDFOnSave(chosen, pdf)));
}

}  // namespace

std::string pdfDefaultFileName(std::string_view suggested) {
  auto rest = text::trim(suggested.substr(suggested.find_last_of("/\\") + 1));
  if (text::lower(rest).ends_with(".pdf")) rest.remove_suffix(4);
  std::string name;
  for (std::size_t kept = 0; !rest.empty() && kept < longestName;) {
    auto c = text::takeCharacter(rest);
    if (!mayStandInName(c)) continue;
    text::append(name, c);
    ++kept;
  }
  name.erase(name.find_last_not_of(" .") + 1);
  name.erase(0, name.find_first_not_of(" ."));
  return (name.empty() ? "document" : name) + ".pdf";
}

Commands pdfCommands(platform::Dialogs& dialogs) {
  return {{"save_document_pdf_cmd", Runs::asTask, [&](const Call& call) { return saveDocument(dialogs, call); }}};
}

}  // namespace pelora::shell
