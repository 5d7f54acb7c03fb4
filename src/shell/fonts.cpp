#include "shell/fonts.h"

#include <fontconfig/fontconfig.h>
#include <memory>
#include <set>

namespace velith::shell {

std::vector<std::string> monospaced_fonts() {
    // Fonts of symbols alone, such as emoji, have cells of even width too. No terminal can be written in
    // them.
    const std::unique_ptr<FcPattern, decltype(&FcPatternDestroy)> with_letters(
        FcNameParse(reinterpret_cast<const FcChar8*>(":lang=en:scalable=true")), FcPatternDestroy);
    const std::unique_ptr<FcObjectSet, decltype(&FcObjectSetDestroy)> members(
        FcObjectSetBuild(FC_FAMILY, FC_SPACING, nullptr), FcObjectSetDestroy);
    const std::unique_ptr<FcFontSet, decltype(&FcFontSetDestroy)> fonts(
        FcFontList(nullptr, with_letters.get(), members.get()), FcFontSetDestroy);
    std::set<std::string> names;
    for (int i = 0; fonts && i < fonts->nfont; ++i) {
        FcChar8* name = nullptr;
        int spacing = FC_PROPORTIONAL;
        FcPatternGetInteger(fonts->fonts[i], FC_SPACING, 0, &spacing);
        // Chinese and Japanese letters are two cells wide, which makes the spacing of their fonts "dual".
        if (spacing >= FC_DUAL && FcPatternGetString(fonts->fonts[i], FC_FAMILY, 0, &name) == FcResultMatch)
            names.emplace(reinterpret_cast<const char*>(name));
    }
    return {names.begin(), names.end()};
}

} // namespace velith::shell
