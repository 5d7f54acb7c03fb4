#pragma once

#include "shell/file_drops.h"
#include "shell/glib.h"
#include "shell/input_order.h"
#include "shell/logout_inhibitor.h"
#include "shell/saved_windows.h"
#include "shell/window_frame.h"
#include "shell/window_link.h"

#include <chrono>
#include <string_view>
#include <vector>
#include <webkit2/webkit2.h>

namespace velith::shell {

struct Program;

// A window with its page: the GTK side, for the main thread only.
class PageWindow {
  public:
    PageWindow(Program& program, const WindowDefinition& definition, std::shared_ptr<WindowLink> link);
    PageWindow(const PageWindow&) = delete;
    ~PageWindow();

    void show();
    void show_at(Point position);
    void hide();
    void prepare();
    void minimise();
    void unminimise();
    void toggle_maximise();
    void focus();
    void move(Point position);
    void resize(double width, double height);
    void keep_above(bool on);
    void list_in_taskbar(bool on);
    void set_background(Colour colour);
    void set_restart_url(std::string_view url);
    void request_attention();
    void start_dragging();
    void hold_keys();
    void take_keys();
    // What the page would lose if the program ended now, in a sentence for the person. A save delays the end,
    // other work only a restart for an update.
    void note_unsaved(std::optional<std::string> losses, bool is_saving, bool is_working);

    const std::optional<std::string>& losses() const { return unsaved_.losses; }

    bool is_saving() const { return unsaved_.is_saving; }

    bool is_working() const { return unsaved_.is_working; }

    void close();
    void destroy(); // this object is gone afterwards

    // Only the windows that open at every start keep their place from run to run.
    void save_place();
    void restore_place();

    void report(); // tells other threads the window's place and state

    void run_script(); // sends the page what waits in its outbox

    GtkWindow* native() const { return window_; }

    WebKitWebView* view() const { return view_; }

    const std::shared_ptr<WindowLink>& link() const { return link_; }

  private:
    void make_window(const WindowDefinition& definition);
    void place(const WindowDefinition& definition);
    WebKitUserContentManager* make_content();
    void make_view();
    bool is_at_own_address() const;
    void take_message(std::string_view message);
    void begin_load(LoadId load); // drops the answers and subscriptions of the page before
    void take_call(LoadId load, std::uint64_t call, std::string_view command, std::string_view arguments);
    void decide_navigation(WebKitPolicyDecision* decision);
    void note_place();
    void reload_after_crash();
    bool asks_before_it_closes() const;
    void offer_to_load_again();
    void lay_out_hidden(int width, int height);
    void end_preparation();
    void take_title();

    Program& program_;
    std::shared_ptr<WindowLink> link_;
    std::string key_;
    std::string url_;
    GtkWindow* window_ = nullptr;
    WebKitWebView* view_ = nullptr;
    std::optional<WindowFrame> frame_;
    std::optional<FileDrops> drops_;
    std::optional<InputOrder> input_order_;
    std::optional<WindowPlace> place_; // to return to at the next start; nothing if the window doesn't
    std::vector<std::chrono::steady_clock::time_point> crashes_;
    ObjectOwned<GtkCssProvider> background_;

    struct Unsaved {
        std::optional<std::string> losses;
        std::unique_ptr<LogoutInhibitor> inhibitor; // while there are any
        bool is_saving = false;
        bool is_working = false;
    };

    Unsaved unsaved_;
    bool is_kept_above_ = false;
    bool shows_own_page_ = false;

    struct Preparation {
        guint timer;
        Point position; // the window's real place, while it is drawn out of sight
        std::string title;
    };

    std::optional<Preparation> preparation_;
};

} // namespace velith::shell
