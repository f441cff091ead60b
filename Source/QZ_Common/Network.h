// The connection to the market data.
#pragma once

#include <functional>

#include <juce_core/juce_core.h>

// Connects for the current user, on the network he chose. Answers once, on the message thread.
void waitForMarketConnection (std::function<void (bool connected)> onAnswer);

// For somebody who is signing in. When he doesn't get in, the connection goes back to the current user.
void connectMarket (const juce::String& userId, std::function<void (bool connected)> onAnswer);
void connectMarketAgain();
bool isMarketToldOf (const juce::String& userId);        // he is the latest for whom it was to connect

void changeNetwork();                                    // between default and backup network; stored
