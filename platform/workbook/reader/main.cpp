// Reads a workbook for the program and ends. The library that does it trusts what the file says of itself, so a damaged
// file may end this process, and only this one.
#include <cstdint>
#include <string>

#include <freexl.h>
#include <poll.h>
#include <sys/resource.h>

#include "platform/helper_process/HelperChannel.h"

namespace
{
constexpr rlim_t mostMemory = 1ull << 30, mostSeconds = 15;

// Each cell on a line of its own. Numbers are written without their decimals: what the program looks for are the codes of shares.
void append (std::string& out, const FreeXL_CellValue& cell)
{
    switch (cell.type)
    {
        case FREEXL_CELL_INT:      out += std::to_string (cell.value.int_value); break;
        case FREEXL_CELL_DOUBLE:   out += std::to_string (static_cast<int64_t> (cell.value.double_value)); break;
        case FREEXL_CELL_TEXT:
        case FREEXL_CELL_SST_TEXT:
        case FREEXL_CELL_DATE:
        case FREEXL_CELL_DATETIME:
        case FREEXL_CELL_TIME:     out += cell.value.text_value; break;
        default: return;
    }
    out += '\n';
}

// All cells of all sheets, row by row. False: it isn't a workbook that the library can read.
bool read (const char* file, std::string& text)
{
    const void* workbook = nullptr;
    if (freexl_open (file, &workbook) != FREEXL_OK)
        return false;
    unsigned sheets = 0;
    freexl_get_info (workbook, FREEXL_BIFF_SHEET_COUNT, &sheets);
    for (unsigned sheet = 0; sheet < sheets; ++sheet)
    {
        unsigned rows = 0;
        unsigned short columns = 0;
        if (freexl_select_active_worksheet (workbook, static_cast<unsigned short> (sheet)) != FREEXL_OK
            || freexl_worksheet_dimensions (workbook, &rows, &columns) != FREEXL_OK)
            continue;
        for (unsigned row = 0; row < rows; ++row)
            for (unsigned short column = 0; column < columns; ++column)
                if (FreeXL_CellValue cell {}; freexl_get_cell_value (workbook, row, column, &cell) == FREEXL_OK)
                    append (text, cell);
    }
    return true;
}
}

int main (int argc, char* argv[])
{
    const rlimit memory { mostMemory, mostMemory }, time { mostSeconds, mostSeconds }, noDump { 0, 0 };
    setrlimit (RLIMIT_AS, &memory);
    setrlimit (RLIMIT_CPU, &time);
    setrlimit (RLIMIT_CORE, &noDump);

    std::string text;
    if (argc != 2 || ! read (argv[1], text))
        return 1;
    platform::HelperChannel channel (platform::helperDescriptor);
    channel.send ({ .text = std::move (text) });
    while (channel.hasUnsent())
    {
        pollfd waiting { platform::helperDescriptor, POLLOUT, 0 };
        poll (&waiting, 1, -1);
        channel.flush();
    }
    return 0;
}
