/*
 * Holds the failures of tabs, windows and sessions, each with a log text and a user text and made
 * from one detail.
 */
#pragma once

#include "error/described.h"

namespace velith {

// InvalidTabState and InvalidWindowState show their detail to the user, as their user text is
// empty. The creation and session failures keep it for the display text.
#define VELITH_UI_ERRORS(TEXT, BARE, OWN)                                                                    \
    TEXT(TabNotFound, "Tab not found: {}", "Tab '{}' not found.")                                            \
    TEXT(WindowNotFound, "Window not found: {}", "Window '{}' not found.")                                   \
    TEXT(InvalidTabState, "Invalid tab state: {}", "")                                                       \
    TEXT(InvalidWindowState, "Invalid window state: {}", "")                                                 \
    TEXT(TabCreationFailed, "Tab creation failed: {}", "Failed to create tab.")                              \
    TEXT(WindowCreationFailed, "Window creation failed: {}", "Failed to create window.")                     \
    TEXT(SessionError, "Session error: {}", "Session operation failed.")

class UiError : public error::Described {
  public:
    VELITH_ERROR_VARIANTS(UiError, VELITH_UI_ERRORS)
};

} // namespace velith
