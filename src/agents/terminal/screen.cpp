#include "agents/terminal/screen.h"

#include "utils/text.h"

#include <libtsm.h>

namespace velith::agents {

namespace {

constexpr std::uint32_t longest_side = 65'535;
// Far more than any display shows. Each cell takes some 50 bytes, whether it is used or not.
constexpr std::uint32_t most_cells = 1'000'000;

tsm_screen* new_screen() {
    tsm_screen* screen = nullptr;
    if (tsm_screen_new(&screen, nullptr, nullptr) != 0)
        throw std::bad_alloc();
    tsm_screen_set_max_sb(screen, 1000);
    return screen;
}

// The library doesn't free the scrollback with the screen.
void delete_screen(tsm_screen* screen) {
    tsm_screen_clear_sb(screen);
    tsm_screen_unref(screen);
}

tsm_vte* new_parser(tsm_screen* screen) {
    tsm_vte* parser = nullptr;
    const auto drop_answer = [](tsm_vte*, const char*, std::size_t, void*) {};
    if (tsm_vte_new(&parser, screen, drop_answer, nullptr, nullptr, nullptr) != 0)
        throw std::bad_alloc();
    return parser;
}

int add_cell(tsm_screen*, std::uint64_t, const std::uint32_t* characters, std::size_t count, unsigned width,
             unsigned, unsigned row, const tsm_screen_attr*, tsm_age_t, void* rows) {
    if (width == 0) // the second half of a wide character
        return 0;
    auto& line = static_cast<std::string*>(rows)[row];
    if (count == 0)
        line += ' ';
    for (const auto character : std::span(characters, count)) {
        const bool is_scalar = character <= 0x10FFFF && (character < 0xD800 || character > 0xDFFF);
        text::append(line, is_scalar ? character : 0xFFFD);
    }
    return 0;
}

} // namespace

Screen::Screen() : screen_(new_screen(), delete_screen), parser_(new_parser(screen_.get()), tsm_vte_unref) {}

void Screen::feed(ByteView output) {
    tsm_vte_input(parser_.get(), as_text(output).data(), output.size());
}

void Screen::resize(std::uint32_t columns, std::uint32_t rows) {
    // With one column the library writes beyond a row when a wide character is inserted.
    columns = std::clamp(columns ? columns : 80, 2u, longest_side);
    rows = std::min({rows ? rows : 24, longest_side, most_cells / columns});
    tsm_screen_resize(screen_.get(), columns, rows);
}

std::string Screen::text() const {
    std::vector<std::string> rows(tsm_screen_get_height(screen_.get()));
    tsm_screen_draw(screen_.get(), add_cell, rows.data());
    std::string text;
    for (const auto& row : rows)
        text.append(row, 0, row.find_last_not_of(' ') + 1) += '\n';
    text.erase(text.find_last_not_of('\n') + 1);
    return text;
}

Screen::Cursor Screen::cursor() const {
    // Behind the last character of a full row the cursor stands outside the screen.
    auto* screen = screen_.get();
    return {static_cast<std::uint16_t>(
                std::min(tsm_screen_get_cursor_y(screen), tsm_screen_get_height(screen) - 1)),
            static_cast<std::uint16_t>(
                std::min(tsm_screen_get_cursor_x(screen), tsm_screen_get_width(screen) - 1))};
}

bool Screen::is_alternate() const {
    return tsm_screen_get_flags(screen_.get()) & TSM_SCREEN_ALTERNATE;
}

} // namespace velith::agents
