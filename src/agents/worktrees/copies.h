#pragma once

#include <string>
#include <vector>

#include "base/context.h"
#include "base/files.h"

// Copies of the user's files that work in a worktree: what names the checkout there names the worktree in them.
namespace pelora::agents {

// A folder or file of the user's, and where its copy belongs.
struct Copy {
  fs::path original, own;
};

// A checkout by each path under which the user's settings may name it: "~/code" is often a link to another disk.
std::vector<Copy> placesOf(const Copy& checkout);

// The text with the copies' paths in the place of the originals', one after the other. What is no text stays as it is.
std::string withOwnPaths(std::string text, const std::vector<Copy>& places);

// Whether another worktree lies there. Many people keep these in their checkout, and no test needs the other branches.
bool isOtherWorktree(const fs::path& folder);

// Copies files and folders that aren't there yet, without the caches and repositories in them. Texts and links lead to
// the copy of what they named, by `places`, the first of which is the checkout; what else links lead to is copied, too.
// False when the context ended or the disk is nearly full: 1 GiB stays free, but for a few files.
bool copyFiles(const Context& context, const std::vector<Copy>& places, std::vector<Copy> chosen);

// Writes down beside a copied file, or all in a folder, when it was changed last. Takes long for packages.
void noteCopies(const fs::path& own);

// Whether a file is such a copy, and nobody has changed it since.
bool isUnchangedCopy(const fs::path& file);

}  // namespace pelora::agents
