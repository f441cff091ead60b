#include "widgets/demo/WidgetsDemo.h"

DemoPages makeSimplePages() { return {}; }
