#pragma once

#include "utils/json_type.h"
#include "utils/json_writer.h"

namespace velith::json {

// One of several records that no tag tells apart: a value is the first of them that it reads as.
//   struct Shape : json::Untagged<Circle, Square> { using Untagged::Untagged; };
template <class... Records>
struct Untagged : std::variant<Records...> {
    using Alternatives = std::variant<Records...>;
    using Alternatives::Alternatives;
};

template <class T>
concept IsUntagged = requires { typename T::Alternatives; };

template <IsUntagged T>
struct ReadAs<T> {
    static bool read(Reader& reader, T& value) {
        bool found = false;
        boost::mp11::mp_for_each<typename T::Alternatives>([&](auto record) {
            Reader attempt = reader;
            if (found || !read_value(attempt, record))
                return;
            found = true;
            reader = std::move(attempt);
            value = std::move(record);
        });
        return found ||
               reader.fail("data did not match any variant of untagged enum " + std::string(type_name<T>()));
    }
};

template <IsUntagged T>
struct WriteAs<T> {
    template <class Out>
    static void write(Out& out, const typename T::Alternatives& value) {
        std::visit([&](const auto& record) { write_value(out, record); }, value);
    }
};

// json::Type has no kind for it: it is described as a tagged choice without a key and without words.
template <IsUntagged T>
struct detail::TypeOf<T> {
    static Type make() {
        Type type{Type::Kind::tagged};
        boost::mp11::mp_for_each<typename T::Alternatives>(
            [&]<class Record>(const Record&) { type.parts.push_back(&type_of<Record>); });
        return type;
    }
};

} // namespace velith::json
