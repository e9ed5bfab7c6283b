#pragma once

#include <string>

#include "foundation/bytes.hpp"

// A folder of its own for each test, and the outside tools that judge what lies in it.
namespace vezuz_izev::testing {

class Workbench {
 public:
  Workbench();
  ~Workbench();
  Workbench(const Workbench&) = delete;
  Workbench& operator=(const Workbench&) = delete;

  void write(const std::string& name, ByteView content) const;
  Bytes read(const std::string& name) const;

  struct Outcome {
    int status;          // 0: the tool is content
    std::string output;  // with what it says on standard error
  };
  Outcome run(const std::string& command) const;  // a shell command, in the folder

 private:
  std::string folder_;
};

}  // namespace vezuz_izev::testing
