#pragma once

#include "utils/json.h"
#include "utils/json_type.h"

#include <set>

// A set is an array in ascending order. Reading takes any order, and doubled elements count once.
namespace velith::json {

template <class T>
struct ReadAs<std::set<T>> {
    static bool read(Reader& reader, std::set<T>& values) {
        std::vector<T> all;
        if (!read_value(reader, all))
            return false;
        values = {std::move_iterator(all.begin()), std::move_iterator(all.end())};
        return true;
    }
};

template <class T>
struct WriteAs<std::set<T>> {
    template <class Out>
    static void write(Out& out, const std::set<T>& values) {
        write_array(out, values);
    }
};

template <class T>
struct detail::TypeOf<std::set<T>> : TypeWithPart<Type::Kind::list, T> {};

} // namespace velith::json
