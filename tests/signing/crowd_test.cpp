#include <gmock/gmock.h>

#include <random>

#include "foundation/encoding.hpp"
#include "signing/signing.hpp"
#include "tests/signing/state_file.hpp"
#include "tests/support/masked_text.hpp"
#include "tests/support/signing_setup.hpp"

// Many websites at once, of which a third hang up at random moments.
namespace vezuz_izev {
namespace {

using namespace testing;
using ::testing::ElementsAre;

// SIGNER_CROWD=10000 is the size that the service must bear; the usual run is smaller to stay quick.
std::size_t crowd_size() {
  const char* size = getenv("SIGNER_CROWD");
  return size != nullptr ? std::stoul(size) : 600;
}

Task<> sign_one(std::shared_ptr<SigningService> service, std::size_t number,
                std::atomic<std::size_t>& signed_count) {
  const Caller caller{.service = std::move(service),
                      .origin = "https://portal" + std::to_string(number % 50) + ".example",
                      .client_request_id = std::to_string(number)};
  if (co_await sign_digest(caller, base64(Sha256{}))) ++signed_count;
}

std::unique_ptr<SecretText> make_pin() {
  auto pin = std::make_unique<SecretText>(16);
  while (pin->size() < 16) {
    const char digit = static_cast<char>('0' + std::random_device()() % 10);
    pin->append({&digit, 1});
  }
  return pin;
}

TEST(Crowd, leaves_nothing_open_and_no_pin_behind) {
  const StateFile file;
  SigningSetup setup(file.path());
  auto pin = make_pin();
  const MaskedText looked_for(pin->view());
  ASSERT_EQ(looked_for.occurs_in_this_process(), MEMORY_CAN_BE_SEARCHED);
  setup.backend = std::make_shared<SoftwareBackend>(pin->view());
  setup.backend->plug_in(make_identity());
  setup.service->backend = setup.backend;

  std::mutex mutex;
  std::vector<std::string> asked;
  setup.user->follow([&](const ConfirmationRequest& request) {
    std::lock_guard lock(mutex);
    asked.push_back(request.id);
    return std::nullopt;
  });

  const std::size_t size = crowd_size();
  std::atomic<std::size_t> signed_for_patient = 0, signed_for_others = 0;
  {
    Runtime runtime;
    std::vector<TaskHandle> patient, others;
    for (std::size_t i = 0; i < size; ++i) {
      const bool hangs_up = i % 3 == 0;
      (hangs_up ? others : patient)
          .push_back(
              runtime.spawn(sign_one(setup.service, i, hangs_up ? signed_for_others : signed_for_patient)));
    }

    // The person answers in no order while a third of the websites hang up.
    std::mt19937 random(20260301);
    std::ranges::shuffle(others, random);
    while (!others.empty() ||
           !std::ranges::all_of(patient, [](auto& task) { return task.finished().fired(); })) {
      std::vector<std::string> answered;
      {
        std::lock_guard lock(mutex);
        answered.swap(asked);
      }
      std::ranges::shuffle(answered, random);
      for (const std::string& id : answered) {
        setup.user->answer(id, approval(pin->view()));
        if (others.empty() || random() % 2 == 0) continue;
        others.back().cancel();
        others.pop_back();
      }
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  }

  EXPECT_EQ(signed_for_patient, size - (size + 2) / 3);
  EXPECT_THAT(file.run("SELECT count(*) FROM signing_requests WHERE state NOT IN ('succeeded', 'failed')"),
              ElementsAre("0"));
  EXPECT_EQ(setup.user->open_dialogs(), 0u);

  invalidate_token_registry(setup.service->tokens);  // the last good PIN is kept until the token goes
  pin = nullptr;
  EXPECT_FALSE(looked_for.occurs_in_this_process());
  std::cout << size << " requests, " << signed_for_others << " signed although the website then hung up\n";
}

}  // namespace
}  // namespace vezuz_izev
