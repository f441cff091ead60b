// Reads a workbook for the program, in a process of its own, because a damaged file may crash the library that reads it.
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
        case FREEXL_CELL_TEXT: case FREEXL_CELL_SST_TEXT: case FREEXL_CELL_DATE: case FREEXL_CELL_DATETIME:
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
        for (unsigned short column = 0; column < columnCount; ++column)
        {
            FreeXL_CellValue cell {};
            if (freexl_get_cell_value (workbook, row, column, &cell) == FREEXL_OK)
                appendCell (text, cell);
        }
}

// Reads all cells of a workbook. False: the file can't be read.
bool readWorkbook (const char* file, std::string& text)
{
    const void* workbook = nullptr;
    if (freexl_open (file, &workbook) != FREEXL_OK)
        return false;
    unsigned sheetCount = 0;
    freexl_get_info (workbook, FREEXL_BIFF_SHEET_COUNT, &sheetCount);
    for (unsigned sheet = 0; sheet < sheetCount; ++sheet)
        appendSheet (text, workbook, static_cast<unsigned short> (sheet));
    return true;                                         // the workbook stays open, because this process ends soon
}

// Sends a text to the program, and waits until all of it has been sent.
void sendToProgram (std::string text)
{
    platform::HelperChannel channel (platform::helperDescriptor);
    channel.send ({ .text = std::move (text) });
    while (channel.hasUnsent())
    {
        pollfd program { platform::helperDescriptor, POLLOUT, 0 };
        constexpr int forever = -1;
        poll (&program, 1, forever);
        channel.flush();
    }
}

void setLimit (int resource, rlim_t limit) { const rlimit limits { limit, limit }; setrlimit (resource, &limits); }
}

// Sends the text of all cells of a workbook to the program. A damaged file must not use up the computer's memory or its processor time.
int main (int argc, char* argv[])
{
    constexpr rlim_t oneGigabyte = 1ull << 30, fifteenSeconds = 15, noCrashDump = 0;
    setLimit (RLIMIT_AS, oneGigabyte);
    setLimit (RLIMIT_CPU, fifteenSeconds);
    setLimit (RLIMIT_CORE, noCrashDump);
    std::string text;
    if (argc != 2 || ! readWorkbook (argv[1], text))
        return 1;
    sendToProgram (std::move (text));
    return 0;
}
