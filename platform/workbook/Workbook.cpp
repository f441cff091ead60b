#include "platform/workbook/Workbook.h"

#include <poll.h>

#include "platform/helper_process/HelperChannel.h"
#include "platform/paths/Paths.h"

namespace platform
{
// A process of its own reads the workbook, because a damaged one may end whoever reads it, and sends the text of all cells.
WorkbookResult readWorkbook (const juce::File& file, juce::String& text)
{
    constexpr int patience = 20000;                      // milliseconds without a word
    text = {};
    if (! file.hasReadAccess())
        return WorkbookResult::locked;
    const auto reader = HelperProcess::start (fileInRunFolder ("read_workbook").getFullPathName().toStdString(),
                                              { file.getFullPathName().toStdString() });
    if (reader == nullptr)
        return WorkbookResult::damaged;

    std::vector<ChannelMessage> arrived;
    for (bool isReading = true; isReading && arrived.empty();)
    {
        pollfd waiting { reader->channel.getDescriptor(), POLLIN, 0 };
        isReading = poll (&waiting, 1, patience) > 0 && reader->channel.receive (arrived);
    }
    if (arrived.empty())
        return WorkbookResult::damaged;
    text = juce::String::fromUTF8 (arrived[0].text.data(), static_cast<int> (arrived[0].text.size()));
    return WorkbookResult::done;
}
}
