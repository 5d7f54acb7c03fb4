/*
 * Cleans what a remote machine says about its system. `from_value` picks the texts out of JSON and
 * passes them to `cleaned`, which gives up without a usable id but drops any other unusable text
 * by itself.
 */
#include "hosts/detected_os.h"

#include "utils/json_members.h"
#include "utils/text.h"

#include <algorithm>

namespace velith::hosts {

std::optional<DetectedOs> DetectedOs::from_value(const json::Value& value) {
    const auto text = [&](std::string_view key) { return json::text_member(value, key); };
    return cleaned(
        {text("id").value_or(""), text("idLike"), text("name"), text("version"), text("prettyName")});
}

std::optional<DetectedOs> DetectedOs::cleaned(const DetectedOs& os) {
    auto id = clean_os_id(os.id);
    if (!id)
        return std::nullopt;
    const auto clean = [](const json::Omitted<std::string>& text) {
        return text ? clean_os_text(*text) : std::nullopt;
    };
    return DetectedOs{std::move(*id), clean(os.idLike), clean(os.name), clean(os.version),
                      clean(os.prettyName)};
}

// " Ubuntu " becomes "ubuntu". "my os" is refused for its inner space, and so is an id of 33
// characters.
std::optional<std::string> clean_os_id(std::string_view text) {
    auto id = text::ascii_lower(text::trim(text));
    const auto is_allowed = [](char c) {
        return (c >= 'a' && c <= 'z') || text::is_digit(c) || c == '.' || c == '_' || c == '-';
    };
    if (id.empty() || id.size() > 32 || !std::ranges::all_of(id, is_allowed))
        return std::nullopt;
    return id;
}

std::optional<std::string> clean_os_text(std::string_view text) {
    const auto kept = text::without_controls(text, 96);
    // Trimmed last, because removing control characters can leave spaces at the ends. Text with
    // nothing left counts as absent.
    const auto trimmed = text::trim(kept);
    return trimmed.empty() ? std::nullopt : std::optional(std::string(trimmed));
}

} // namespace velith::hosts
