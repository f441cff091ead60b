// Newer versions of the program and of its data files.
#pragma once

#include <juce_events/juce_events.h>

#include "QZ_Common/DataFeed.h"

class CUpgrade : private juce::Timer
{
public:
    CUpgrade() = default;
    ~CUpgrade() override;

    void checkForUpdate (bool hasUserAsked = false);     // by the menu: then he always hears the result

    JUCE_DECLARE_SINGLETON (CUpgrade, true)

private:
    void tryOnceMoreLater();
    void timerCallback() override;

    bool hasTriedOnceMore = false;

    JUCE_DECLARE_WEAK_REFERENCEABLE (CUpgrade)
    JUCE_DECLARE_NON_COPYABLE (CUpgrade)
};

// Follows the state of the data files while it lives. Newer ones are only logged: nothing is fetched without a signature.
class CCheckDownload
{
public:
    CCheckDownload();

private:
    JsonFeed feed;

    JUCE_DECLARE_WEAK_REFERENCEABLE (CCheckDownload)
    JUCE_DECLARE_NON_COPYABLE (CCheckDownload)
};
