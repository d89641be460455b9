#pragma once

#include <optional>
#include <string>

#include "base/json.h"

// The records of JSON-RPC 2.0.
namespace pelora::mcp {

struct RPCRequest {
  json::Raw id;  // copied into the reply as it stands; empty for a notification
  std::string method;
  json::Raw params;

  void members(auto&& json) {
    json("id", id);
    json("method", method);
    json("params", params);
  }
};

struct RPCError {
  int code = 0;
  std::string message;

  void members(auto&& json) {
    json("code", code);
    json("message", message);
  }
};

struct RPCResponse {
  std::string jsonrpc = "2.0";
  json::Raw id;
  json::Raw result = {};
  std::optional<RPCError> error = {};

  void members(auto&& json) {
    json("jsonrpc", jsonrpc);
    json("id", id, json::OmitEmpty);
    json("result", result, json::OmitEmpty);
    json("error", error, json::OmitEmpty);
  }
};

inline constexpr int parseError = -32700, methodNotFound = -32601, invalidParams = -32602, internalError = -32603;

}  // namespace pelora::mcp
