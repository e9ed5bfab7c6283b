#include "net/client.hpp"

#include <curl/curl.h>
#include <fmt/format.h>
#include <malloc.h>

#include <cstring>

#include "foundation/text.hpp"
#include "foundation/url.hpp"
#include "net/response_writer.hpp"

namespace vezuz_izev {
namespace {

struct CurlDeleter {
  void operator()(CURL* transfer) const { curl_easy_cleanup(transfer); }
  void operator()(curl_mime* form) const { curl_mime_free(form); }
};

template <class T>
using Curl = std::unique_ptr<T, CurlDeleter>;

// The library copies bodies and headers, and with them passwords and cookies, into blocks of its own.
void free_wiped(void* block) {
  if (block) wipe(std::span(static_cast<char*>(block), malloc_usable_size(block)));
  std::free(block);
}

void* resize_wiped(void* block, std::size_t size) {
  void* const resized = std::malloc(size);
  if (!resized || !block) return resized;
  std::memcpy(resized, block, std::min(size, malloc_usable_size(block)));
  free_wiped(block);
  return resized;
}

Curl<CURL> new_handle() {
  static const CURLcode started =
      curl_global_init_mem(CURL_GLOBAL_DEFAULT, std::malloc, free_wiped, resize_wiped, strdup, std::calloc);
  Curl<CURL> handle(started == CURLE_OK ? curl_easy_init() : nullptr);
  if (!handle) throw std::bad_alloc();
  return handle;
}

class TextList {
 public:
  TextList() = default;
  TextList(const TextList&) = delete;
  TextList& operator=(const TextList&) = delete;
  ~TextList() { curl_slist_free_all(list_); }

  void add(const std::string& text) {
    curl_slist* const longer = curl_slist_append(list_, text.c_str());
    if (!longer) throw std::bad_alloc();
    list_ = longer;
  }
  curl_slist* get() const { return list_; }

 private:
  curl_slist* list_ = nullptr;
};

// A header that holds a line end would be two.
bool is_one_line(std::string_view text) {
  return std::ranges::none_of(
      text, [](unsigned char byte) { return (byte < 0x20 && byte != '\t') || byte == 0x7F; });
}

using Clock = std::chrono::steady_clock;

// A short body that nobody wants is read all the same, since its connection could not serve again otherwise.
constexpr std::size_t IGNORED_BODY_LIMIT = 64 << 10;
constexpr auto IGNORED_BODY_PATIENCE = std::chrono::seconds(1);

// One request under way.
class Transfer {
 public:
  Transfer(CURL* curl, const OutgoingRequest& request) : curl_(curl), request_(request) {}
  Transfer(const Transfer&) = delete;
  Transfer& operator=(const Transfer&) = delete;
  ~Transfer() { curl_easy_reset(curl_); }  // its connection stays

  Result<IncomingResponse> run() {
    const auto url = parse_url(request_.url);
    if (!url || (url->scheme != "http" && url->scheme != "https"))
      return failure("request_invalid", "not an http or https URL");
    for (const auto& [name, value] : request_.headers)
      if (!is_one_line(name) || !is_one_line(value)) return failure("request_invalid", "header " + name);

    // As we have read it: curl sees another host in some texts, past the one that the caller has checked.
    set(CURLOPT_URL, url->text().c_str());
    set_method_and_body();
    set_headers();
    set_limits();
    set_trust();
    // When a kept connection ends before an answer, the library repeats the request on a new one.
    const bool only_reads = request_.method == "GET" || request_.method == "HEAD";
    set(CURLOPT_FRESH_CONNECT, only_reads ? 0L : 1L);
    if (!request_.addresses.empty()) pin_addresses(*url);
    // A proxy would read what is meant for this machine, and look the name up again.
    if (!request_.addresses.empty() || url->leads_to_this_machine()) set(CURLOPT_PROXY, "");
    set(CURLOPT_WRITEDATA, this);
    set(CURLOPT_WRITEFUNCTION, &Transfer::take_body);
    set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);  // a proxy's "200" is no answer
    set(CURLOPT_HEADERDATA, this);
    set(CURLOPT_HEADERFUNCTION, &Transfer::take_header);
    set(CURLOPT_ERRORBUFFER, reason_.data());
    return outcome(curl_easy_perform(curl_));
  }

 private:
  template <class Value>
  void set(CURLoption option, Value value) {
    if (curl_easy_setopt(curl_, option, value) == CURLE_OUT_OF_MEMORY) throw std::bad_alloc();
  }

  void set_method_and_body() {
    const std::string_view body = request_.secret_body ? request_.secret_body->view() : request_.body;
    const bool posts = !request_.form.empty() || !body.empty() || request_.method == "POST";
    if (!request_.form.empty()) {
      form_.reset(curl_mime_init(curl_));
      for (const FormPart& part : request_.form) {
        curl_mimepart* const added = curl_mime_addpart(form_.get());
        curl_mime_name(added, part.name.c_str());
        curl_mime_data(added, part.data.data(), part.data.size());
        if (part.file_name) curl_mime_filename(added, part.file_name->c_str());
        if (part.content_type) curl_mime_type(added, part.content_type->c_str());
      }
      set(CURLOPT_MIMEPOST, form_.get());
    } else if (posts) {
      set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body.size()));
      set(CURLOPT_POSTFIELDS, body.empty() ? "" : body.data());
    }
    if (request_.method == "HEAD") set(CURLOPT_NOBODY, 1L);
    if (request_.method != (posts ? "POST" : "GET")) set(CURLOPT_CUSTOMREQUEST, request_.method.c_str());
  }

  void set_headers() {
    headers_.add("Expect:");  // large bodies would wait a second for servers that never answer it
    if (!request_.headers.first("content-type") && request_.form.empty()) headers_.add("Content-Type:");
    for (const auto& [name, value] : request_.headers)
      headers_.add(value.empty() ? name + ";" : name + ": " + value);
    set(CURLOPT_HTTPHEADER, headers_.get());
  }

  void set_limits() {
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    set(CURLOPT_REDIR_PROTOCOLS_STR, "https");
    set(CURLOPT_HTTP_VERSION,
        static_cast<long>(CURL_HTTP_VERSION_1_1));  // the buffers of HTTP/2 are not wiped
    set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(request_.connect_limit.count()));
    set(CURLOPT_TIMEOUT_MS, static_cast<long>(request_.total_limit.count()));
    set(CURLOPT_FOLLOWLOCATION, follows_redirects() ? 1L : 0L);
    set(CURLOPT_MAXREDIRS, static_cast<long>(request_.redirects));
    set(CURLOPT_NOPROGRESS, 0L);
    set(CURLOPT_XFERINFODATA, this);
    set(CURLOPT_XFERINFOFUNCTION, &Transfer::take_progress);
  }

  bool follows_redirects() const { return request_.redirects > 0 && request_.addresses.empty(); }

  // The library itself knows these variables, but not in the way that Debian builds it.
  void set_trust() {
    if (const char* const file = std::getenv("SSL_CERT_FILE")) set(CURLOPT_CAINFO, file);
    if (const char* const directory = std::getenv("SSL_CERT_DIR")) set(CURLOPT_CAPATH, directory);
  }

  // For any host, since curl reads a name's leading "-" as an order, and its ":" as the end.
  void pin_addresses(const Url& url) {
    resolved_.add(fmt::format("*:{}:{}", url.effective_port(), fmt::join(request_.addresses, ",")));
    set(CURLOPT_RESOLVE, resolved_.get());
  }

  static std::size_t take_header(char* data, std::size_t, std::size_t size, Transfer* transfer) {
    transfer->take_line(std::string_view(data, size));
    return size;
  }

  static std::size_t take_body(char* data, std::size_t, std::size_t size, Transfer* transfer) {
    return transfer->take(std::string_view(data, size)) ? size : 0;
  }

  static int take_progress(Transfer* transfer, curl_off_t, curl_off_t received, curl_off_t size,
                           curl_off_t sent) {
    transfer->is_sent_ = sent >= size;
    return transfer->goes_on(received + sent) ? 0 : 1;
  }

  void take_line(std::string_view line) {
    if (answered_) return;  // it stands behind the body
    moved_ = Clock::now();
    while (line.ends_with('\n') || line.ends_with('\r')) line.remove_suffix(1);
    const std::size_t colon = line.find(':');
    if (line.empty())
      end_head();
    else if (line.starts_with("HTTP/"))
      response_ = {};  // what came before a redirect or a "100 Continue"
    else if (colon != line.npos)
      response_.headers.add(std::string(line.substr(0, colon)), std::string(trim(line.substr(colon + 1))));
  }

  void end_head() {
    long status = 0;
    curl_easy_getinfo(curl_, CURLINFO_RESPONSE_CODE, &status);
    response_.status = static_cast<unsigned>(status);
    const bool leads_on = follows_redirects() && status / 100 == 3 && response_.headers.first("location");
    if (status >= 200 && !leads_on) answered_ = Clock::now();
  }

  bool take(std::string_view piece) {
    received_ += piece.size();
    if (!response_.succeeded()) {
      const std::size_t limit = std::min(request_.error_body_limit, request_.response_limit);
      response_.body.append(piece.substr(0, limit - response_.body.size()));
      has_enough_ = received_ > limit;
      return !has_enough_;
    }
    if (request_.ignores_body) return received_ <= IGNORED_BODY_LIMIT;
    if (std::max(announced(), received_) > request_.response_limit)
      refusal_ =
          failure("response_too_large", fmt::format("response exceeds {} bytes", request_.response_limit));
    else if (!request_.sink)
      response_.body.append(piece);
    else if (!request_.sink(piece))
      refusal_ = failure("aborted", "response not wanted any more");
    return !refusal_;
  }

  std::size_t announced() const {
    curl_off_t length = 0;
    curl_easy_getinfo(curl_, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &length);
    return static_cast<std::size_t>(std::max<curl_off_t>(length, 0));
  }

  bool goes_on(curl_off_t bytes) {
    const auto now = Clock::now();
    if (std::exchange(bytes_moved_, bytes) != bytes) moved_ = now;
    has_stalled_ = request_.progress_limit != NO_TIME_LIMIT && now - moved_ > request_.progress_limit;
    return !work_is_unwanted() && !has_stalled_ &&
           !(needs_no_body() && now - *answered_ > IGNORED_BODY_PATIENCE);
  }

  // A service may refuse what it has read in part, but it cannot have done it.
  bool has_answer() const { return answered_ && (is_sent_ || !response_.succeeded()); }

  bool needs_no_body() const { return has_answer() && response_.succeeded() && request_.ignores_body; }

  Result<IncomingResponse> outcome(CURLcode code) {
    if (refusal_) return *refusal_;
    if (code == CURLE_OK && !has_answer())
      return failure("request_failed", answered_ ? "the answer came before the request had gone out whole"
                                                 : "the answer ends within its head");
    if (code == CURLE_OK || has_enough_ || needs_no_body()) return std::move(response_);

    std::string reason = reason_[0] ? reason_.data() : curl_easy_strerror(code);
    if (has_stalled_) reason = fmt::format("no progress for {} ms", request_.progress_limit.count());
    if (!has_answer()) return failure(has_stalled_ ? "timed_out" : kind_of(code), reason);
    if (response_.succeeded()) return failure("response_unreadable", reason);
    response_.body.clear();
    return std::move(response_);
  }

  static const char* kind_of(CURLcode code) {
    switch (code) {
      case CURLE_OPERATION_TIMEDOUT:
        return "timed_out";
      case CURLE_COULDNT_RESOLVE_HOST:
      case CURLE_COULDNT_RESOLVE_PROXY:
      case CURLE_COULDNT_CONNECT:
      case CURLE_SSL_CONNECT_ERROR:
      case CURLE_PEER_FAILED_VERIFICATION:
        return "connect_failed";
      default:
        return "request_failed";
    }
  }

  CURL* const curl_;
  const OutgoingRequest& request_;
  Curl<curl_mime> form_;
  TextList headers_, resolved_;
  std::array<char, CURL_ERROR_SIZE> reason_{};

  IncomingResponse response_;
  std::optional<Clock::time_point> answered_;  // when the head of the last answer was complete
  std::size_t received_ = 0;
  curl_off_t bytes_moved_ = 0;
  Clock::time_point moved_ = Clock::now();
  bool is_sent_ = false, has_stalled_ = false, has_enough_ = false;
  std::optional<std::unexpected<ServiceError>> refusal_;
};

}  // namespace

// The library keeps connections with the handle that made them.
struct KeptConnection::State {
  std::mutex turn;
  const Curl<CURL> handle = new_handle();
};

KeptConnection::KeptConnection() : state_(std::make_shared<State>()) {}

bool was_answered(const ServiceError& error) {
  return error.code == "response_unreadable" || error.code == "response_too_large" || error.code == "aborted";
}

std::string IncomingResponse::status_text() const {
  const std::string reason = reason_phrase(status);
  return fmt::format("{} {}", status, reason.empty() ? "<unknown status code>" : reason);
}

Result<IncomingResponse> fetch_now(const OutgoingRequest& request) {
  const KeptConnection connection =
      request.connection && request.addresses.empty() ? *request.connection : KeptConnection();
  std::lock_guard lock(connection.state().turn);
  return Transfer(connection.state().handle.get(), request).run();
}

Task<Result<IncomingResponse>> fetch(OutgoingRequest request) {
  return run_blocking([request = std::move(request)] { return fetch_now(request); }, Line::peers);
}

}  // namespace vezuz_izev
