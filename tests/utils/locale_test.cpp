/*
 * Checks that utf8_locale() takes the first non-empty one of LC_ALL, LC_CTYPE and LANG, and
 * returns it only if it names UTF-8, otherwise an empty string.
 */
#include "utils/locale.h"

#include <cstdlib>
#include <gtest/gtest.h>

using namespace velith;

TEST(Locale, CountsOnlyWithLettersInUtf8) {
    const struct {
        const char *all, *letters, *language, *locale;
    } rows[] = {{"", "", "sv_SE.UTF-8", "sv_SE.UTF-8"},
                {"", "de_DE.utf8@euro", "C", "de_DE.utf8@euro"},
                {"C", "", "sv_SE.UTF-8", ""},
                {"", "", "sv_SE.ISO-8859-1", ""},
                {"", "", "", ""}};

    for (const auto& [all, letters, language, locale] : rows) {
        // The 1 replaces what the previous row has set.
        setenv("LC_ALL", all, 1);
        setenv("LC_CTYPE", letters, 1);
        setenv("LANG", language, 1);
        EXPECT_EQ(utf8_locale(), locale);
    }
}
