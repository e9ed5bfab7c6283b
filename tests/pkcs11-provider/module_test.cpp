#include "tests/pkcs11-provider/application.hpp"

// The standard's functions, before a backend that does what the test says.
namespace vezuz_izev::pkcs11_provider {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using Kind = BackendError::Kind;

BackendToken token_named(std::string id) {
  return {.token_id = std::move(id),
          .label = "A label that is longer than the 32 bytes of its field",
          .manufacturer = "CA",
          .key_label = "key",
          .key_id = {1, 2, 3},
          .certificate_der = {0x30, 0},
          .modulus = Bytes(256, 0xFF),
          .public_exponent = {1, 0, 1},
          .mechanisms = {BackendMechanism::sha256_rsa_pkcs},
          .min_pin_len = 4,
          .max_pin_len = 16};
}

struct Script {
  BackendResult<std::vector<BackendToken>> tokens = std::vector{token_named("a"), token_named("b")};
  BackendResult<Bytes> signature = Bytes(256, 7);
  BackendResult<> logout;
  int logouts = 0;
};

struct ScriptedBackend final : TokenBackend, BackendSession {
  explicit ScriptedBackend(Script& script) : script(script) {}

  BackendResult<std::vector<BackendToken>> list_tokens() override { return script.tokens; }
  BackendResult<std::unique_ptr<BackendSession>> login(const std::string&, SecretText) override {
    return std::make_unique<ScriptedBackend>(script);
  }
  bool needs_confirmation() const override { return false; }
  BackendResult<Bytes> sign(BackendMechanism, ByteView, ByteView) override { return script.signature; }
  BackendResult<> logout() override {
    ++script.logouts;
    return script.logout;
  }

  Script& script;
};

class ModuleTest : public ::testing::Test, protected Application {
 protected:
  ModuleTest() : Application([this] { return std::make_unique<ScriptedBackend>(script); }) {}

  CK_SESSION_HANDLE open_logged_in(std::string_view token_id = "a") {
    const CK_SESSION_HANDLE session = open(token_id);
    EXPECT_EQ(login(session, "1234"), CKR_OK);
    return session;
  }

  std::vector<CK_OBJECT_HANDLE> find(CK_SESSION_HANDLE session, std::vector<CK_ATTRIBUTE> wanted = {}) {
    EXPECT_EQ(module.find_objects_init(session, wanted.data(), wanted.size()), CKR_OK);
    std::vector<CK_OBJECT_HANDLE> found;
    CK_OBJECT_HANDLE object = 0;
    for (CK_ULONG count = 0; module.find_objects(session, &object, 1, &count) == CKR_OK && count == 1;)
      found.push_back(object);
    EXPECT_EQ(module.find_objects_final(session), CKR_OK);
    return found;
  }

  Script script;
  BackendToken& first = script.tokens->front();

  // The first four bytes of the SHA-256 of "a" and of "b".
  static constexpr CK_SLOT_ID A = 0xCA978112, B = 0x3E23E816;
};

TEST_F(ModuleTest, is_initialised_once_and_only_with_sound_arguments) {
  EXPECT_EQ(module.initialize(nullptr), CKR_CRYPTOKI_ALREADY_INITIALIZED);
  EXPECT_EQ(module.finalize(this), CKR_ARGUMENTS_BAD);
  EXPECT_EQ(module.finalize(nullptr), CKR_OK);

  const CK_CREATEMUTEX create = [](void**) { return CK_RV{CKR_GENERAL_ERROR}; };
  const CK_LOCKMUTEX other = [](void*) { return CK_RV{CKR_GENERAL_ERROR}; };
  for (const CK_C_INITIALIZE_ARGS& arguments :
       {CK_C_INITIALIZE_ARGS{.CreateMutex = create}, {.LockMutex = other}, {.flags = 4}, {.pReserved = this}})
    EXPECT_EQ(module.initialize(&arguments), CKR_ARGUMENTS_BAD);

  CK_ULONG number = 0;
  EXPECT_THAT((std::vector{module.finalize(nullptr), module.get_info(nullptr), module.close_session(1),
                           module.get_slot_list(CK_TRUE, nullptr, &number), login(1, "1234"), sign(1)}),
              Each(CKR_CRYPTOKI_NOT_INITIALIZED));
  const CK_C_INITIALIZE_ARGS whole{create, other, other, other, CKF_OS_LOCKING_OK};
  EXPECT_EQ(module.initialize(&whole), CKR_OK);
}

TEST_F(ModuleTest, touches_no_pointer_that_is_missing_and_no_size_beyond_reason) {
  const CK_SESSION_HANDLE session = open_logged_in();
  CK_ULONG number = 0;
  CK_BYTE byte = 0;
  const CK_ATTRIBUTE without_value{CKA_ID, nullptr, 1}, too_long{CKA_ID, &byte, (1 << 20) + 1};
  EXPECT_THAT((std::vector{module.get_info(nullptr),
                           module.get_slot_list(CK_TRUE, nullptr, nullptr),
                           module.get_slot_info(A, nullptr),
                           module.get_token_info(A, nullptr),
                           module.get_mechanism_list(A, nullptr, nullptr),
                           module.get_mechanism_info(A, CKM_SHA256_RSA_PKCS, nullptr),
                           module.open_session(A, 0, nullptr),
                           module.get_session_info(session, nullptr),
                           module.login(session, CKU_USER, nullptr, 4),
                           module.login(session, CKU_USER, &byte, 1025),
                           module.find_objects_init(session, nullptr, 1),
                           module.find_objects_init(session, &too_long, 65),
                           module.find_objects_init(session, &too_long, 1),
                           module.find_objects_init(session, &without_value, 1),
                           module.find_objects(session, nullptr, 1, &number),
                           module.find_objects(session, &number, 1, nullptr),
                           module.get_attribute_value(session, 1, nullptr, 1),
                           module.sign_init(session, nullptr, 3),
                           module.sign(session, &byte, 1, nullptr, nullptr),
                           module.sign(session, nullptr, 1, nullptr, &number)}),
              Each(CKR_ARGUMENTS_BAD));
  EXPECT_EQ(module.sign(session, &byte, (16 << 20) + 1, nullptr, &number), CKR_DATA_LEN_RANGE);
}

TEST_F(ModuleTest, keeps_the_slot_of_a_token_that_has_gone) {
  EXPECT_THAT(slots(), ElementsAre(B, A));
  CK_SLOT_ID room = 0;
  CK_ULONG count = 1;
  EXPECT_EQ(module.get_slot_list(CK_TRUE, &room, &count), CKR_BUFFER_TOO_SMALL);
  EXPECT_EQ(std::pair(room, count), std::pair(0UL, 2UL));

  script.tokens->pop_back();
  EXPECT_THAT(slots(), ElementsAre(A));
  EXPECT_THAT(slots(CK_FALSE), ElementsAre(B, A));
  CK_SLOT_INFO info;
  ASSERT_EQ(module.get_slot_info(B, &info), CKR_OK);
  EXPECT_EQ(info.flags, CKF_REMOVABLE_DEVICE | CKF_HW_SLOT);
  EXPECT_EQ(module.get_token_info(B, nullptr), CKR_TOKEN_NOT_PRESENT);
  EXPECT_EQ(module.get_token_info(1, nullptr), CKR_SLOT_ID_INVALID);
}

TEST_F(ModuleTest, describes_a_token_and_its_mechanisms) {
  open("a", CKF_RW_SESSION);
  open("a");
  open("b");
  CK_TOKEN_INFO token;
  ASSERT_EQ(module.get_token_info(A, &token), CKR_OK);
  EXPECT_EQ(as_text(token.label), "A label that is longer than the ");
  EXPECT_EQ(as_text(token.manufacturerID), "CA" + std::string(30, ' '));
  EXPECT_EQ(std::tie(token.flags, token.ulSessionCount, token.ulRwSessionCount, token.ulMinPinLen,
                     token.ulMaxPinLen),
            std::tuple(0x40EUL, 2UL, 1UL, 4UL, 16UL));

  CK_MECHANISM_INFO mechanism;
  ASSERT_EQ(module.get_mechanism_info(A, CKM_SHA256_RSA_PKCS, &mechanism), CKR_OK);
  EXPECT_EQ(std::tie(mechanism.ulMinKeySize, mechanism.ulMaxKeySize), std::tuple(2048UL, 2048UL));
  EXPECT_EQ(module.get_mechanism_info(A, CKM_RSA_PKCS, &mechanism), CKR_MECHANISM_INVALID);

  first.mechanisms = {BackendMechanism::sha256_rsa_pkcs, BackendMechanism::rsa_pkcs,
                      BackendMechanism::rsa_pkcs};
  CK_MECHANISM_TYPE types[3] = {};
  CK_ULONG count = 3;
  EXPECT_EQ(module.get_mechanism_list(A, types, &count), CKR_OK);
  EXPECT_THAT(types, ElementsAre(CKM_RSA_PKCS, CKM_SHA256_RSA_PKCS, 0));
}

TEST_F(ModuleTest, believes_no_list_with_a_flaw_and_changes_nothing_for_it) {
  const CK_SESSION_HANDLE session = open_logged_in("b");
  void (*const flaws[])(BackendToken&) = {
      [](auto& token) { token.token_id = "a"; },
      [](auto& token) { token.token_id = ""; },
      [](auto& token) { token.token_id = "\u0085"; },
      [](auto& token) { token.modulus.resize(63); },
      [](auto& token) { token.public_exponent.resize(9); },
      [](auto& token) { token.key_id.clear(); },
      [](auto& token) { token.min_pin_len = 17; },
      [](auto& token) { token.protected_authentication_path = true; },
      [](auto& token) { token.mechanisms.clear(); },
  };
  for (const auto& flaw : flaws) {
    script.tokens = {token_named("a"), token_named("c")};
    flaw(script.tokens->back());
    EXPECT_EQ(sign(session), CKR_DEVICE_ERROR) << "flaw " << &flaw - flaws;
  }
  script = {};
  EXPECT_THAT(slots(CK_FALSE), ElementsAre(B, A));
  EXPECT_EQ(sign(session), CKR_OK);
}

TEST_F(ModuleTest, gives_no_slot_to_a_second_token_with_the_same_number) {
  ASSERT_EQ(derive_slot_id("t26821"), derive_slot_id("t49091"));
  script.tokens = {token_named("t26821")};
  const CK_SESSION_HANDLE session = open_logged_in("t26821");
  script.tokens = {token_named("t49091")};
  EXPECT_EQ(sign(session), CKR_DEVICE_ERROR);
}

TEST_F(ModuleTest, shares_a_login_among_the_sessions_of_its_slot_until_the_last_is_closed) {
  const CK_SESSION_HANDLE one = open("a"), two = open("a", CKF_RW_SESSION), elsewhere = open("b");
  EXPECT_EQ(module.login(one, CKU_SO, nullptr, 0), CKR_USER_TYPE_INVALID);
  EXPECT_EQ(login(one, "123"), CKR_PIN_LEN_RANGE);
  EXPECT_EQ(login(one, "1234"), CKR_OK);
  EXPECT_EQ(login(two, "1234"), CKR_USER_ALREADY_LOGGED_IN);
  EXPECT_THAT((std::vector{state(one), state(two), state(elsewhere)}),
              ElementsAre(CKS_RO_USER_FUNCTIONS, CKS_RW_USER_FUNCTIONS, CKS_RO_PUBLIC_SESSION));

  EXPECT_EQ(module.close_session(one), CKR_OK);
  EXPECT_EQ(script.logouts, 0);
  script.logout = device_failure("the agent is gone");
  EXPECT_EQ(module.close_session(two), CKR_DEVICE_ERROR);
  EXPECT_EQ(module.close_session(two), CKR_SESSION_HANDLE_INVALID);
  EXPECT_EQ(state(open("a")), CKS_RO_PUBLIC_SESSION);
}

TEST_F(ModuleTest, takes_no_pin_for_a_token_that_verifies_its_user_elsewhere) {
  first.protected_authentication_path = true;
  first.min_pin_len = first.max_pin_len = 0;
  const CK_SESSION_HANDLE session = open("a");
  EXPECT_EQ(login(session, "123456"), CKR_PIN_LEN_RANGE);
  EXPECT_EQ(module.login(session, CKU_USER, nullptr, 0), CKR_OK);
}

TEST_F(ModuleTest, counts_sessions_by_slot_and_never_gives_a_handle_twice) {
  for (CK_SESSION_HANDLE expected = 1; expected <= 64; ++expected) ASSERT_EQ(open("a"), expected);
  CK_SESSION_HANDLE session = 0;
  EXPECT_EQ(module.open_session(A, CKF_SERIAL_SESSION, &session), CKR_SESSION_COUNT);
  EXPECT_EQ(module.open_session(B, 0, &session), CKR_SESSION_PARALLEL_NOT_SUPPORTED);
  EXPECT_EQ(login(1, "1234"), CKR_OK);
  EXPECT_EQ(module.close_all_sessions(A), CKR_OK);
  EXPECT_EQ(script.logouts, 1);

  open_logged_in("a");
  open_logged_in("b");
  script.logout = device_failure("the agent is gone");
  EXPECT_EQ(module.finalize(nullptr), CKR_DEVICE_ERROR);
  EXPECT_EQ(script.logouts, 3);
  EXPECT_EQ(module.initialize(nullptr), CKR_OK);
  EXPECT_EQ(open("a"), 67);
  EXPECT_EQ(module.logout(66), CKR_SESSION_HANDLE_INVALID);
}

TEST_F(ModuleTest, ends_a_login_and_its_operations_when_the_token_goes_or_changes) {
  const CK_SESSION_HANDLE session = open("a");
  for (const auto change : std::initializer_list<void (*)(std::vector<BackendToken>&)>{
           [](auto& tokens) { tokens.clear(); }, [](auto& tokens) { tokens[0].key_id = {9}; },
           [](auto& tokens) { tokens[0].certificate_der = {9}; }}) {
    script = {};
    ASSERT_EQ(login(session, "1234"), CKR_OK);
    ASSERT_EQ(begin_signing(session), CKR_OK);
    ASSERT_EQ(module.find_objects_init(session, nullptr, 0), CKR_OK);
    change(*script.tokens);
    EXPECT_EQ(state(session), CKS_RO_PUBLIC_SESSION);
    EXPECT_EQ(script.logouts, 1);
  }
}

TEST_F(ModuleTest, finds_the_private_key_only_after_a_login) {
  const CK_SESSION_HANDLE session = open("a");
  CK_ATTRIBUTE label{CKA_LABEL};
  EXPECT_THAT(find(session), ElementsAre(1, 2));
  EXPECT_EQ(module.get_attribute_value(session, 3, &label, 1), CKR_OBJECT_HANDLE_INVALID);

  ASSERT_EQ(login(session, "1234"), CKR_OK);
  CK_OBJECT_CLASS private_key = CKO_PRIVATE_KEY;
  const CK_ATTRIBUTE id{CKA_ID, first.key_id.data(), 3};
  EXPECT_THAT(find(session, {id}), ElementsAre(1, 2, 3));
  EXPECT_THAT(find(session, {id, {CKA_CLASS, &private_key, sizeof private_key}}), ElementsAre(3));
  EXPECT_THAT(find(session, {{CKA_CLASS, &private_key, 4}}), IsEmpty());
  EXPECT_THAT(find(session, {{CKA_VALUE, first.certificate_der.data(), 2}}), ElementsAre(1));
  EXPECT_THAT(find(session, {{CKA_LABEL, first.key_label.data(), 3}}), ElementsAre(2, 3));

  EXPECT_EQ(module.find_objects_final(session), CKR_OPERATION_NOT_INITIALIZED);
  EXPECT_EQ(module.find_objects_init(session, nullptr, 0), CKR_OK);
  EXPECT_EQ(module.find_objects_init(session, nullptr, 0), CKR_OPERATION_ACTIVE);
}

TEST_F(ModuleTest, fills_every_attribute_that_it_can_and_tells_the_gravest_failure) {
  const CK_SESSION_HANDLE session = open_logged_in();
  CK_ULONG bits = 0, small = 0;
  CK_ATTRIBUTE asked[] = {{CKA_MODULUS, &small, sizeof small},
                          {CKA_PRIVATE_EXPONENT},
                          {CKA_START_DATE},
                          {CKA_MODULUS_BITS, &bits, sizeof bits},
                          {CKA_PUBLIC_EXPONENT}};
  EXPECT_EQ(module.get_attribute_value(session, 3, asked, 5), CKR_BUFFER_TOO_SMALL);
  std::vector<CK_ULONG> sizes;
  for (const CK_ATTRIBUTE& attribute : asked) sizes.push_back(attribute.ulValueLen);
  EXPECT_THAT(sizes, ElementsAre(256, CK_UNAVAILABLE_INFORMATION, CK_UNAVAILABLE_INFORMATION, 8, 3));
  EXPECT_EQ(std::pair(bits, small), std::pair(2048UL, 0UL));

  EXPECT_EQ(module.get_attribute_value(session, 3, asked + 1, 4), CKR_ATTRIBUTE_SENSITIVE);
  EXPECT_EQ(module.get_attribute_value(session, 3, asked + 2, 3), CKR_ATTRIBUTE_TYPE_INVALID);
  EXPECT_EQ(module.get_attribute_value(session, 4, asked, 0), CKR_OBJECT_HANDLE_INVALID);
}

TEST_F(ModuleTest, begins_a_signature_only_with_the_private_key_of_a_login) {
  const CK_SESSION_HANDLE session = open("a");
  const CK_MECHANISM plain{CKM_SHA256_RSA_PKCS}, with_parameter{CKM_SHA256_RSA_PKCS, this, 0};
  EXPECT_EQ(module.sign_init(session, &plain, 2), CKR_KEY_HANDLE_INVALID);
  EXPECT_EQ(module.sign_init(session, &with_parameter, 3), CKR_MECHANISM_PARAM_INVALID);
  EXPECT_EQ(begin_signing(session, CKM_SHA1_RSA_PKCS), CKR_MECHANISM_INVALID);
  EXPECT_EQ(begin_signing(session, CKM_RSA_PKCS), CKR_MECHANISM_INVALID);
  EXPECT_EQ(begin_signing(session), CKR_USER_NOT_LOGGED_IN);

  ASSERT_EQ(login(session, "1234"), CKR_OK);
  EXPECT_EQ(begin_signing(session), CKR_OK);
  EXPECT_EQ(begin_signing(session), CKR_OPERATION_ACTIVE);
  EXPECT_EQ(module.logout(session), CKR_OK);
  EXPECT_EQ(module.logout(session), CKR_USER_NOT_LOGGED_IN);
  ASSERT_EQ(login(session, "1234"), CKR_OK);
  EXPECT_EQ(finish_signing(session), CKR_OPERATION_NOT_INITIALIZED);
}

TEST_F(ModuleTest, keeps_a_signature_open_while_the_caller_finds_the_sizes) {
  first.mechanisms = {BackendMechanism::rsa_pkcs};
  const CK_SESSION_HANDLE session = open_logged_in();
  ASSERT_EQ(begin_signing(session, CKM_RSA_PKCS), CKR_OK);
  CK_ULONG size = 0;
  EXPECT_EQ(module.sign(session, nullptr, 0, nullptr, &size), CKR_OK);
  EXPECT_EQ(size--, 256);
  EXPECT_EQ(module.sign(session, nullptr, 0, Bytes(size).data(), &size), CKR_BUFFER_TOO_SMALL);
  EXPECT_EQ(finish_signing(session, std::string(246, 'x')), CKR_DATA_LEN_RANGE);
  EXPECT_EQ(finish_signing(session, std::string(245, 'x')), CKR_OK);
  EXPECT_EQ(signature, script.signature);
  EXPECT_EQ(finish_signing(session), CKR_OPERATION_NOT_INITIALIZED);
}

TEST_F(ModuleTest, tells_why_a_signature_failed_and_drops_a_login_that_is_spent) {
  for (const auto& [kind, result, stays] : {std::tuple<Kind, CK_RV, bool>{Kind::cancelled, 0x200, true},
                                            {Kind::token_not_present, 0xE0, false},
                                            {Kind::pin_incorrect, 0xA0, false},
                                            {Kind::pin_locked, 0xA4, false},
                                            {Kind::not_authenticated, 0x101, false},
                                            {Kind::general_error, 0x05, true}}) {
    const CK_SESSION_HANDLE session = open_logged_in();
    script.signature = backend_failure(kind);
    EXPECT_EQ(sign(session), result);
    EXPECT_EQ(begin_signing(session), stays ? CKR_OK : CKR_USER_NOT_LOGGED_IN) << result;
    module.close_session(session);
  }
  script.signature = Bytes(257, 7);
  EXPECT_EQ(sign(open_logged_in()), CKR_DEVICE_ERROR);
  EXPECT_THAT(signature, Each(0));
}

}  // namespace
}  // namespace vezuz_izev::pkcs11_provider
