#include "shell/colour.h"

#include <charconv>
#include <string>

namespace velith {

bool json::ReadAs<shell::Colour>::read(Reader& reader, shell::Colour& colour) {
    std::string text;
    if (!read_value(reader, text))
        return false;
    std::uint8_t parts[3] = {};
    bool valid = text.size() == 7 && text[0] == '#';
    for (int i = 0; valid && i < 3; ++i) {
        const char* digits = text.data() + 1 + 2 * i;
        auto [end, error] = std::from_chars(digits, digits + 2, parts[i], 16);
        valid = error == std::errc() && end == digits + 2;
    }
    if (!valid)
        return reader.fail("invalid value: string \"" + text + "\", expected a colour as #rrggbb");
    colour = {parts[0], parts[1], parts[2]};
    return true;
}

} // namespace velith
