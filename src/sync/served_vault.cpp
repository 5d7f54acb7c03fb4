#include "sync/served_vault.h"

#include "utils/exact_number.h"
#include "utils/json_plain.h"

#include <cmath>
#include <map>

namespace velith::sync {

namespace {

// Passes over JSON without looking into its values, so that a fault within one record costs no other.
class Scanner {
  public:
    explicit Scanner(std::string_view text) : rest_(text) {}

    bool take(char sign) {
        skip_space();
        if (!rest_.starts_with(sign))
            return false;
        rest_.remove_prefix(1);
        return true;
    }

    // The text of the next value. Nothing when there is none, or when the text ends within it.
    std::optional<std::string_view> value() {
        skip_space();
        std::size_t end = 0, depth = 0;
        do {
            const char sign = end < rest_.size() ? rest_[end] : '\0';
            if (sign == '"')
                end = end_of_text(end);
            else if (sign == '[' || sign == '{')
                ++depth, ++end;
            else if (depth && (sign == ']' || sign == '}'))
                --depth, ++end;
            else if (depth && sign)
                ++end;
            else
                end = std::min(rest_.find_first_of(",]} \n\r\t", end), rest_.size());
            if (end == 0 || end > rest_.size() || (depth && end == rest_.size()))
                return std::nullopt;
        } while (depth);
        const auto value = rest_.substr(0, end);
        rest_.remove_prefix(end);
        return value;
    }

  private:
    void skip_space() { rest_.remove_prefix(std::min(rest_.find_first_not_of(" \n\r\t"), rest_.size())); }

    // Behind the closing quote, or beyond the whole text when there is none.
    std::size_t end_of_text(std::size_t at) const {
        for (++at; at < rest_.size() && rest_[at] != '"';) {
            const std::size_t plain = json::plain_length(rest_.substr(at));
            at += plain ? plain : rest_[at] == '\\' ? 2 : 1;
        }
        return at + 1;
    }

    std::string_view rest_;
};

// Far more than a vault has entries. What is kept of a short part takes many times its length.
constexpr std::size_t most_parts = 1'000'000;

// Calls `take_next` for each part between the brackets. False when it fails, when there are too many, or when
// the text ends before the closing one.
template <class TakeNext>
bool visit_parts(std::string_view text, char opening, char closing, TakeNext take_next) {
    Scanner scanner(text);
    if (!scanner.take(opening))
        return false;
    if (scanner.take(closing))
        return true;
    std::size_t count = 0;
    do {
        if (++count > most_parts || !take_next(scanner))
            return false;
    } while (scanner.take(','));
    return scanner.take(closing);
}

// False when the text is no whole list.
template <class Visit>
bool visit_elements(std::string_view list, Visit visit) {
    return visit_parts(list, '[', ']', [&](Scanner& scanner) {
        const auto element = scanner.value();
        if (element)
            visit(*element);
        return element.has_value();
    });
}

// False when the text is no whole object.
template <class Visit>
bool visit_members(std::string_view object, Visit visit) {
    return visit_parts(object, '{', '}', [&](Scanner& scanner) {
        const auto key = scanner.value();
        const auto value = key && scanner.take(':') ? scanner.value() : std::nullopt;
        if (!value)
            return false;
        if (const auto name = json::read<std::string>(*key))
            visit(*name, *value);
        return true;
    });
}

// Nothing for a value of another type.
template <class T>
std::optional<T> read_as(std::string_view text) {
    if (auto value = json::read<T>(text))
        return std::move(*value);
    return std::nullopt;
}

// Takes only whole numbers that JavaScript keeps exactly, since pages get the records too.
template <>
std::optional<std::int64_t> read_as(std::string_view text) {
    const auto number = json::read<double>(text);
    if (!number || std::trunc(*number) != *number || std::abs(*number) > most_exact)
        return std::nullopt;
    return static_cast<std::int64_t>(*number);
}

template <class T>
bool read_into(std::optional<T>& member, std::string_view text) {
    member = read_as<T>(text);
    return true;
}

template <class T>
bool read_into(T& member, std::string_view text) {
    auto value = read_as<T>(text);
    if (value)
        member = std::move(*value);
    return value.has_value();
}

// Members with a value of another type count as missing.
std::optional<Record> read_record(std::string_view text) {
    using Members = json::MembersOf<Record>;
    Record record;
    std::array<bool, boost::mp11::mp_size<Members>::value> is_read{};
    const bool is_object = visit_members(text, [&](std::string_view name, std::string_view value) {
        std::size_t index = 0;
        boost::mp11::mp_for_each<Members>([&](auto member) {
            if (name == member.name)
                is_read[index] = read_into(record.*member.pointer, value);
            ++index;
        });
    });
    bool is_complete = is_object;
    std::size_t index = 0;
    boost::mp11::mp_for_each<Members>([&](auto member) {
        is_complete &=
            is_read[index++] || json::may_be_missing<std::remove_cvref_t<decltype(record.*member.pointer)>>;
    });
    return is_complete ? std::optional(std::move(record)) : std::nullopt;
}

std::string id_of(std::string_view record) {
    std::string id;
    visit_members(record, [&](std::string_view name, std::string_view value) {
        if (name == "id")
            id = read_as<std::string>(value).value_or("");
    });
    return id;
}

class RecordReader {
  public:
    explicit RecordReader(std::vector<std::string>& unreadable) : unreadable_(unreadable) {}

    std::optional<Record> read(std::string_view text) {
        auto record = read_record(text);
        const auto places = record ? places_of(*record) : std::vector<std::string>();
        if (!record ||
            std::ranges::any_of(places, [&](const auto& place) { return taken_.contains(place); })) {
            unreadable_.push_back(id_of(text));
            return std::nullopt;
        }
        taken_.insert(places.begin(), places.end());
        return record;
    }

  private:
    // The values that no two rows of the cache may share: the id, and for a host key its vault and server.
    static std::vector<std::string> places_of(const Record& record) {
        std::vector<std::string> places{record.id};
        if (record.hostnameHash && !record.hostnameHash->empty())
            for (const auto* vault : {&record.userId, &record.teamId})
                if (*vault && !(*vault)->empty())
                    places.push_back(**vault + ' ' + *record.hostnameHash);
        return places;
    }

    std::vector<std::string>& unreadable_;
    // Of all kinds of records: the queue and the kept copies know an entry by its id alone.
    std::set<std::string> taken_;
};

} // namespace

std::optional<ServedVault> read_served_vault(std::string_view answer) {
    std::map<std::string, std::string_view, std::less<>> members;
    if (!visit_members(answer,
                       [&](const std::string& name, std::string_view value) { members[name] = value; }))
        return std::nullopt;

    ServedVault vault;
    vault.snapshot.snapshotCursor = read_as<std::int64_t>(members["cursor"]);
    if (!vault.snapshot.snapshotCursor || !visit_elements(members["deletedIds"], [&](std::string_view id) {
            vault.deleted.insert(read_as<std::string>(id).value_or(""));
        }))
        return std::nullopt;
    RecordReader reader(vault.unreadable);
    for (const Kind& kind : kinds)
        if (!visit_elements(members[std::string(kind.list)], [&](std::string_view text) {
                if (auto record = reader.read(text))
                    (vault.snapshot.*kind.records).push_back(std::move(*record));
            }))
            return std::nullopt;
    constexpr std::size_t most_for_page = 16 << 20; // the page gets these two
    if (members["settings"].size() + members["teamsStamp"].size() > most_for_page)
        return std::nullopt;
    if (const auto settings = members["settings"]; !settings.empty() && settings != "null") {
        vault.settings = reader.read(settings);
        vault.has_unreadable_settings = !vault.settings;
    }
    if (const auto stamp = members["teamsStamp"]; !stamp.empty())
        vault.teams_stamp = read_as<json::Value>(stamp);
    return vault;
}

} // namespace velith::sync
