#include "shell/framework/PageTitles.h"

#include "constants/Pages.h"

juce::String pageTitleOf (const juce::String& page)
{
    const auto* entry = findRow (PageFileTitles, &stPageFileTitle::page, page.contains (".json") ? page : page + ".json");
    return entry != nullptr ? juce::String (entry->title) : juce::String();
}

// Page files with the same title share one page tab.
juce::StringArray filesWithSameTitle (const juce::String& file)
{
    const auto title = pageTitleOf (file);
    if (title.isEmpty())
        return { file };

    juce::StringArray files;
    for (const auto& entry : PageFileTitles)
        if (entry.title == title)
            files.add (entry.page);
    return files;
}
