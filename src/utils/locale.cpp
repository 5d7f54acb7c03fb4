#include "utils/locale.h"

#include <cstdlib>
#include <cstring>

namespace velith {

std::string utf8_locale() {
    // The first of these that is set decides the character encoding.
    for (const char* name : {"LC_ALL", "LC_CTYPE", "LANG"})
        if (const char* locale = std::getenv(name); locale && *locale)
            return strcasestr(locale, ".UTF-8") || strcasestr(locale, ".utf8") ? locale : "";
    return "";
}

} // namespace velith
