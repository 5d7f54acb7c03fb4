/*
 * Limits and estimates the key-derivation work that a key file asks for, by reading its text
 * without deriving anything. The two checks refuse a file that goes over a limit, while kdf_cost
 * refuses nothing and gives a number on the scale of bcrypt rounds. The PPK paths gather their
 * headers through ppk_values and go by the largest value of a repeated header, so a small second
 * line can't hide a large one.
 */
#include "ssh_keys/derivation_cost.h"

#include "ssh_keys/container.h"
#include "utils/number.h"
#include "utils/text.h"

#include <algorithm>
#include <fmt/core.h>
#include <limits>

namespace velith::ssh::keys {

namespace {

constexpr std::uint32_t most_rounds = 512;
constexpr std::uint64_t most_memory = 262'144; // KiB
constexpr std::uint64_t most_passes_over_memory = 4'194'304;
constexpr std::uint64_t most_lanes = 64;

constexpr std::uint64_t largest = std::numeric_limits<std::uint64_t>::max();

// The values of all headers of that name.
std::vector<std::string_view> ppk_values(std::string_view text, std::string_view name) {
    std::vector<std::string_view> values;
    for (auto line : text::split(text, '\n')) {
        if (line.ends_with('\r'))
            line.remove_suffix(1);
        // A line without a colon and a space isn't a header here: "Argon2-Memory:8192" gives no
        // value.
        const auto colon = line.find(": ");
        if (colon != line.npos && line.substr(0, colon) == name)
            values.push_back(line.substr(colon + 2));
    }
    return values;
}

std::uint64_t ppk_cost(std::string_view text) {
    const auto largest_of = [&](std::string_view name) -> std::optional<std::uint64_t> {
        std::optional<std::uint64_t> most;
        // A value that can't be read as a number counts as the largest one, so it raises the
        // estimate rather than lowering it. Nothing comes back only when the header is missing.
        for (const auto value : ppk_values(text, name))
            most = std::max(most.value_or(0),
                            text::read_number_after_plus<std::uint64_t>(text::trim(value)).value_or(largest));
        return most;
    };
    const auto memory = largest_of("Argon2-Memory");
    const auto passes = largest_of("Argon2-Passes");
    // Without Argon2 headers the bool becomes the cost: 1 when some cipher isn't "none", else 0.
    if (!memory && !passes)
        return std::ranges::any_of(ppk_values(text, "Encryption"),
                                   [](std::string_view cipher) { return text::trim(cipher) != "none"; });
    std::uint64_t work = 0;
    if (!memory || !passes || __builtin_mul_overflow(*memory, *passes, &work))
        return most_rounds;
    // 262144 KiB in 8 passes is 2097152, which gives 256. The most that check_ppk_argon2_cost
    // allows, 4194304, gives 512, just most_rounds.
    return std::clamp<std::uint64_t>(work / 8192, 16, most_rounds);
}

} // namespace

bool is_ppk(std::string_view text) {
    return text::trim_start(text).starts_with("PuTTY-User-Key-File");
}

Result<void, std::string> check_bcrypt_rounds(std::uint32_t rounds) {
    if (rounds > most_rounds)
        return Fail(fmt::format("The key asks for {} key-derivation rounds; at most {} are supported", rounds,
                                most_rounds));
    return {};
}

Result<void, std::string> check_ppk_argon2_cost(std::string_view text) {
    // A header that is missing leaves its 0, so a file without Argon2 headers passes.
    std::uint64_t most[3] = {};
    constexpr std::string_view names[] = {"Argon2-Memory", "Argon2-Passes", "Argon2-Parallelism"};
    for (int i = 0; i < 3; ++i) {
        for (const auto digits : ppk_values(text, names[i])) {
            const auto value = text::read_number_after_plus<std::uint64_t>(digits);
            if (!value)
                return Fail(fmt::format("Invalid {} in PPK key", names[i]));
            most[i] = std::max(most[i], *value);
        }
    }
    const auto [memory, passes, lanes] = most;
    std::uint64_t work = 0;
    // 262144 KiB passes with 16 passes, as the product is just 4194304, and fails with 17. The
    // overflow test comes before the comparison, which would otherwise see a wrapped product.
    if (memory > most_memory || lanes > most_lanes || __builtin_mul_overflow(memory, passes, &work) ||
        work > most_passes_over_memory)
        return Fail(std::string(too_much_work));
    return {};
}

std::uint64_t kdf_cost(std::string_view text, bool has_passphrase) {
    if (!has_passphrase)
        return 0;
    if (is_ppk(text))
        return ppk_cost(text);
    const auto read = read_container(text);
    return read ? read->container.rounds : 0;
}

} // namespace velith::ssh::keys
