#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "base/json.h"
#include "http/download.h"

// The list of media tools and Python environments that the service publishes for installing. But for the keys, nothing
// in it has been checked: it is what a server says.
namespace pelora::studio {

struct VideoToolsArchivePath {
  std::string from;  // in the archive
  std::string to;    // below the tool's folder

  void members(auto&& json) {
    json("from", from);
    json("to", to);
  }
};

// A tool's download for one platform.
struct VideoToolsPlatform {
  std::string url, sha256;  // the digest in lower-case hexadecimal
  std::int64_t sizeBytes = 0;
  std::string archive;  // "zip", "tar.gz", "tar.xz", or "none" when the download is the tool itself
  std::vector<VideoToolsArchivePath> pathsInArchive;

  void members(auto&& json) {
    json("url", url);
    json("sha256", sha256);
    json("sizeBytes", sizeBytes);
    json("archive", archive);
    json("pathsInArchive", pathsInArchive);
  }
};

struct VideoToolsManifestTool {
  std::string key;  // the name of its folder, too: one plain path element
  std::string name, version;
  bool required = false;
  std::string license, licenseURL, providedBy;
  std::map<std::string, VideoToolsPlatform> platforms;

  void members(auto&& json) {
    json("key", key);
    json("name", name);
    json("version", version);
    json("required", required);
    json("license", license);
    json("licenseURL", licenseURL);
    json("providedBy", providedBy);
    json("platforms", platforms);
  }
};

struct VideoEnvPlatform {
  std::string indexURL;  // of more packages; may be blank

  void members(auto&& json) { json("indexURL", indexURL); }
};

struct VideoToolsEnvironment {
  std::string key;  // as a tool's
  std::string name, version, description;
  bool required = false;
  std::string license, licenseURL;
  std::vector<std::string> needs;  // keys of tools
  std::string pythonVersion;
  std::vector<std::string> packages;
  std::int64_t approxBytes = 0;
  std::map<std::string, VideoEnvPlatform> platforms;

  void members(auto&& json) {
    json("key", key);
    json("name", name);
    json("version", version);
    json("description", description);
    json("required", required);
    json("license", license);
    json("licenseURL", licenseURL);
    json("requires", needs);
    json("pythonVersion", pythonVersion);
    json("packages", packages);
    json("approxBytes", approxBytes);
    json("platforms", platforms);
  }
};

struct VideoToolsManifest {
  int version = 0;
  std::vector<VideoToolsManifestTool> tools;
  std::vector<VideoToolsEnvironment> environments;

  void members(auto&& json) {
    json("version", version);
    json("tools", tools);
    json("environments", environments);
  }
};

// How far an install has come. `file` is the key of what is being installed.
using VideoToolProgress = http::DownloadProgress;
using ReportVideoToolProgress = http::ReportProgress;

// An empty address stands for the service's own manifest.
Result<VideoToolsManifest> fetchVideoToolsManifest(const Context& context, const std::string& url);

}  // namespace pelora::studio
