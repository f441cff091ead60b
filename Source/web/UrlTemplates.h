// Addresses of web pages with placeholders: #addr#, #stock#, #token#, #style# and others.
// Three of them aren't sent, but tell the panel about the page:
// #newEachDay#     has figures of the day, and loads again when a new day begins. Others stay: the user may be filling in a form or listening
// #takesReturn#    always has something marked that Return opens, also where the page is not the main panel
// #staysAtSignIn#  is news: an article may be open, and stays when another user signs in. Only another watch list (#mystocks#) loads the page again
#pragma once

#include <juce_core/juce_core.h>

// Empty: the page wants a token and nobody is signed in.
juce::String expandUrl (const juce::String& address, const juce::String& code = {});

bool isOwnServer (const juce::String& address);          // http or https on a configured host
