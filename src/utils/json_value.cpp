/*
 * Holds a JSON value as a tree and builds that tree from text. parse and ReadAs<Value> both hand a
 * Reader to read_free, which calls itself for each element and member and takes every value out of
 * one shared allowance. An object gathers its members in Members, which finds doubled keys, and
 * then becomes an Object without another search. Object keeps its members in a vector, so pointers
 * and references into it hold only until members are added or erased.
 */
#include "utils/json.h"

#include <algorithm>
#include <map>

namespace velith::json {

// Defined here since Value is still incomplete where Object is declared, and a vector of pairs
// with it can't be built or destroyed there.
Object::Object() = default;

Object::Object(std::initializer_list<Member> members) : members_(members) {}

Object Object::of_distinct(std::vector<Member> members) {
    Object object;
    object.members_ = std::move(members);
    return object;
}

Object::Object(const Object&) = default;
Object::Object(Object&&) noexcept = default;
Object& Object::operator=(const Object&) = default;
Object& Object::operator=(Object&&) noexcept = default;
Object::~Object() = default;

const Value* Object::find(std::string_view key) const {
    for (const auto& [name, value] : members_)
        if (name == key)
            return &value;
    return nullptr;
}

Value* Object::find(std::string_view key) {
    return const_cast<Value*>(std::as_const(*this).find(key));
}

// An unknown key is added at the end with a null value.
Value& Object::operator[](std::string_view key) {
    if (Value* found = find(key))
        return *found;
    return members_.emplace_back(std::string(key), Value()).second;
}

bool Object::erase(std::string_view key) {
    return std::erase_if(members_, [&](const Member& member) { return member.first == key; }) > 0;
}

std::size_t Object::size() const {
    return members_.size();
}

bool Object::empty() const {
    return members_.empty();
}

const Member* Object::begin() const {
    return members_.data();
}

const Member* Object::end() const {
    return members_.data() + members_.size();
}

Member* Object::begin() {
    return members_.data();
}

Member* Object::end() {
    return members_.data() + members_.size();
}

// Keys are compared as unsigned bytes, so "Z" comes before "a" and "é" after "z".
void Object::sort() {
    std::ranges::sort(members_, {}, &Member::first);
    for (auto& member : members_)
        member.second.sort();
}

// Order counts: {"a":1,"b":2} differs from {"b":2,"a":1} until both are sorted.
bool operator==(const Object& a, const Object& b) {
    return a.members_ == b.members_;
}

std::optional<bool> Value::boolean() const {
    if (auto* value = std::get_if<bool>(&data_))
        return *value;
    return std::nullopt;
}

std::optional<std::int64_t> Value::integer() const {
    if (auto* value = std::get_if<std::int64_t>(&data_))
        return *value;
    return std::nullopt;
}

// A signed 5 gives 5 and a signed -1 gives nothing; a double gives nothing even when it has no
// fraction.
std::optional<std::uint64_t> Value::whole() const {
    if (auto* value = std::get_if<std::uint64_t>(&data_))
        return *value;
    if (auto value = integer(); value && *value >= 0)
        return static_cast<std::uint64_t>(*value);
    return std::nullopt;
}

// Integers beyond 2^53 may be rounded.
std::optional<double> Value::number() const {
    if (auto* value = std::get_if<double>(&data_))
        return *value;
    if (auto value = integer())
        return static_cast<double>(*value);
    // Reached only by values above INT64_MAX, since integer() has answered for the other integers.
    if (auto value = whole())
        return static_cast<double>(*value);
    return std::nullopt;
}

void Value::sort() {
    if (auto* members = object())
        members->sort();
    if (auto* items = array())
        for (auto& item : *items)
            item.sort();
}

// The kind is compared first, so 1 and 1.0 differ. An unsigned 1 equals a signed 1, since the
// constructor stores both as signed.
bool operator==(const Value& a, const Value& b) {
    return a.data_ == b.data_;
}

namespace {

// The members of an object while it is read.
class Members {
  public:
    // The key's value, and whether the key is new.
    std::pair<Value&, bool> emplace(const std::string& key) {
        const auto place = place_of(key);
        const bool is_new = place == list_.size();
        if (is_new)
            list_.emplace_back(key, Value());
        // The reference holds until the next emplace, which may move the list.
        return {list_[place].second, is_new};
    }

    Object take() { return Object::of_distinct(std::move(list_)); }

  private:
    static constexpr std::size_t most_without_index = 16;

    std::size_t place_of(const std::string& key) {
        if (list_.size() <= most_without_index)
            return static_cast<std::size_t>(std::ranges::find(list_, key, &Member::first) - list_.begin());
        // The keys are distinct, so the index's size is the first place not yet in it. At 17
        // members the first search adds places 0 to 16, and later ones add just what has come
        // since.
        for (auto place = index_.size(); place < list_.size(); ++place)
            index_.emplace(list_[place].first, place);
        const auto found = index_.find(key);
        return found == index_.end() ? list_.size() : found->second;
    }

    std::vector<Member> list_;
    // A tree, since whoever writes the text could choose keys that collide in a hash table.
    std::map<std::string, std::size_t> index_;
};

// A server can write a value in two bytes, and here it takes forty.
constexpr std::size_t most_values = 5'000'000;

// `room` is how many more values the tree may have.
bool read_free(Reader& reader, Value& value, Doubled doubled, std::size_t& room) {
    // Containers count as well: [1,2] uses up three.
    if (room == 0)
        return reader.fail("too many values");
    --room;
    switch (reader.next()) {
    // Doesn't touch value, which has to be null already.
    case Reader::Kind::null: return reader.read_null();
    case Reader::Kind::boolean: {
        bool found = false;
        if (!reader.read_boolean(found))
            return false;
        value = found;
        return true;
    }
    case Reader::Kind::number: {
        Reader::Number number;
        if (!reader.read_number(number))
            return false;
        std::visit([&](auto found) { value = Value(found); }, number);
        return true;
    }
    case Reader::Kind::text: {
        WipedString text;
        if (!reader.read_text(text))
            return false;
        value = Value(std::move(text));
        return true;
    }
    case Reader::Kind::array: {
        Array items;
        if (!reader.begin_array())
            return false;
        while (reader.next_element())
            if (!read_free(reader, items.emplace_back(), doubled, room))
                return false;
        value = Value(std::move(items));
        // The loop also ends when the reader has failed, and that must not pass for the end of the
        // array.
        return !reader.failed();
    }
    default: {
        Members members;
        if (!reader.begin_object())
            return false;
        for (std::string key; reader.next_member(key);) {
            auto [member, is_new] = members.emplace(key);
            if (doubled == Doubled::refused && !is_new)
                return reader.fail("duplicate field `" + key + "`");
            // Clears what an earlier member with this key has left; otherwise {"a":1,"a":null}
            // would keep the 1.
            if (!read_free(reader, member = Value(), doubled, room))
                return false;
        }
        value = Value(members.take());
        return !reader.failed();
    }
    }
}

} // namespace

bool ReadAs<Value>::read(Reader& reader, Value& value) {
    std::size_t room = most_values;
    return read_free(reader, value, Doubled::last_wins, room);
}

Result<Value, std::string> parse(std::string_view text, Doubled doubled) {
    Reader reader(text);
    Value value;
    std::size_t room = most_values;
    if (!read_free(reader, value, doubled, room) || !reader.finish())
        return Fail(reader.take_error());
    return value;
}

std::string write(const Value& value) {
    return to_text(value);
}

WipedString write_secret(const Value& value) {
    return to_secret_text(value);
}

} // namespace velith::json
