#include "integrations/minvoice/log.hpp"

#include <cstdio>

#include "foundation/text.hpp"

namespace vezuz_izev::minvoice {

std::string printable(std::string_view text, std::string_view replacement) {
  const std::string valid = valid_utf8(text);
  std::string kept;
  for (std::size_t at = 0; at < valid.size();) {
    const std::string_view character = shorten(std::string_view(valid).substr(at), 1);
    kept += has_control_character(character) ? replacement : character;
    at += character.size();
  }
  return kept;
}

void write_log_line(std::string_view line) {
  const std::string text = printable(line, "\uFFFD") + '\n';
  std::fwrite(text.data(), 1, text.size(), stderr);
}

StageReport new_minvoice_trace(std::string_view flow) {
  static std::atomic<std::uint64_t> last_trace = 0;
  return [trace = ++last_trace, flow](std::string_view stage, std::string_view outcome,
                                      std::chrono::nanoseconds elapsed) {
    log_line("D-Erazado timing traceId={} flow={} stage={} elapsedMs={} outcome={}", trace, flow, stage,
             std::chrono::floor<Milliseconds>(elapsed).count(), outcome);
  };
}

}  // namespace vezuz_izev::minvoice
