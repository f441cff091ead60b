#include "platform/workbook/Workbook.h"

#include <poll.h>

#include "platform/helper_process/HelperChannel.h"
#include "platform/paths/Paths.h"

namespace platform
{
// Reads the text of all cells of a workbook. This happens in a helper process, because the library for workbooks may crash when a file is damaged.
WorkbookResult readWorkbook (const juce::File& file, juce::String& text)
{
    text = {};
    if (! file.hasReadAccess())
        return WorkbookResult::cannotOpenFile;
    const auto program = fileInRunFolder ("read_workbook").getFullPathName().toStdString();
    const auto helper = HelperProcess::start (program, { file.getFullPathName().toStdString() });
    if (helper == nullptr)
        return WorkbookResult::unreadable;

    // The helper sends the whole text in one message.
    std::vector<ChannelMessage> messages;
    bool isHelperWorking = true;
    while (isHelperWorking && messages.empty())
    {
        constexpr int longestSilence = 20000;            // milliseconds
        pollfd channel { helper->channel.getDescriptor(), POLLIN, 0 };
        const bool hasSentSomething = poll (&channel, 1, longestSilence) > 0;
        isHelperWorking = hasSentSomething && helper->channel.receive (messages);
    }
    if (messages.empty())
        return WorkbookResult::unreadable;
    text = juce::String::fromUTF8 (messages[0].text.data(), static_cast<int> (messages[0].text.size()));
    return WorkbookResult::done;
}
}
