#pragma once

namespace pelora::data_model {

// Sets up the tables of this room, so that nobody waits for one later. Takes some milliseconds, on any thread.
void initialise();

}  // namespace pelora::data_model
