#include "integrations/minvoice/jobs/replies.hpp"

namespace vezuz_izev::minvoice {
namespace {

std::string hub_result(HubCode code, std::string_view message, Json data) {
  return write_json(JsonObject{{"code", std::to_underlying(code)},
                               {"message", message},
                               {"errorName", nullptr},
                               {"data", std::move(data)}});
}

}  // namespace

std::string net_success_reply(std::string_view command_name, JsonObject more) {
  more.add("command", command_name);
  more.add("status", true);
  return hub_result(HubCode::success, "Successful", sort_members(std::move(more)));
}

std::string net_failure_reply(std::string_view message, HubCode code) {
  return hub_result(code, message, nullptr);
}

}  // namespace vezuz_izev::minvoice
