#pragma once

#include <X11/Xlib.h>
#include <X11/Xutil.h>

// What the X server shows at that place, as 0xRRGGBB.
inline unsigned long screen_colour(Display* display, int x, int y) {
    XImage* image = XGetImage(display, DefaultRootWindow(display), x, y, 1, 1, AllPlanes, ZPixmap);
    const auto colour = XGetPixel(image, 0, 0) & 0xffffff;
    XDestroyImage(image);
    return colour;
}
