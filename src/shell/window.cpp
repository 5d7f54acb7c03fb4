/*
 * Turns calls on a window handle into work for the main thread. A request fails at once if the
 * window's report is gone; otherwise it is posted with the shared link, and the window itself is
 * looked up only when the work runs. Success therefore means that the work was posted, not that it
 * was done. Positions travel through the link instead of the posted work, so the main thread uses
 * the newest one.
 */
#include "shell/window.h"

#include "shell/channel.h"
#include "shell/main_loop.h"
#include "shell/page_window.h"
#include "shell/window_link.h"

namespace velith::shell {

Window::Window(std::shared_ptr<WindowLink> link, std::uint64_t load) : link_(std::move(link)), load_(load) {}

const std::string& Window::label() const {
    return link_->label;
}

std::stop_token Window::page_end() const {
    // A default token has no source and so is never asked to stop.
    return load_ == 0 ? std::stop_token() : link_->outbox->page_end(load_);
}

Result<WindowReport, std::string> Window::report() const {
    auto report = *link_->report.lock();
    if (!report)
        return Fail("the window " + label() + " is gone");
    return *report;
}

Result<void, std::string> Window::request(std::function<void(PageWindow&)> work) const {
    // This check gives the caller an error, but the window can still go before the work runs,
    // hence the second check inside.
    TRY(report());
    // The work holds the link and not this handle, which may be destroyed before the main thread
    // gets to it.
    post_to_main([link = link_, work = std::move(work)] {
        if (link->window)
            work(*link->window);
    });
    return {};
}

Result<void, std::string> Window::show() {
    return request(&PageWindow::show);
}

Result<void, std::string> Window::show_at(Point position) {
    // Only the position is set, so a move that still waits keeps its flag and will use this
    // position too.
    link_->move.lock()->position = position;
    return request([](PageWindow& window) {
        const Point newest = window.link()->move.lock()->position;
        window.show_at(newest);
    });
}

Result<void, std::string> Window::prepare() {
    return request(&PageWindow::prepare);
}

Result<void, std::string> Window::hide() {
    return request(&PageWindow::hide);
}

Result<void, std::string> Window::minimise() {
    return request(&PageWindow::minimise);
}

Result<void, std::string> Window::unminimise() {
    return request(&PageWindow::unminimise);
}

Result<void, std::string> Window::toggle_maximise() {
    return request(&PageWindow::toggle_maximise);
}

Result<void, std::string> Window::focus() {
    return request(&PageWindow::focus);
}

Result<void, std::string> Window::move(Point position) {
    // Checked before the flag is set, because a failure posts no work that would clear it.
    TRY(report());
    // Only the call that finds no waiting move posts work. Moves to 10, 20 and 30 before the main
    // thread runs post one piece of work, which goes to 30.
    const auto before = std::exchange(*link_->move.lock(), {position, true});
    if (before.is_waiting)
        return {};
    return request([](PageWindow& window) {
        const Point newest = [&] {
            auto move = window.link()->move.lock();
            // Cleared under the same lock that reads the position: a move before this is covered
            // by the position read, and a later one posts its own work.
            move->is_waiting = false;
            return move->position;
        }();
        window.move(newest);
    });
}

Result<void, std::string> Window::resize(double width, double height) {
    return request([=](PageWindow& window) { window.resize(width, height); });
}

Result<void, std::string> Window::keep_above(bool on) {
    return request([=](PageWindow& window) { window.keep_above(on); });
}

Result<void, std::string> Window::list_in_taskbar(bool on) {
    return request([=](PageWindow& window) { window.list_in_taskbar(on); });
}

Result<void, std::string> Window::set_background(Colour colour) {
    return request([=](PageWindow& window) { window.set_background(colour); });
}

Result<void, std::string> Window::set_restart_url(std::string url) {
    return request([url = std::move(url)](PageWindow& window) { window.set_restart_url(url); });
}

Result<void, std::string> Window::request_attention() {
    return request(&PageWindow::request_attention);
}

Result<void, std::string> Window::start_dragging() {
    return request(&PageWindow::start_dragging);
}

Result<void, std::string> Window::hold_keys() {
    return request(&PageWindow::hold_keys);
}

Result<void, std::string> Window::take_keys() {
    return request(&PageWindow::take_keys);
}

Result<void, std::string> Window::close() {
    return request(&PageWindow::close);
}

Result<void, std::string> Window::destroy() {
    return request(&PageWindow::destroy);
}

// Hands the message straight to the outbox from the calling thread, without a post to the main
// thread.
Result<void, std::string> post_to_handler(const ChannelReference& channel, std::string message) {
    TRY(channel.window.report());
    channel.window.link()->outbox->post_message(channel.window.load(), channel.handler, message);
    return {};
}

} // namespace velith::shell
