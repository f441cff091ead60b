// Reads a workbook for the program and ends. The library that does this trusts what the file says about itself, so a damaged file may crash it. Then
// only this process ends.
#include <cstdint>
#include <string>

#include <freexl.h>
#include <poll.h>
#include <sys/resource.h>

#include "platform/helper_process/HelperChannel.h"

namespace
{
// Writes a cell on a line of its own. Numbers lose their decimals, because the program looks for the codes of shares.
void appendCell (std::string& text, const FreeXL_CellValue& cell)
{
    switch (cell.type)
    {
        case FREEXL_CELL_INT:      text += std::to_string (cell.value.int_value); break;
        case FREEXL_CELL_DOUBLE:   text += std::to_string (static_cast<int64_t> (cell.value.double_value)); break;
        case FREEXL_CELL_TEXT:
        case FREEXL_CELL_SST_TEXT:
        case FREEXL_CELL_DATE:
        case FREEXL_CELL_DATETIME:
        case FREEXL_CELL_TIME:     text += cell.value.text_value; break;
        default: return;                                 // an empty cell
    }
    text += '\n';
}

// Appends all cells of a sheet, row by row. A sheet that can't be read adds nothing.
void appendSheet (std::string& text, const void* workbook, unsigned short sheet)
{
    unsigned rowCount = 0;
    unsigned short columnCount = 0;
    if (freexl_select_active_worksheet (workbook, sheet) != FREEXL_OK
        || freexl_worksheet_dimensions (workbook, &rowCount, &columnCount) != FREEXL_OK)
        return;
    for (unsigned row = 0; row < rowCount; ++row)
    {
        for (unsigned short column = 0; column < columnCount; ++column)
        {
            FreeXL_CellValue cell {};
            if (freexl_get_cell_value (workbook, row, column, &cell) == FREEXL_OK)
                appendCell (text, cell);
        }
    }
}
}

// Sends the text of all cells of a workbook to the program. A damaged file must not use up the computer's memory or its processor time.
int main (int argc, char* argv[])
{
    constexpr rlim_t oneGigabyte = 1ull << 30, fifteenSeconds = 15;
    const rlimit memory { oneGigabyte, oneGigabyte }, processorTime { fifteenSeconds, fifteenSeconds }, noCrashDump { 0, 0 };
    setrlimit (RLIMIT_AS, &memory);
    setrlimit (RLIMIT_CPU, &processorTime);
    setrlimit (RLIMIT_CORE, &noCrashDump);

    const void* workbook = nullptr;
    if (argc != 2 || freexl_open (argv[1], &workbook) != FREEXL_OK)
        return 1;
    unsigned sheetCount = 0;
    freexl_get_info (workbook, FREEXL_BIFF_SHEET_COUNT, &sheetCount);
    std::string text;
    for (unsigned sheet = 0; sheet < sheetCount; ++sheet)
        appendSheet (text, workbook, static_cast<unsigned short> (sheet));

    platform::HelperChannel channel (platform::helperDescriptor);
    channel.send ({ .text = std::move (text) });
    while (channel.hasUnsent())
    {
        pollfd waiting { platform::helperDescriptor, POLLOUT, 0 };
        constexpr int forever = -1;
        poll (&waiting, 1, forever);
        channel.flush();
    }
    return 0;
}
