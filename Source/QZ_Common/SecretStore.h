// What keeps a user signed in, in the desktop's secret store. Without such a store nothing is kept.
#pragma once

#include <functional>

#include <juce_core/juce_core.h>

// These return at once and happen in their order. Answers come on the message thread; a secret is empty when there is none.
void storeSecret (const juce::String& name, const juce::String& secret);
void removeSecret (const juce::String& name);
void findSecretStore (std::function<void (bool found)> onAnswer);                // asks the user nothing
void readSecret (const juce::String& name, std::function<void (const juce::String& secret)> onRead);

void finishSecrets();                                    // at program end: waits a second at most for what was asked
