#pragma once

#include "shell/app.h"
#include "utils/json_text.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace velith::ui {

struct DeferredWindowParams;

// What drags and the spare window ask of the shell, by the labels of the windows. Tests put a class in its
// place that records the requests. A request to a window that is gone does nothing.
class Desktop {
  public:
    using Label = const std::string&;

    explicit Desktop(shell::App app) : app_(std::move(app)) {}

    virtual ~Desktop() = default;

    // These two wait for the main thread.
    virtual Result<void, std::string> open(const shell::WindowDefinition& definition);
    virtual Result<void, std::string> show_main_window();

    virtual std::vector<std::string> labels() const;
    virtual std::optional<shell::WindowReport> report(Label label) const;

    virtual void move(Label label, shell::Point corner);
    // Without a corner the window appears where it was.
    virtual void show(Label label, std::optional<shell::Point> corner);
    virtual void hide(Label label);
    virtual Result<void, std::string> focus(Label label);
    virtual void maximise(Label label);
    // The window manager moves it with the pointer.
    virtual void start_dragging(Label label);
    // Shows the window in the taskbar, and no longer keeps it above the others.
    virtual void make_ordinary(Label label);
    virtual void prepare(Label label);
    // Gives a window that was built ahead of need the size, the colour and the address of the plan.
    virtual void adopt(const DeferredWindowParams& plan);
    virtual void destroy(Label label);

    // Without a label the event goes to all windows.
    virtual void send(const std::optional<std::string>& label, std::string_view event, JsonText payload);

    template <class Event>
    void emit(const std::optional<std::string>& label, const Event& event) {
        send(label, Event::name, {WipedString(json::to_text(event))});
    }

  private:
    shell::App app_;
};

} // namespace velith::ui
