#pragma once

namespace pelora::platform::gtk {

// Lets pages have the files that are dropped on them. Runs in each page before its own scripts.
extern const char droppedFilesScript[];

}  // namespace pelora::platform::gtk
