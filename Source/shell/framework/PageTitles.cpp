#include "shell/framework/PageTitles.h"

#include "constants/Pages.h"

juce::String pageTitleOf (const juce::String& page)
{
    const auto file = page.contains (".json") ? page : page + ".json";
    for (const auto& entry : PageFileTitles)
        if (entry.page == file)
            return entry.title;
    return {};
}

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
