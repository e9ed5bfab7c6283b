#include "drivers/backend.hpp"

namespace vezuz_izev {

Task<TokenSurvey> SignerBackend::survey_tokens(bool) {
  TokenSurvey survey{.tokens = co_await list_tokens()};
  survey.may_grow = !survey.tokens;
  if (!survey.tokens) survey.trouble = survey.tokens.error().message;
  co_return survey;
}

}  // namespace vezuz_izev
