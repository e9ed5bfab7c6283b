#pragma once

#include <sys/types.h>

#include <filesystem>
#include <string>
#include <vector>

#include "async/async.hpp"
#include "foundation/json.hpp"
#include "net/server.hpp"
#include "tests/support/waiting.hpp"

// Everybody who takes part in a signature: the agent, a browser with a page in it, and the person between
// them.
namespace vezuz_izev::testing {

std::filesystem::path program(std::string_view name);  // beside this test program

// The arguments that run a line in the home folder, with the PKCS#11 module's path in $module.
std::vector<std::string> shell_with_module(const std::string& line);

// A program that runs beside the test and ends with it.
class Companion {
 public:
  explicit Companion(std::vector<std::string> arguments);
  ~Companion();
  Companion(const Companion&) = delete;
  Companion& operator=(const Companion&) = delete;

  bool has_ended();
  int wait();  // its exit code, or -1 when a signal ended it
  void signal(int number) const;
  pid_t process() const { return process_; }
  std::string output() const;  // both of its outputs

 private:
  std::filesystem::path log_;
  pid_t process_ = -1;
  int exit_code_ = -1;
};

// An order to the software token: "remove", "insert", "tries 0", "fault unplug-at-signature".
void tell_token(std::string_view order);

// A small disk of its own under `folder`, to be filled up and emptied again.
class SmallDisk {
 public:
  explicit SmallDisk(const std::filesystem::path& folder);
  ~SmallDisk();
  SmallDisk(const SmallDisk&) = delete;
  SmallDisk& operator=(const SmallDisk&) = delete;

  void fill() const;
  void make_room() const;

 private:
  std::filesystem::path ballast_;
};

// The person at the agent's window.
class Person {
 public:
  bool sees_window() const;
  void wait_for_window() const;  // in front, with the keyboard

  // A dialog takes keys only after the keyboard has been quiet, and shows on the screen when it does.
  void wait_for_dialog() const;

  // Waits for the dialog, types the PIN if there is one, presses the key and sees the dialog go. A new
  // website's field for it has to be gone to first.
  void answer_dialog(std::string_view key, std::string_view pin = {}) const;

  // Types the PIN only where there is a field for it, and else presses the green button, wherever the focus
  // is.
  void agree(std::string_view pin = {}) const;

  void type(std::string_view text) const;
  void press(std::string_view key) const;  // "Return", "Escape"
  void take_picture(const std::filesystem::path& file) const;
};

// A folder served to browsers on http://localhost:<port>.
class PageServer {
 public:
  PageServer(Runtime& runtime, const std::filesystem::path& folder);
  std::string address() const;

 private:
  HttpServer server_;
};

// Chromium, driven from outside. Every script is the body of an asynchronous function; its value comes back.
class Browser {
 public:
  Browser();
  ~Browser();

  void open(const std::string& url);
  Json run(const std::string& script);
  void choose_file(const std::string& selector, const std::string& file);
  void close_page();  // for good: a page that is only left may keep its connections

 private:
  Json command(std::string method, const std::string& path, JsonObject body = {});

  Companion driver_;
  std::string session_;
};

}  // namespace vezuz_izev::testing
