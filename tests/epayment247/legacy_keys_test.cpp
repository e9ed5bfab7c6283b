#include "tests/epayment247/epayment_test.hpp"
#include "tests/support/judges.hpp"
#include "tests/support/workbench.hpp"

namespace vezuz_izev {
namespace {

namespace fs = std::filesystem;
using namespace testing;
using ::testing::HasSubstr;
using ::testing::StartsWith;

struct EpaymentKeys : Epayment {
  // Each time by an endpoint that has just started.
  std::string sign_for_payment_portal(std::string_view xml = "<a></a>") {
    Listener started(runtime, epayment247_rules(service, home / "client.sqlite"));
    Page portal = started.open("/cmcplugin", {{"Origin", PAYMENT_PORTAL}});
    return sign(portal, 4, {item("xml", xml)}).at(0);
  }

  std::string made_by(const std::string& command) const {
    EXPECT_EQ(bench.run(command + " -out made").status, 0) << command;
    return std::string(as_text(bench.read("made")));
  }

  Workbench bench;
  const fs::path folder = home / "epayment247-legacy-keys";
  const fs::path file = folder / (hex_lower(sha256(as_bytes(token.token_id))) + ".pk8");
};

TEST_F(EpaymentKeys, sign_the_payment_portals_xml_without_a_dialog_and_last_beyond_a_restart) {
  Page portal = listener.open("/cmcplugin", {{"Origin", PAYMENT_PORTAL}});
  EXPECT_TRUE(xmlsec_accepts(data_of(sign(portal, 2, {item("xml", "<a></a>")}).at(0))));
  EXPECT_TRUE(xmlsec_accepts(data_of(sign_xml("<a></a>"))));
  EXPECT_FALSE(fs::exists(folder));  // another function, and another website: the token has signed

  const std::size_t dialogs = user->dialogs().size();
  const auto entries = sign(portal, 4, {item("xml", "<a>1</a>"), item("xml", "<a>2</a>")});
  const std::string public_key = made_by("openssl pkcs8 -nocrypt -inform DER -in " + file.native() +
                                         " | openssl pkey -pubout -outform DER");
  for (const std::string& entry : {entries.at(0), entries.at(1), sign_for_payment_portal()})
    EXPECT_TRUE(xmlsec_accepts(data_of(entry), 1, as_bytes(public_key)));
  EXPECT_EQ(user->dialogs().size(), dialogs);
  EXPECT_EQ(fs::status(folder).permissions(), fs::perms::owner_all);
  EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write);
  EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 1);
}

TEST_F(EpaymentKeys, are_refused_when_damaged_and_never_replaced) {
  const std::string to_pkcs8 = " | openssl pkcs8 -topk8 -nocrypt -outform DER";
  const std::string sound = made_by("openssl genrsa 1024" + to_pkcs8);
  std::string changed = sound;
  changed[100] ^= 1;
  const struct {
    const char* what;
    std::string content;
    const char* verdict;
  } cases[] = {
      {"empty", "", "is invalid: "},
      {"cut", sound.substr(0, 300), "is invalid: "},
      {"longer", sound + "x", "is invalid: "},
      {"one bit changed", changed, "is invalid: "},
      {"elliptic", made_by("openssl ecparam -genkey -noout -name prime256v1" + to_pkcs8), "is invalid: "},
      {"larger", made_by("openssl genrsa 2048" + to_pkcs8), "must be RSA-1024"},
  };
  for (const auto& [what, content, verdict] : cases) {
    write(file, content);
    EXPECT_THAT(sign_for_payment_portal(), StartsWith(R"({"code":3,"data":"","error":"EPayment legacy key )" +
                                                      file.native() + " " + verdict))
        << what;
    EXPECT_TRUE(read(file) == content) << what;
  }
  write(file, sound);
  EXPECT_THAT(sign_for_payment_portal(), StartsWith(R"({"code":0,)"));

  fs::remove(file);
  fs::create_symlink(home / "elsewhere", file);
  EXPECT_THAT(sign_for_payment_portal(), HasSubstr("cannot read EPayment legacy key"));
}

}  // namespace
}  // namespace vezuz_izev
