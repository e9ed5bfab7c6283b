#include <fmt/format.h>
#include <gmock/gmock.h>

#include <thread>

#include "integrations/minvoice/jobs/diagnostics/bundles.hpp"
#include "integrations/minvoice/jobs/diagnostics/redaction.hpp"
#include "integrations/minvoice/jobs/diagnostics/xml_outline.hpp"
#include "integrations/minvoice/jobs/diagnostics/zip_summary.hpp"
#include "tests/support/home.hpp"
#include "tests/support/invoice_service.hpp"
#include "tests/support/waiting.hpp"

namespace vezuz_izev::minvoice {
namespace {

namespace fs = std::filesystem;
using testing::make_zip;
using testing::text_at;
using testing::ZipFile;

class Bundles : public testing::HomeTest {
 protected:
  // One that was written so many hours ago.
  fs::path older(int hours, std::uintmax_t bytes) const {
    const fs::path bundle = root / fmt::format("bundle-{}-{:032x}", hours, hours);
    write(bundle / "response.zip", "");
    fs::resize_file(bundle / "response.zip", bytes);
    fs::last_write_time(bundle, fs::file_time_type::clock::now() - std::chrono::hours(hours));
    return bundle;
  }

  const fs::path root = home / ".local/state/vezuz_izev/diagnostics/minvoice";
  const MinvoiceDiagnosticsRequest request{"login", {"login_failed", "no"}};
};

TEST_F(Bundles, hold_a_redacted_manifest_and_the_archive_for_their_user_only) {
  fs::create_directories(root);
  const auto zip = std::make_shared<std::string>(
      make_zip({{"Cookie.XML",
                 "<p:a ID='{3FA85F64-5717-4562-B3FC-000000000001}'><b id='0912345678'>Tên</b></p:a>", 0}}));
  const auto bundle =
      write_minvoice_diagnostics(
          {"validate_zip", {"invalid_zip", "two\r\nlines"}, {"3FA85F64-5717-4562-B3FC-000000000001"}, zip})
          .value();

  EXPECT_EQ(read(bundle / "response.zip"), *zip);
  const std::string manifest = read(bundle / "manifest.json");
  const Json value = parse_json(manifest).value();
  EXPECT_EQ(manifest, write_indented_json(value));
  EXPECT_EQ(
      write_json(value),
      R"({"schemaVersion":1,"timestamp":")" + text_at(value, {"timestamp"}) +
          R"(","stage":"validate_zip","error":{"code":"invalid_zip","message":"twolines"},)"
          R"("requestedIds":["3fa85f64-5717-4562-b3fc-000000000001"],"zip":{"suppliedBytes":200,"rawZipSaved":true,)"
          R"("archiveEntryCount":1,"metadataTruncated":false,"parseError":null,"entries":[{"index":0,)"
          R"("name":"[sensitive entry name redacted]","compressedBytes":82,"uncompressedBytes":82,"isDirectory":false,)"
          R"("xml":{"rootElement":"a","elementCount":2,"elementPaths":["/a","/a/b"],"idAttributes":[{"path":"/a",)"
          R"("value":"3fa85f64-5717-4562-b3fc-000000000001"},{"path":"/a/b","value":"[non-GUID Id redacted]"}],)"
          R"("metadataTruncated":false,"parseError":null}}]}})");
  for (const fs::path& path :
       {root.parent_path(), root, bundle, bundle / "response.zip", bundle / "manifest.json"})
    EXPECT_EQ(fs::status(path).permissions(), fs::perms(fs::is_directory(path) ? 0700 : 0600)) << path;
}

TEST_F(Bundles, make_room_by_count_and_by_size_and_touch_nothing_else) {
  const fs::path oldest = older(3, 1), large = older(2, 120 << 20), small = older(1, 1);
  const fs::path foreign[] = {root / fmt::format("bundle-1-{:031x}/file", 1),
                              root / fmt::format("bundle-9-{:032x}", 9)};
  for (const fs::path& file : foreign) write(file, "keep");

  ASSERT_TRUE(write_minvoice_diagnostics(request));
  EXPECT_FALSE(fs::exists(oldest));
  EXPECT_TRUE(fs::exists(large));

  const fs::path huge = older(0, 125 << 20);
  fs::remove_all(large);
  fs::remove_all(small);
  ASSERT_TRUE(write_minvoice_diagnostics({.response_zip = std::make_shared<std::string>(4 << 20, 'x')}));
  EXPECT_FALSE(fs::exists(huge));
  for (const fs::path& file : foreign) EXPECT_EQ(read(file), "keep");
}

TEST_F(Bundles, are_all_written_when_many_jobs_fail_at_once) {
  std::atomic<int> written = 0;
  {
    std::vector<std::jthread> jobs;
    for (int i = 0; i < 8; ++i)
      jobs.emplace_back([&] {
        for (int round = 0; round < 5; ++round) written += write_minvoice_diagnostics(request).has_value();
      });
  }
  EXPECT_EQ(written, 40);
  EXPECT_EQ(std::distance(fs::directory_iterator(root), {}), 3);
}

TEST_F(Bundles, do_not_wait_for_one_whose_archive_takes_long_to_read) {
  const std::string xml = "<a b='" + std::string(7 << 20, 'x') + "'/>";
  const auto zip = std::make_shared<std::string>(make_zip(std::vector<ZipFile>(9, {"a.xml", xml})));
  const auto overtakes = [&] {
    std::atomic<bool> is_read = false;
    const std::jthread other([&] {
      write_minvoice_diagnostics({.response_zip = zip});
      is_read = true;
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(50));  // until it has begun
    EXPECT_TRUE(write_minvoice_diagnostics(request));
    return !is_read;
  };
  EXPECT_TRUE(testing::wait_until(overtakes));
}

TEST_F(Bundles, are_not_written_through_a_link_or_without_a_home) {
  fs::create_directories(home / ".local/state/vezuz_izev");
  fs::create_directory(home / "public");
  fs::create_directory_symlink(home / "public", root.parent_path());
  EXPECT_FALSE(write_minvoice_diagnostics(request));
  set("XDG_STATE_HOME", home / "a/../public");
  EXPECT_FALSE(write_minvoice_diagnostics(request));
  set("XDG_STATE_HOME", std::nullopt);
  set("HOME", std::nullopt);
  fs::current_path(home / "public");
  EXPECT_FALSE(write_minvoice_diagnostics(request));
  EXPECT_TRUE(fs::is_empty(home / "public"));
}

TEST(Redaction, drops_a_message_with_markup_or_a_credential) {
  for (const char* message : {"<html>", "BEARER x", R"({"Pass":"x"})", "?pass=x", "Set-Cookie: a"})
    EXPECT_EQ(redact_error_message(message), "[sensitive error details redacted]") << message;
  EXPECT_EQ(redact_error_message("passed to\tthe bearer"), "passed tothe bearer");
}

TEST(XmlOutline, goes_on_past_faults_and_keeps_what_it_has_when_it_must_stop) {
  std::string deep;
  for (int level = 0; level < 129; ++level) deep += "<a>";
  std::string wide = "<a";
  for (int number = 0; number < 1000; ++number) wide += fmt::format(" x{}=''", number);
  const std::pair<std::string, const char*> cases[] = {
      {"<a/>text &unknown; <b Id='1'><!-- <c> --><![CDATA[<d>]]><?e <f>?></b >", "2 elements, 1 Ids: "},
      {"<a bare x=1 y='>' y='' Id = '1'><b Id='2'/></a>", "2 elements, 2 Ids, truncated: "},
      {wide + " id='1'/><b id='2'/>", "2 elements, 1 Ids, truncated: "},
      {"<a><b></a>", "2 elements, 0 Ids: XML is malformed"},
      {"<a><b c='", "1 elements, 0 Ids: XML is malformed"},
      {"<a><b/>", "2 elements, 0 Ids: XML ended with unclosed elements"},
      {"<a><p:/></a>", "1 elements, 0 Ids: XML contains an invalid element name"},
      {"<!DOCTYPE a><a/>", "0 elements, 0 Ids: DTD is not allowed in diagnostic XML parsing"},
      {deep, "128 elements, 0 Ids, truncated: XML structure exceeds diagnostics limits"},
  };
  for (const auto& [xml, expected] : cases) {
    OutlineBudget budget;
    const XmlOutline outline = outline_xml(xml, budget);
    EXPECT_EQ(fmt::format("{} elements, {} Ids{}: {}", outline.element_count, outline.id_attributes.size(),
                          outline.is_truncated ? ", truncated" : "", outline.parse_error.value_or("")),
              expected)
        << xml;
  }
}

TEST(ZipSummary, describes_any_response_within_its_limits) {
  const std::pair<std::string, const char*> cases[] = {
      {"<html>", "0 of null, false, response is not a valid ZIP archive"},
      {std::string((64 << 20) + 1, 'x'), "0 of null, true, ZIP exceeds the 64 MiB diagnostics limit"},
      {make_zip({{"a"}, {.name = "b", .flags = 1}, {"c"}}),
       "1 of 3, false, could not read a ZIP directory entry"},
      {make_zip(std::vector<ZipFile>(600, {"a"})), "512 of 600, true, null"},
      {make_zip(std::vector<ZipFile>(70'000, {.name = "a", .method = 0})), "512 of 70000, true, null"},
      {make_zip(std::vector<ZipFile>(511, {"a.xml", "<a><b/></a>"})), "511 of 511, false, null"},
      {make_zip(std::vector<ZipFile>(512, {"a.xml", "<a><b/></a>"})), "512 of 512, true, null"},
      {make_zip(std::vector<ZipFile>(9, {.name = "a.xml", .declared_size = 8 << 20})), "9 of 9, true, null"},
  };
  for (const auto& [zip, expected] : cases) {
    const Json summary = scan_zip_metadata(zip);
    EXPECT_EQ(fmt::format("{} of {}, {}, {}", summary.find("entries")->array()->size(),
                          text_at(summary, {"archiveEntryCount"}), text_at(summary, {"metadataTruncated"}),
                          text_at(summary, {"parseError"})),
              expected);
  }
}

}  // namespace
}  // namespace vezuz_izev::minvoice
