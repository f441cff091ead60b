// A run folder with the browser host in it, and the data library, whose web servers have the pages that a test writes.
#pragma once

#include <gtest/gtest.h>

#include "platform/paths/Paths.h"
#include "tests/shell/framework/Probe.h"
#include "web/Browser.h"

using platform::fileInRunFolder;
void writeWebPage (const juce::String& path, const juce::String& script);        // "web.tarnwick.test/a.html"
void signInUser();                                       // "demo", level 16, token "secret-token"

// A browser in a window, and what its page has said.
class ShownBrowser final : private BrowserListener
{
public:
    ShownBrowser();
    ~ShownBrowser() override;

    bool hasSaid (const juce::String& text) const { return texts.contains (text); }
    bool hasTitle (const juce::String& title) const { return hasSaid ("messageId=setBrowserTitle@;" + title + ";"); }
    // A busy machine takes half a minute to start a host
    bool waitForTitle (const juce::String& title) { return waitUntil ([&] { return hasTitle (title); }, 90'000); }

    std::unique_ptr<CCefBrowser> browser;
    juce::StringArray texts;

private:
    void hostMessageArrived (const HostMessage& message) override { texts.add (message.text); }

    juce::Component window;
};
