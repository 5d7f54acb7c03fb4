/*
 * Answers questions about code points from ICU's character data.
 */
#include "utils/character_kinds.h"

#include <unicode/uchar.h>

namespace velith::text {

bool is_combining_mark(char32_t code_point) {
    // The first mask has one bit set, for the character's category; the second covers all three
    // Mark categories.
    return (U_GET_GC_MASK(static_cast<UChar32>(code_point)) & U_GC_M_MASK) != 0;
}

bool is_assigned(char32_t code_point) {
    return u_isdefined(static_cast<UChar32>(code_point)) != 0;
}

} // namespace velith::text
