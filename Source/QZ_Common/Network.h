// The connection to the market data.
#pragma once

#include <functional>

#include <juce_core/juce_core.h>

// Connects for the current user, on the network he chose. Answers once, on the message thread.
void waitForMarketConnection (std::function<void (bool connected)> onAnswer);

void changeNetwork();                                    // between default and backup network; stored
