#include "drivers/token_inventory.hpp"

#include <gmock/gmock.h>

#include <ranges>

#include "telemetry/telemetry.hpp"

namespace vezuz_izev {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::UnorderedElementsAre;

const std::string FIRST = "viri:" + std::string(64, '1');
const std::string SECOND = "fpt:" + std::string(64, '2');

TokenCertificateEntry entry(const std::string& token_id, const std::string& fingerprint = "AA") {
  return {
      .token_id = token_id, .provider = "FPT-CA", .certificate_fingerprint = fingerprint, .status = "ready"};
}

void cache_pin(TokenInventory& inventory, const std::string& token_id, const std::string& fingerprint) {
  inventory.pin_cache.entries[token_id] = {fingerprint, SecretText::copy_of("1234"), 1};
}

std::vector<std::string> cached_tokens(TokenInventory& inventory) {
  std::vector<std::string> tokens;
  std::ranges::copy(inventory.pin_cache.entries | std::views::keys, std::back_inserter(tokens));
  return tokens;
}

// Hears what is reported for as long as it lives.
class TelemetryListener {
 public:
  TelemetryListener() {
    set_telemetry_sender([this](const TelemetryEvent& event) {
      heard.push_back(event.event + " " + event.token_type + " of " + std::to_string(event.token_count));
    });
  }
  ~TelemetryListener() { set_telemetry_sender(nullptr); }

  std::vector<std::string> heard;
};

TEST(TokenInventory, refuses_a_list_that_was_read_before_a_token_came_or_went) {
  TokenInventory inventory;
  const auto before = inventory.token_registry.generation;
  const auto after = invalidate_token_registry(inventory);

  EXPECT_FALSE(diff_token_inventory(inventory, before, {entry(FIRST)}));
  EXPECT_THAT(snapshot_local_tokens(inventory.token_registry), IsEmpty());

  // Two readings that began after the change may both be stored.
  EXPECT_TRUE(diff_token_inventory(inventory, after, {entry(FIRST)}));
  EXPECT_TRUE(diff_token_inventory(inventory, after, {entry(FIRST)}));
  EXPECT_THAT(snapshot_local_tokens(inventory.token_registry), ElementsAre(entry(FIRST)));
}

TEST(TokenInventory, raises_the_epoch_only_when_tokens_or_certificates_differ) {
  TokenInventory inventory;
  const auto epoch_after = [&](std::vector<TokenCertificateEntry> list) {
    diff_token_inventory(inventory, 0, std::move(list));
    return inventory.token_epoch.load();
  };

  const auto first = epoch_after({entry(FIRST)});
  EXPECT_EQ(epoch_after({entry(FIRST)}), first);
  EXPECT_EQ(epoch_after({entry(FIRST, "BB")}), first + 1);
  const auto two = epoch_after({entry(FIRST), entry(SECOND)});
  EXPECT_EQ(epoch_after({entry(SECOND), entry(FIRST)}), two) << "the readers changed places";
  EXPECT_EQ(epoch_after({}), two + 1);
  invalidate_token_registry(inventory);
  EXPECT_EQ(inventory.token_epoch, two + 2);
}

TEST(TokenInventory, forgets_the_pins_of_tokens_that_are_gone) {
  TokenInventory inventory;
  cache_pin(inventory, FIRST, "AA");
  cache_pin(inventory, SECOND, "an older certificate");

  diff_token_inventory(inventory, 0, {entry(FIRST), entry(SECOND)});
  EXPECT_THAT(cached_tokens(inventory), UnorderedElementsAre(FIRST));

  invalidate_token_registry(inventory);
  EXPECT_THAT(cached_tokens(inventory), IsEmpty());
}

TEST(TokenInventory, reports_each_arrival_and_departure_once) {
  TelemetryListener telemetry;
  TokenInventory inventory;

  diff_token_inventory(inventory, 0, {entry(FIRST), entry(SECOND)});
  EXPECT_THAT(telemetry.heard, ElementsAre("token_connected fpt-ca of 2", "token_connected fpt-ca of 2"));

  // Another token made the list invalid; the two that stayed are no news.
  telemetry.heard.clear();
  diff_token_inventory(inventory, invalidate_token_registry(inventory), {entry(FIRST), entry(SECOND)});
  EXPECT_THAT(telemetry.heard, IsEmpty());

  diff_token_inventory(inventory, invalidate_token_registry(inventory), {entry(FIRST)});
  EXPECT_THAT(telemetry.heard, ElementsAre("token_disconnected fpt-ca of 1"));
}

TEST(TokenTypeLabel, is_the_slug_of_the_provider_else_of_the_namespace) {
  struct Case {
    std::string provider;
    std::string token_id;
    bool remote;
    std::string label;
  };
  for (const auto& [provider, token_id, remote, label] :
       {Case{"FPT-CA", FIRST, false, "fpt-ca"}, Case{"Công  ty X (VN)", FIRST, true, "remote-c-ng-ty-x-vn"},
        Case{"", FIRST, false, "viri"}, Case{"日本", SECOND, true, "remote-fpt"},
        Case{"", "", false, "unknown"},
        Case{std::string(63, 'a') + "--b", "", false, std::string(63, 'a')}}) {
    TokenCertificateEntry token = entry(token_id);
    token.provider = provider;
    token.remote = remote;
    EXPECT_EQ(token_type_label(token), label) << provider;
  }
}

}  // namespace
}  // namespace vezuz_izev
