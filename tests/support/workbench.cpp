#include "tests/support/workbench.hpp"

#include <sys/wait.h>

#include <cstdio>
#include <filesystem>
#include <fstream>

namespace vezuz_izev::testing {

Workbench::Workbench() {
  folder_ = std::filesystem::temp_directory_path() / "workbench-XXXXXX";
  if (mkdtemp(folder_.data()) == nullptr) throw std::filesystem::filesystem_error("mkdtemp", {});
}

Workbench::~Workbench() {
  std::filesystem::remove_all(folder_);
}

void Workbench::write(const std::string& name, ByteView content) const {
  std::ofstream(folder_ + '/' + name, std::ios::binary) << as_text(content);
}

Bytes Workbench::read(const std::string& name) const {
  std::ifstream file(folder_ + '/' + name, std::ios::binary | std::ios::ate);
  Bytes content(file ? static_cast<std::size_t>(file.tellg()) : 0);
  file.seekg(0).read(reinterpret_cast<char*>(content.data()), static_cast<std::streamsize>(content.size()));
  return content;
}

Workbench::Outcome Workbench::run(const std::string& command) const {
  FILE* const pipe = popen(("cd " + folder_ + " && (" + command + ") 2>&1").c_str(), "r");
  Outcome outcome;
  char block[4096];
  while (const std::size_t size = fread(block, 1, sizeof block, pipe)) outcome.output.append(block, size);
  const int status = pclose(pipe);
  outcome.status = WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  return outcome;
}

}  // namespace vezuz_izev::testing
