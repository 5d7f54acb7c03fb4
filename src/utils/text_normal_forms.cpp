#include "utils/text.h"

#include <new>
#include <unicode/unorm2.h>
#include <unicode/ustring.h>

namespace velith::text {

namespace {

// Asks for the length first, so that the result stands in secret memory only.
template <class Array, class Convert>
Array sized(Convert convert) {
    UErrorCode status = U_ZERO_ERROR;
    Array result(convert(nullptr, 0, &status));
    status = U_ZERO_ERROR;
    convert(result.data(), result.size(), &status);
    if (U_FAILURE(status))
        throw std::bad_alloc(); // nothing else can fail here
    return result;
}

SecureString normalize(std::string_view text, const UNormalizer2* (*form)(UErrorCode*)) {
    constexpr UChar32 replacement = 0xfffd;
    UErrorCode status = U_ZERO_ERROR;
    const UNormalizer2* normalizer = form(&status);
    const auto wide = sized<SecretArray<UChar>>([&](UChar* out, int32_t capacity, UErrorCode* status) {
        int32_t length = 0;
        u_strFromUTF8WithSub(out, capacity, &length, text.data(), text.size(), replacement, nullptr, status);
        return length;
    });
    const auto normal = sized<SecretArray<UChar>>([&](UChar* out, int32_t capacity, UErrorCode* status) {
        return unorm2_normalize(normalizer, wide.data(), wide.size(), out, capacity, status);
    });
    const auto narrow = sized<SecretArray<char>>([&](char* out, int32_t capacity, UErrorCode* status) {
        int32_t length = 0;
        u_strToUTF8(out, capacity, &length, normal.data(), normal.size(), status);
        return length;
    });
    return SecureString({narrow.data(), narrow.size()});
}

} // namespace

SecureString decompose(std::string_view text) {
    return normalize(text, unorm2_getNFKDInstance);
}

std::string compose(std::string_view text) {
    return normalize(text, unorm2_getNFKCInstance).reveal();
}

} // namespace velith::text
