#pragma once

#include "utils/bytes.h"

#include <memory>

struct tsm_screen;
struct tsm_vte;

namespace velith::agents {

// What a terminal shows, followed from its output. It never answers the server's queries: the terminal in the
// user's tab does that.
class Screen {
  public:
    struct Cursor {
        std::uint16_t row = 0; // both from 0
        std::uint16_t column = 0;
    };

    Screen();

    void feed(ByteView output);
    // 0 stands for 80 columns or 24 rows.
    void resize(std::uint32_t columns, std::uint32_t rows);

    // The visible rows, without blanks at their ends and without empty ones at the bottom.
    std::string text() const;
    Cursor cursor() const;
    bool is_alternate() const;

  private:
    std::unique_ptr<tsm_screen, void (*)(tsm_screen*)> screen_;
    std::unique_ptr<tsm_vte, void (*)(tsm_vte*)> parser_;
};

} // namespace velith::agents
