#include "drivers/backend.hpp"

namespace vezuz_izev {

Task<TokenSurvey> SignerBackend::survey_tokens() {
  auto tokens = co_await list_tokens();
  if (!tokens) co_return TokenSurvey{.trouble = std::move(tokens.error().message), .trouble_may_pass = true};
  co_return TokenSurvey{.tokens = std::move(*tokens)};
}

}  // namespace vezuz_izev
