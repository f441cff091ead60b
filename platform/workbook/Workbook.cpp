#include "platform/workbook/Workbook.h"

#include <freexl.h>

namespace platform
{
static void append (juce::MemoryOutputStream& out, const FreeXL_CellValue& cell)
{
    switch (cell.type)
    {
        case FREEXL_CELL_INT:      out << cell.value.int_value; break;
        case FREEXL_CELL_DOUBLE:   out << static_cast<juce::int64> (cell.value.double_value); break;
        case FREEXL_CELL_TEXT:
        case FREEXL_CELL_SST_TEXT:
        case FREEXL_CELL_DATE:
        case FREEXL_CELL_DATETIME:
        case FREEXL_CELL_TIME:     out << cell.value.text_value; break;
        default: return;
    }
    out << '\n';
}

WorkbookResult readWorkbook (const juce::File& file, juce::String& text)
{
    text = {};
    if (! file.hasReadAccess())
        return WorkbookResult::locked;
    const void* workbook = nullptr;
    if (freexl_open (file.getFullPathName().toRawUTF8(), &workbook) != FREEXL_OK)
        return WorkbookResult::damaged;

    juce::MemoryOutputStream out;
    unsigned sheets = 0;
    freexl_get_info (workbook, FREEXL_BIFF_SHEET_COUNT, &sheets);
    for (unsigned short sheet = 0; sheet < sheets; ++sheet)
    {
        unsigned rows = 0;
        unsigned short columns = 0;
        if (freexl_select_active_worksheet (workbook, sheet) != FREEXL_OK || freexl_worksheet_dimensions (workbook, &rows, &columns) != FREEXL_OK)
            continue;
        for (unsigned row = 0; row < rows; ++row)
            for (unsigned short column = 0; column < columns; ++column)
                if (FreeXL_CellValue cell {}; freexl_get_cell_value (workbook, row, column, &cell) == FREEXL_OK)
                    append (out, cell);
    }
    freexl_close (workbook);
    text = out.toUTF8();
    return WorkbookResult::done;
}
}
