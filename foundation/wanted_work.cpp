#include "foundation/wanted_work.hpp"

#include <utility>

namespace vezuz_izev {
namespace {

thread_local const std::stop_token* current = nullptr;

}  // namespace

bool work_is_unwanted() {
  return current && current->stop_requested();
}

void end_if_unwanted() {
  if (work_is_unwanted()) throw WorkUnwanted();
}

WantedWork::WantedWork(std::stop_token gone)
    : gone_(std::move(gone)), outer_(std::exchange(current, &gone_)) {}

WantedWork::~WantedWork() {
  current = outer_;
}

}  // namespace vezuz_izev
