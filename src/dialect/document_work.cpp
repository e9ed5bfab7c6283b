#include "dialect/document_work.hpp"

namespace vezuz_izev {
namespace {

constexpr std::size_t SMALL_DOCUMENT = 32 << 10;

}  // namespace

Task<std::optional<Turns::Turn>> turn_for_document(std::size_t size) {
  static Turns turns;
  if (size <= SMALL_DOCUMENT) co_return std::nullopt;
  co_return co_await turns.take();
}

}  // namespace vezuz_izev
