// Where this installation came from.
#pragma once

#include <juce_core/juce_core.h>

struct Channel { int id = 497; juce::String name {}; };

Channel readChannel();                                   // channel.ini, read once
