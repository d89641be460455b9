#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/files.h"

namespace pelora::fakes {

// A document as the service tells it. Times are RFC 3339.
struct CloudDocument {
  std::int64_t id = 0;
  std::string title;
  std::string body;  // an editor document
  std::string summary = {};
  std::optional<std::int64_t> spaceID = {};
  bool isArchived = false;
  std::optional<std::int64_t> createdByID = {};
  std::string createdAt = "2025-01-01T08:00:00Z", updatedAt = createdAt;

  void members(auto&& json) {
    json("ID", id);
    json("Title", title);
    json("Body", body);
    json("Summary", summary);
    json("SpaceID", spaceID);
    json("IsArchived", isArchived);
    json("CreatedByID", createdByID);
    json("CreatedAt", createdAt);
    json("UpdatedAt", updatedAt);
  }
};

struct CloudSpace {
  std::int64_t id = 0;
  std::string name, slug;

  void members(auto&& json) {
    json("ID", id);
    json("Name", name);
    json("Slug", slug);
  }
};

// One of any number of made-up documents, always the same for its number: from one paragraph to some
// pages, in which few words are frequent and many are rare.
CloudDocument generatedDocument(std::size_t number);

struct SampleWiki {
  std::vector<CloudSpace> spaces;
  std::vector<CloudDocument> documents;
};

// Reads a wiki that was written by hand: a folder for each space, a Markdown file for each document,
// which begins with lines such as "created: 2025-03-04" between two lines of "---".
Result<SampleWiki> readSampleWiki(const fs::path& folder);

}  // namespace pelora::fakes
