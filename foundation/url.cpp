#include "foundation/url.hpp"

#include <fmt/format.h>
#include <unicode/uidna.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <vector>

#include "foundation/encoding.hpp"
#include "foundation/text.hpp"

// The URL Standard's parser (url.spec.whatwg.org) for the four schemes that have a host and a default port.
namespace vezuz_izev {
namespace {

struct WebScheme {
  std::string_view name;
  std::uint16_t port;
};

constexpr WebScheme WEB_SCHEMES[] = {{"http", 80}, {"https", 443}, {"ws", 80}, {"wss", 443}};

// What each part of a URL encodes, beside controls and everything behind ASCII.
constexpr std::string_view FRAGMENT_ENCODED = " \"<>`";
constexpr std::string_view QUERY_ENCODED = " \"#<>'";
constexpr std::string_view PATH_ENCODED = " \"#<>?^`{}";
constexpr std::string_view CREDENTIALS_ENCODED = " \"#<>?^`{}/:;=@[\\]|";
constexpr std::string_view FORBIDDEN_IN_HOST = " #/:<>?@[\\]^|%\x7F";

const WebScheme* web_scheme(std::string_view name) {
  const auto* found = std::ranges::find(WEB_SCHEMES, name, &WebScheme::name);
  return found == std::end(WEB_SCHEMES) ? nullptr : found;
}

bool is_control(char c) {
  return static_cast<unsigned char>(c) < 0x20;
}
bool is_slash(char c) {
  return c == '/' || c == '\\';
}

std::string percent_encode(std::string_view text, std::string_view encoded) {
  std::string result;
  for (const char c : text) {
    if (is_control(c) || static_cast<unsigned char>(c) >= 0x7F || encoded.contains(c))
      result += fmt::format("%{:02X}", static_cast<unsigned char>(c));
    else
      result += c;
  }
  return result;
}

// Takes what stands before the first of `ends` off `text`.
std::string_view take_until(std::string_view& text, std::string_view ends) {
  const auto taken = text.substr(0, text.find_first_of(ends));
  text.remove_prefix(taken.size());
  return taken;
}

void skip_slashes(std::string_view& text) {
  while (!text.empty() && is_slash(text.front())) text.remove_prefix(1);
}

// One part of an IPv4 address: decimal, octal behind "0", hexadecimal behind "0x". Too large values are cut
// to 2^32.
std::optional<std::uint64_t> ipv4_number(std::string_view part) {
  if (part.empty()) return std::nullopt;
  int base = 10;
  if (part.starts_with("0x") || part.starts_with("0X")) {
    part.remove_prefix(2);
    base = 16;
  } else if (part.size() > 1 && part.front() == '0') {
    part.remove_prefix(1);
    base = 8;
  }
  std::uint64_t value = 0;
  for (const char c : part) {
    const auto digit = hex_digit(c);
    if (!digit || *digit >= base) return std::nullopt;
    value = std::min<std::uint64_t>(value * base + *digit, std::uint64_t{1} << 32);
  }
  return value;
}

std::string_view without_last_dot(std::string_view domain) {
  return domain.substr(0, domain.size() - domain.ends_with('.'));
}

bool ends_in_number(std::string_view domain) {
  domain = without_last_dot(domain);
  const auto last = domain.substr(domain.rfind('.') + 1);  // npos + 1 is 0
  return ipv4_number(last) || (!last.empty() && std::ranges::all_of(last, is_ascii_digit));
}

std::optional<std::string> parse_ipv4(std::string_view text) {
  text = without_last_dot(text);
  if (std::ranges::count(text, '.') > 3) return std::nullopt;
  const auto parts = split(text, '.');
  std::uint64_t address = 0;
  for (std::size_t i = 0; i < parts.size(); ++i) {
    const auto number = ipv4_number(parts[i]);
    if (!number) return std::nullopt;
    const bool is_last = i + 1 == parts.size();
    const int room = is_last ? 8 * (4 - static_cast<int>(i)) : 8;  // the last number fills the rest
    if (*number >> room != 0) return std::nullopt;
    address |= *number << (is_last ? 0 : 24 - 8 * i);
  }
  return fmt::format("{}.{}.{}.{}", address >> 24, address >> 16 & 255, address >> 8 & 255, address & 255);
}

using Ipv6Pieces = std::array<std::uint16_t, 8>;

constexpr std::size_t LONGEST_IPV6 = std::string_view("ffff:ffff:ffff:ffff:ffff:ffff:255.255.255.255").size();

// The last four bytes, as they are written behind the last colon of "::ffff:192.0.2.1".
std::optional<std::uint32_t> embedded_ipv4(std::string_view text) {
  const auto parts = split(text, '.');
  if (parts.size() != 4) return std::nullopt;
  std::uint32_t address = 0;
  for (const auto part : parts) {
    const bool is_plain = !part.empty() && part.size() <= 3 && std::ranges::all_of(part, is_ascii_digit) &&
                          (part.size() == 1 || part.front() != '0');
    const auto number = is_plain ? ipv4_number(part) : std::nullopt;
    if (!number || *number > 255) return std::nullopt;
    address = address << 8 | static_cast<std::uint32_t>(*number);
  }
  return address;
}

// Colon-separated pieces of one side of "::"; false when they are malformed.
bool read_ipv6_pieces(std::string_view text, bool may_end_in_ipv4, std::vector<std::uint16_t>& pieces) {
  if (text.empty()) return true;
  const auto parts = split(text, ':');
  for (const auto& part : parts) {
    const bool is_last = &part == &parts.back();
    if (is_last && may_end_in_ipv4 && part.contains('.')) {
      const auto address = embedded_ipv4(part);
      if (!address) return false;
      pieces.push_back(static_cast<std::uint16_t>(*address >> 16));
      pieces.push_back(static_cast<std::uint16_t>(*address));
      return true;
    }
    std::uint16_t piece = 0;
    const auto [end, error] = std::from_chars(part.data(), part.data() + part.size(), piece, 16);
    if (part.empty() || part.size() > 4 || error != std::errc() || end != part.data() + part.size())
      return false;
    pieces.push_back(piece);
  }
  return true;
}

std::optional<Ipv6Pieces> parse_ipv6(std::string_view text) {
  if (text.size() > LONGEST_IPV6) return std::nullopt;
  const auto gap = text.find("::");
  std::vector<std::uint16_t> front, back;
  const bool is_read = read_ipv6_pieces(text.substr(0, gap), gap == text.npos, front) &&
                       (gap == text.npos || read_ipv6_pieces(text.substr(gap + 2), true, back));
  const std::size_t size = front.size() + back.size();
  if (!is_read || (gap == text.npos ? size != 8 : size > 7)) return std::nullopt;
  Ipv6Pieces pieces{};
  std::ranges::copy(front, pieces.begin());
  std::ranges::copy(back, pieces.end() - static_cast<std::ptrdiff_t>(back.size()));
  return pieces;
}

// The shortest form: the first longest run of two or more zeros becomes "::".
std::string ipv6_text(const Ipv6Pieces& pieces) {
  std::size_t gap = 8, gap_size = 1;
  for (std::size_t start = 0; start < 8; ++start) {
    std::size_t end = start;
    while (end < 8 && pieces[end] == 0) ++end;
    if (end - start <= gap_size) continue;
    gap = start;
    gap_size = end - start;
  }
  std::string text = "[";
  for (std::size_t i = 0; i < 8; ++i) {
    if (i == gap) {
      text += i == 0 ? "::" : ":";
      i += gap_size - 1;
      continue;
    }
    text += fmt::format("{:x}", pieces[i]);
    if (i < 7) text += ':';
  }
  return text + "]";
}

// Browsers accept any length of a name and hyphens anywhere.
constexpr std::uint32_t IGNORED_IDNA_ERRORS = UIDNA_ERROR_EMPTY_LABEL | UIDNA_ERROR_LABEL_TOO_LONG |
                                              UIDNA_ERROR_DOMAIN_NAME_TOO_LONG | UIDNA_ERROR_LEADING_HYPHEN |
                                              UIDNA_ERROR_TRAILING_HYPHEN | UIDNA_ERROR_HYPHEN_3_4;

// No name that can be looked up is nearly as long, and ICU puts accents into order in quadratic time.
constexpr std::size_t LONGEST_INTERNATIONAL_NAME = 4096;

std::optional<std::string> domain_to_ascii(std::string_view domain) {
  const bool is_ascii = std::ranges::all_of(domain, [](char c) { return static_cast<signed char>(c) >= 0; });
  std::string lower = ascii_lower(domain);
  if (is_ascii && !lower.starts_with("xn--") && !lower.contains(".xn--")) return lower;
  if (domain.size() > LONGEST_INTERNATIONAL_NAME) return std::nullopt;

  UErrorCode status = U_ZERO_ERROR;
  static const UIDNA* const idna =
      uidna_openUTS46(UIDNA_CHECK_BIDI | UIDNA_CHECK_CONTEXTJ | UIDNA_NONTRANSITIONAL_TO_ASCII, &status);
  std::string ascii(domain.size() * 4 + 64, '\0');
  while (true) {
    UIDNAInfo info = UIDNA_INFO_INITIALIZER;
    status = U_ZERO_ERROR;
    const auto size =
        uidna_nameToASCII_UTF8(idna, domain.data(), static_cast<std::int32_t>(domain.size()), ascii.data(),
                               static_cast<std::int32_t>(ascii.size()), &info, &status);
    ascii.resize(static_cast<std::size_t>(size));
    if (status == U_BUFFER_OVERFLOW_ERROR) continue;
    if (U_FAILURE(status) || (info.errors & ~IGNORED_IDNA_ERRORS) != 0) return std::nullopt;
    return ascii;
  }
}

std::optional<std::string> parse_host(std::string_view text) {
  if (text.starts_with('[')) {
    if (!text.ends_with(']')) return std::nullopt;
    const auto pieces = parse_ipv6(text.substr(1, text.size() - 2));
    if (!pieces) return std::nullopt;
    return ipv6_text(*pieces);
  }
  const std::string decoded = percent_decode(text);
  if (!is_utf8(decoded)) return std::nullopt;
  const auto domain = domain_to_ascii(decoded);
  if (!domain || domain->empty()) return std::nullopt;
  if (std::ranges::any_of(*domain, [](char c) { return is_control(c) || FORBIDDEN_IN_HOST.contains(c); }))
    return std::nullopt;
  return ends_in_number(*domain) ? parse_ipv4(*domain) : domain;
}

// Takes "user:password@host:port" off `rest`.
bool read_authority(Url& url, std::string_view& rest) {
  std::string_view host = take_until(rest, "/\\?#");
  if (const auto at = host.rfind('@'); at != host.npos) {
    std::string_view credentials = host.substr(0, at);
    host.remove_prefix(at + 1);
    url.username = percent_encode(take_until(credentials, ":"), CREDENTIALS_ENCODED);
    if (!credentials.empty()) url.password = percent_encode(credentials.substr(1), CREDENTIALS_ENCODED);
    url.has_credentials = !url.username.empty() || !url.password.empty();
  }
  const auto colon = host.find(':', host.starts_with('[') ? std::min(host.find(']'), host.size()) : 0);
  if (colon != host.npos) {
    const auto digits = host.substr(colon + 1);
    std::uint16_t port = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), port);
    if (!digits.empty() && (error != std::errc() || end != digits.data() + digits.size())) return false;
    if (!digits.empty() && port != web_scheme(url.scheme)->port) url.port = port;
    url.port_is_written = !digits.empty();
    host = host.substr(0, colon);
  }
  auto parsed = parse_host(host);
  if (!parsed) return false;
  url.host = std::move(*parsed);
  return true;
}

// Lays `path` over the folders it starts from, as in "/a/b", and resolves "." and "..", also where they are
// percent-encoded.
std::string resolve_path(std::string folders, std::string_view path) {
  constexpr std::size_t LONGEST_DOTS = std::string_view("%2e%2e").size();
  while (true) {
    const auto segment = take_until(path, "/\\");
    const bool is_last = path.empty();
    std::string dots = ascii_lower(segment.substr(0, LONGEST_DOTS + 1));
    for (std::size_t at; (at = dots.find("%2e")) != dots.npos;) dots.replace(at, 3, ".");
    const bool goes_up = dots == "..";
    if (goes_up && !folders.empty()) folders.resize(folders.rfind('/'));
    if (!goes_up && dots != ".")
      folders += '/' + percent_encode(segment, PATH_ENCODED);
    else if (is_last)
      folders += '/';
    if (is_last) return folders;
    path.remove_prefix(1);
  }
}

void read_query_and_fragment(Url& url, std::string_view rest) {
  if (rest.starts_with('?')) {
    rest.remove_prefix(1);
    url.query = percent_encode(take_until(rest, "#"), QUERY_ENCODED);
  }
  if (rest.starts_with('#')) url.fragment = percent_encode(rest.substr(1), FRAGMENT_ENCODED);
}

std::optional<Url> parse_absolute(std::string scheme, std::string_view rest) {
  Url url{.scheme = std::move(scheme)};
  skip_slashes(rest);
  if (!read_authority(url, rest)) return std::nullopt;
  std::string_view path = take_until(rest, "?#");
  if (!path.empty()) path.remove_prefix(1);
  url.path = resolve_path({}, path);
  read_query_and_fragment(url, rest);
  return url;
}

std::optional<Url> parse_relative(const Url& base, std::string_view rest) {
  if (rest.size() >= 2 && is_slash(rest[0]) && is_slash(rest[1])) return parse_absolute(base.scheme, rest);
  Url url = base;
  url.fragment.reset();
  std::string_view path = take_until(rest, "?#");
  if (!path.empty() || rest.starts_with('?')) url.query.reset();
  if (!path.empty() && is_slash(path.front()))
    url.path = resolve_path({}, path.substr(1));
  else if (!path.empty())
    url.path = resolve_path(base.path.substr(0, base.path.rfind('/')), path);
  read_query_and_fragment(url, rest);
  return url;
}

std::optional<Url> parse(std::string_view text, const Url* base) {
  const auto is_edge = [](char c) { return is_control(c) || c == ' '; };
  while (!text.empty() && is_edge(text.front())) text.remove_prefix(1);
  while (!text.empty() && is_edge(text.back())) text.remove_suffix(1);
  std::string clean(text);
  std::erase_if(clean, [](char c) { return c == '\t' || c == '\n' || c == '\r'; });

  std::string_view rest = clean;
  const auto scheme_ends = std::ranges::find_if_not(rest, [](char c) {
    return is_ascii_letter(c) || is_ascii_digit(c) || c == '+' || c == '-' || c == '.';
  });
  const bool has_scheme = scheme_ends != rest.end() && *scheme_ends == ':' && is_ascii_letter(rest.front());
  if (!has_scheme) return base ? parse_relative(*base, rest) : std::nullopt;

  std::string scheme = ascii_lower(take_until(rest, ":"));
  rest.remove_prefix(1);
  if (!web_scheme(scheme)) return Url{.scheme = std::move(scheme)};
  if (base && base->scheme == scheme && !rest.starts_with("//")) return parse_relative(*base, rest);
  return parse_absolute(std::move(scheme), rest);
}

}  // namespace

bool Url::has_web_scheme() const {
  return web_scheme(scheme) != nullptr;
}

bool Url::leads_to_this_machine() const {
  return host == "localhost" || host.ends_with(".localhost") || host == "[::1]" ||
         (host.starts_with("127.") && ends_in_number(host));
}

std::uint16_t Url::effective_port() const {
  const auto* known = web_scheme(scheme);
  return port.value_or(known ? known->port : 0);
}

std::string Url::origin() const {
  return port ? fmt::format("{}://{}:{}", scheme, host, *port) : fmt::format("{}://{}", scheme, host);
}

std::string Url::text() const {
  std::string text = scheme + "://";
  if (has_credentials) text += username + (password.empty() ? "" : ":" + password) + "@";
  text += host;
  if (port) text += fmt::format(":{}", *port);
  text += path;
  if (query) text += "?" + *query;
  if (fragment) text += "#" + *fragment;
  return text;
}

std::optional<Url> parse_url(std::string_view text) {
  return parse(text, nullptr);
}

std::optional<Url> join_url(const Url& base, std::string_view reference) {
  return parse(reference, &base);
}

std::string percent_decode(std::string_view text) {
  std::string decoded;
  decoded.reserve(text.size());
  for (std::size_t i = 0; i < text.size(); ++i) {
    const auto high = text[i] == '%' && i + 2 < text.size() ? hex_digit(text[i + 1]) : std::nullopt;
    const auto low = high ? hex_digit(text[i + 2]) : std::nullopt;
    decoded += low ? static_cast<char>(*high << 4 | *low) : text[i];
    if (low) i += 2;
  }
  return decoded;
}

}  // namespace vezuz_izev
