// The connection to the market data.
#pragma once

#include <functional>

#include <juce_core/juce_core.h>

// Connects for the current user, on the network he chose. Answers once, on the message thread.
void connectMarketForCurrentUser (std::function<void (bool connected)> onAnswer = {});

// The same for somebody who is signing in. If he doesn't get in, connectMarketForCurrentUser goes back to the current user.
void connectMarket (const juce::String& userId, std::function<void (bool connected)> onAnswer);
bool isMarketUser (const juce::String& userId);          // the latest connection was asked for in his name

void changeNetwork();                                    // between default and backup network; stored
