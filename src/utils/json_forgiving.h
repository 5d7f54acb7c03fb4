#pragma once

#include "utils/json.h"

// For records that other versions of the program write too.
namespace velith::json {

// Reads a record. A value that can't be read counts as missing, where the member may be missing.
template <Described T>
Result<T, std::string> read_forgiving(std::string_view text) {
    auto record = read<T>(text);
    auto members = record ? Value() : parse(text, Doubled::refused).value_or(Value());
    if (!members.object())
        return record;
    boost::mp11::mp_for_each<MembersOf<T>>([&](auto member) {
        using Type = std::remove_cvref_t<decltype(T{}.*member.pointer)>;
        const auto* value = members.find(key_of(member.name));
        if (may_be_missing<Type> && value && !read<Type>(*value))
            members.object()->erase(key_of(member.name));
    });
    return read<T>(members);
}

} // namespace velith::json
