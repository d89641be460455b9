#pragma once

#include <map>

#include "base/files.h"
#include "base/json.h"

namespace pelora::fakes {

// A model's file, for the program that passes for llama-server and whisper-server: what a server of this model
// does. The program lies in `modelServers` under both names; whoever asks it for "/crash" ends it, for "/hang" stops
// it.
struct ModelFile {
  struct Reply {
    int status = 200;
    json::Raw body;

    void members(auto&& json) {
      json("status", status);
      json("body", body);
    }
  };

  int loadingTime = 0;                   // in milliseconds, until it is healthy
  std::string says;                      // on its standard error
  int exitCode = -1;                     // what it ends with at once, if that isn't negative
  std::map<std::string, Reply> replies;  // by path
  std::string answersFrom;               // the address of a server that answers in its place
  int pieces = 0, pause = 0;             // of a chat's answer; microseconds before each, which tells when it was sent

  void members(auto&& json) {
    json("loadingTime", loadingTime);
    json("says", says);
    json("exitCode", exitCode);
    json("replies", replies);
    json("answersFrom", answersFrom);
    json("pieces", pieces);
    json("pause", pause);
  }
};

inline const fs::path modelServers = MODEL_SERVERS;

// A line for each start, with the command line, and for each request but those for its health.
inline std::string logOfServer(const fs::path& modelFile) {
  return files::read(modelFile.string() + ".log").value_or("");
}

}  // namespace pelora::fakes
