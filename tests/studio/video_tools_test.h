#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "fakes/cloud_skills.h"
#include "fakes/machine.h"
#include "models/models.h"
#include "studio/tools/video_tools.h"

namespace pelora::studio {

struct ToolText {
  std::string text;
  void members(auto&& json) { json("text", text); }
};

struct ToolAnswer {
  std::vector<ToolText> content;
  void members(auto&& json) { json("content", content); }
};

// Project 42 with a folder on the user's machine, and its agent's tools.
class VideoToolsTest : public testing::Test {
 protected:
  ~VideoToolsTest() override { machine.bridge->tasks().stop(); }

  // What the agent reads.
  std::string call(const Tool& tool, const std::string& arguments) {
    auto result = tool.run(machine.patience, {arguments});
    return result ? fakes::need(json::decode<ToolAnswer>(result->text)).content.at(0).text : result.error().text();
  }

  void answer(const std::string& path, const std::string& body, int status = 200) {
    cloud.replace(path, fakes::answers(status, body));
  }
  std::string lastBody(std::string_view path) { return cloud.calls(path, 1).back().body; }

  void put(const fs::path& name, const std::string& content) {
    fakes::need(files::makeFolders((workspace / name).parent_path()));
    fakes::need(files::replace(workspace / name, content));
  }
  std::string read(const fs::path& name) { return files::read(workspace / name).value_or("(none)"); }

  fakes::Cloud cloud;
  fakes::CloudSkills service{cloud};
  fakes::Machine machine{{}, [&](Config& config) { config.apiBase = cloud.apiBase(); }};
  chat::Skills skills{*machine.bridge, 20ms};
  models::Models models{*machine.bridge};
  wiki::Wiki wiki{*machine.bridge, {}};
  VideoSession session{*machine.bridge, models, skills, wiki, 42, false};
  const fs::path workspace = fakes::need(ensureVideoWorkspace(*machine.bridge, 42, "Film")).folder;
};

}  // namespace pelora::studio
