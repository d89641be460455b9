#pragma once

#include <re2/re2.h>

namespace pelora::data_model {

// The forms that texts of the service have.
struct Patterns {
  // Mentions of people: by id and name, or by name alone.
  re2::RE2 mentionByID{R"(@\[(\d+):([^\]]+)\])"};
  re2::RE2 mentionSimple{"@([a-zA-Z0-9._-]+)"};

  re2::RE2 nonTicketTypeCode{"[^A-Z0-9]+"};
  re2::RE2 videoBrandHex{"^#[0-9a-fA-F]{6}$"};
  re2::RE2 eventVersion{R"(\.v[1-9][0-9]*$)"};
  re2::RE2 modelDateSuffix{R"([-@]\d{8}$)"};

  // Identifiers in analytics, fields of dashboard metrics, identifiers of reportable data sets.
  re2::RE2 stableID{"^[A-Za-z][A-Za-z0-9._:-]{0,127}$"};
  re2::RE2 metricField{"^[A-Za-z][A-Za-z0-9_.]{0,127}$"};
  re2::RE2 reportableDatasetIdentifier{"^[A-Za-z_][A-Za-z0-9_]*$"};

  // The password in a database's settings (group 2) and in its URL (behind group 1).
  re2::RE2 databaseKeywordSecret{R"((?i)(password|pwd)=('[^']*'|[^\s]+))"};
  re2::RE2 databaseURLSecret{R"((?i)(postgres(?:ql)?://[^:/\s]+:)[^@/\s]+@)"};
};
inline const Patterns& patterns() {
  static const Patterns all;
  return all;
}

}  // namespace pelora::data_model
