// Pictures that lie on a server, advertisements and covers, kept in a folder of the user: what he has seen once shows at once.
#pragma once

#include <functional>

#include <juce_gui_basics/juce_gui_basics.h>

// For every PNG, JPEG or GIF that isn't compiled in. Null: it is none, it is damaged, or reading it would take too much room or time.
juce::Image readWebImage (const void* data, size_t size);
juce::Image readWebImage (const juce::File& file);

class WebImageCache
{
public:
    explicit WebImageCache (const juce::File& folderToKeepThemIn) : folder (folderToKeepThemIn) {}

    // The whole address decides which picture it is. Null: it isn't kept, or its file can't be read and has been dropped.
    juce::Image find (const juce::String& address) const;
    juce::Image findLatest() const;                      // the picture that was kept last, to show until the right one is here

    // Brings it from the server and keeps it. Answers once, later, on the message thread, perhaps after this object has gone;
    // without a picture when there is none to be had.
    void fetch (const juce::String& address, std::function<void (const juce::Image&)> onFetched) const;

    void deleteAllExcept (const juce::StringArray& addresses) const;

private:
    juce::File getFile (const juce::String& address) const;

    juce::File folder;
};
