#include <dlfcn.h>
#include <openssl/crypto.h>
#include <sys/wait.h>

#include <cstring>
#include <set>
#include <thread>

#include "async/process.hpp"
#include "foundation/text.hpp"
#include "tests/pkcs11-provider/agent_test.hpp"

// The file that other programs load.
namespace vezuz_izev::pkcs11_provider {
namespace {

using ::testing::Each;
using ::testing::StartsWith;

const std::string LIBRARY = std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path() /
                            "lib/libradazez_usb_token_pkcs11.so";

class Library : public AgentTest {
 protected:
  void SetUp() override {
    ASSERT_TRUE(library) << dlerror();
    const auto get_list = reinterpret_cast<CK_C_GetFunctionList>(dlsym(library, "C_GetFunctionList"));
    ASSERT_EQ(get_list(nullptr), CKR_ARGUMENTS_BAD);
    ASSERT_EQ(get_list(&functions), CKR_OK);

    // The library remembers for a second what was plugged in, and one process runs all of these tests.
    static const testing::Identity identity = testing::make_identity();
    agent.token = agent.backend->plug_in(identity);
    agent.notice_tokens();
  }

  CK_SESSION_HANDLE open_logged_in() {
    CK_SESSION_HANDLE session = 0;
    Bytes pin = copy_bytes(as_bytes(PIN));
    functions->C_OpenSession(derive_slot_id(agent.token.token_id), CKF_SERIAL_SESSION, {}, {}, &session);
    EXPECT_THAT(functions->C_Login(session, CKU_USER, pin.data(), pin.size()),
                ::testing::AnyOf(CKR_OK, CKR_USER_ALREADY_LOGGED_IN));
    return session;
  }

  void* library = dlopen(LIBRARY.c_str(), RTLD_NOW);
  CK_FUNCTION_LIST* functions = nullptr;
};

TEST_F(Library, exports_the_68_functions_of_its_list_and_nothing_else) {
  const std::string symbols = run_command({{"nm", "-D", "--defined-only", "-j", LIBRARY}})->output;
  std::set<void*> exported;
  for (const std::string_view name : split_words(symbols))
    exported.insert(dlsym(library, std::string(name).c_str()));
  EXPECT_THAT(split_words(symbols), Each(StartsWith("C_")));

  std::array<void*, 68> listed;
  std::memcpy(listed.data(), &functions->C_Initialize, sizeof listed);
  EXPECT_EQ(exported, std::set(listed.begin(), listed.end()));
  EXPECT_EQ(exported.size(), 68);
  EXPECT_EQ(std::tie(functions->version.major, functions->version.minor), std::tuple(2, 40));
}

TEST_F(Library, says_who_it_is_and_what_it_will_not_do) {
  EXPECT_EQ(functions->C_UnwrapKey(0, {}, 0, {}, 0, {}, 0, {}), CKR_TOKEN_WRITE_PROTECTED);
  EXPECT_EQ(functions->C_SignUpdate(0, {}, 0), CKR_FUNCTION_NOT_SUPPORTED);
  ASSERT_EQ(functions->C_Initialize(nullptr), CKR_OK);
  CK_INFO info;
  EXPECT_EQ(functions->C_GetInfo(&info), CKR_OK);
  EXPECT_EQ(as_text(info.manufacturerID), "Radazez USB Token Signer        ");
  EXPECT_EQ(as_text(info.libraryDescription), "Native RSA signing provider     ");
  EXPECT_EQ(functions->C_Finalize(nullptr), CKR_OK);
}

TEST_F(Library, serves_many_threads_at_once) {
  ASSERT_EQ(functions->C_Initialize(nullptr), CKR_OK);
  const auto sign = [&] {
    const CK_SESSION_HANDLE session = open_logged_in();
    CK_MECHANISM mechanism{CKM_SHA256_RSA_PKCS};
    Bytes data = copy_bytes(as_bytes(Application::DATA)), signature(256);
    CK_ULONG size = signature.size();
    functions->C_SignInit(session, &mechanism, PRIVATE_KEY_OBJECT_HANDLE);
    EXPECT_EQ(functions->C_Sign(session, data.data(), data.size(), signature.data(), &size), CKR_OK);
    EXPECT_TRUE(is_signature(signature, agent.token.certificate_der));
  };
  std::vector<std::jthread> threads(8);
  for (std::jthread& thread : threads) thread = std::jthread(sign);
  threads.clear();
  EXPECT_EQ(agent.history().size(), 8);
  EXPECT_EQ(functions->C_Finalize(nullptr), CKR_OK);
}

TEST_F(Library, finishes_the_call_of_a_thread_that_is_cancelled) {
  ASSERT_EQ(functions->C_Initialize(nullptr), CKR_OK);
  CK_SESSION_HANDLE session = CK_INVALID_HANDLE;
  std::thread([&] {
    pthread_cancel(pthread_self());
    session = open_logged_in();
  }).join();
  EXPECT_EQ(functions->C_Logout(session), CKR_OK);
  EXPECT_EQ(functions->C_Finalize(nullptr), CKR_OK);
}

// The exit status of a child that does this.
int status_of_child(const std::function<void()>& work) {
  const pid_t child = fork();
  if (child == 0) {
    alarm(20);  // one that waits for ever fails the test, and does not outlive it
    work();
    _exit(::testing::Test::HasFailure());
  }
  int status = -1;
  waitpid(child, &status, 0);
  return status;
}

TEST_F(Library, does_not_crash_a_program_that_finalises_it_from_an_exit_handler) {
  EXPECT_EQ(status_of_child([&] {
              functions->C_Initialize(nullptr);
              open_logged_in();
              OPENSSL_cleanup();  // OpenSSL's own handler has run before
              functions->C_Finalize(nullptr);
            }),
            0);
}

// Programs finalise the module when they end, and so do the children that they have forked.
TEST_F(Library, is_new_in_a_child_and_leaves_the_parents_login_alone) {
  ASSERT_EQ(functions->C_Initialize(nullptr), CKR_OK);
  const CK_SESSION_HANDLE session = open_logged_in();
  CK_MECHANISM mechanism{CKM_SHA256_RSA_PKCS};
  Bytes data = copy_bytes(as_bytes(Application::DATA)), signature(256);
  CK_ULONG size = signature.size();
  const auto sign = [&] {
    functions->C_SignInit(session, &mechanism, PRIVATE_KEY_OBJECT_HANDLE);
    return functions->C_Sign(session, data.data(), data.size(), signature.data(), &size);
  };

  agent.user->follow([](const ConfirmationRequest&) { return std::nullopt; });
  std::jthread signing([&] { EXPECT_EQ(sign(), CKR_OK); });
  ASSERT_TRUE(agent.user->wait_for_dialogs(1));
  EXPECT_EQ(status_of_child([&] {  // while that thread holds the module's lock
              EXPECT_EQ(functions->C_Finalize(nullptr), CKR_CRYPTOKI_NOT_INITIALIZED);
              EXPECT_EQ(functions->C_Initialize(nullptr), CKR_OK);
              EXPECT_EQ(functions->C_CloseSession(session), CKR_SESSION_HANDLE_INVALID);
              EXPECT_EQ(functions->C_Finalize(nullptr), CKR_OK);
            }),
            0);
  agent.user->answer(agent.user->dialogs().at(0).id, testing::approval());
  signing.join();

  agent.user->follow([](const ConfirmationRequest&) { return testing::approval(); });
  EXPECT_EQ(sign(), CKR_OK);
  EXPECT_EQ(functions->C_Finalize(nullptr), CKR_OK);
}

}  // namespace
}  // namespace vezuz_izev::pkcs11_provider
