// The toolkit's own words, in menus of text fields, file windows and questions, in Chinese.
#pragma once

#include <juce_core/juce_core.h>

void translateToolkit();
