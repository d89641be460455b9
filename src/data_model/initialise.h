#pragma once

namespace pelora::data_model {

// Sets up the tables of this room, so that nobody waits for one later. To be called once, when the program starts.
void initialise();

}  // namespace pelora::data_model
