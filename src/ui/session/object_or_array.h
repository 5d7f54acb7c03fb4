/*
 * Reads a described struct from either form of JSON: an object goes to read_members, and an array
 * is walked member by member and must have exactly as many elements as the struct has members.
 */
#pragma once

#include "utils/json_reader.h"

#include <cstddef>
#include <string>

namespace velith::ui::session {

// Reads a record that may also come as an array of all its values, in their declared order.
template <class Record>
struct ReadObjectOrArray {
    static bool read(json::Reader& reader, Record& record) {
        if (reader.next() == json::Reader::Kind::object)
            return json::read_members(reader, record);
        const auto wanted = "struct " + std::string(json::type_name<Record>());
        if (reader.next() != json::Reader::Kind::array)
            return reader.wrong_type(wanted);

        using Members = json::MembersOf<Record>;
        constexpr std::size_t size = boost::mp11::mp_size<Members>::value;
        std::size_t count = 0;
        bool goes_on = reader.begin_array() && reader.next_element();
        boost::mp11::mp_for_each<Members>([&](auto member) {
            if (!goes_on)
                return;
            ++count;
            goes_on = json::read_value(reader, record.*member.pointer) && reader.next_element();
        });
        // Surplus elements are skipped but counted, so that the message gives the true length:
        // three values for two members say "invalid length 3".
        for (; goes_on; ++count)
            goes_on = reader.skip() && reader.next_element();
        // Comes before the length check, so that the first error is the one reported.
        if (reader.failed())
            return false;
        return count == size || reader.fail("invalid length " + std::to_string(count) + ", expected " +
                                            wanted + " with " + std::to_string(size) + " elements");
    }
};

} // namespace velith::ui::session
