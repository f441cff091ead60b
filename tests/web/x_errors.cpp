// A window that vanishes with its host is an error to the display. The program passes over those, as its toolkit does.
#include <X11/Xlib.h>

[[maybe_unused]] static const auto formerHandler = XSetErrorHandler ([] (Display*, XErrorEvent*) { return 0; });
