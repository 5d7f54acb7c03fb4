#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace velith::error {

// What one variant of an error says. Each {} takes the next detail, {1} the one of that index. An empty user
// text repeats the display text.
struct Texts {
    std::string_view variant;
    std::string_view display;
    std::string_view user;
    std::string_view fields[2] = {}; // the names of its details, where it has several
};

std::string fill(std::string_view text, const std::vector<std::string>& details);

// The common part of all errors: a variant and the details its texts are filled with.
class Described {
  public:
    // For log lines, and where one error is told inside another's text.
    std::string display() const;
    // What the front end shows. Many variants leave out their detail here.
    std::string user_message() const;
    // The variant's name with its details.
    std::string debug() const;
    // The first detail, empty where there is none.
    const std::string& detail() const;

    bool operator==(const Described&) const = default;

  protected:
    Described(const Texts& texts, std::vector<std::string> details)
        : texts_(&texts), details_(std::move(details)) {}

    const Texts* texts_;
    std::vector<std::string> details_;
};

} // namespace velith::error

// Fills a class derived from error::Described from its table, a macro whose rows are
//     TEXT(variant, display text, user text)       made by Type::variant(detail)
//     BARE(variant, display text, user text)       made by Type::variant()
//     OWN(variant, display text, user text, names of its fields)       made by the class's own function
#define VELITH_ERROR_VARIANTS(Type, TABLE)                                                                   \
    enum class Kind : std::uint8_t { TABLE(VELITH_ERROR_KIND, VELITH_ERROR_KIND, VELITH_ERROR_KIND) };       \
    using Self = Type;                                                                                       \
    TABLE(VELITH_ERROR_MAKE_TEXT, VELITH_ERROR_MAKE_BARE, VELITH_ERROR_MAKE_OWN)                             \
    Kind kind() const {                                                                                      \
        return static_cast<Kind>(texts_ - texts);                                                            \
    }                                                                                                        \
                                                                                                             \
  private:                                                                                                   \
    static constexpr ::velith::error::Texts texts[] = {                                                      \
        TABLE(VELITH_ERROR_TEXTS, VELITH_ERROR_TEXTS, VELITH_ERROR_TEXTS)};                                  \
    explicit Type(Kind kind, std::vector<std::string> details = {})                                          \
        : Described(texts[static_cast<std::size_t>(kind)], std::move(details)) {}                            \
                                                                                                             \
  public:

#define VELITH_ERROR_KIND(variant, ...) variant,
#define VELITH_ERROR_TEXTS(variant, display, user, ...) {#variant, display, user, {__VA_ARGS__}},
#define VELITH_ERROR_MAKE_TEXT(variant, ...)                                                                 \
    static Self variant(std::string detail) {                                                                \
        std::vector<std::string> details;                                                                    \
        details.push_back(std::move(detail));                                                                \
        return Self(Kind::variant, std::move(details));                                                      \
    }
#define VELITH_ERROR_MAKE_BARE(variant, ...)                                                                 \
    static Self variant() {                                                                                  \
        return Self(Kind::variant);                                                                          \
    }
#define VELITH_ERROR_MAKE_OWN(...)
