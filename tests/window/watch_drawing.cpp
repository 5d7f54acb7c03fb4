// watch_drawing WINDOW: prints width and height of each area of the window that is drawn anew. The first one
// is empty, and tells that it watches.
#include <X11/Xlib.h>
#include <X11/extensions/Xdamage.h>
#include <cstdio>
#include <cstdlib>

int main(int, char** arguments) {
    Display* display = XOpenDisplay(nullptr);
    int first_event = 0;
    int first_error = 0;
    XDamageQueryExtension(display, &first_event, &first_error);
    XDamageCreate(display, std::strtoul(arguments[1], nullptr, 0), XDamageReportRawRectangles);
    XSync(display, False);
    std::puts("0 0");
    std::fflush(stdout);
    for (XEvent event;;) {
        XNextEvent(display, &event);
        if (event.type != first_event + XDamageNotify)
            continue;
        const auto& area = reinterpret_cast<XDamageNotifyEvent&>(event).area;
        std::printf("%d %d\n", area.width, area.height);
        std::fflush(stdout);
    }
}
