#include "widgets/demo/WidgetsDemo.h"

DemoPages makeTablePages() { return {}; }
