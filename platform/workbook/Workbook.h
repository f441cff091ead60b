// Reads workbooks of Excel 97 to 2003 (.xls), in a process of its own, which is all that a damaged file can end.
#pragma once

#include <juce_core/juce_core.h>

namespace platform
{
enum class WorkbookResult { done, cannotOpenFile, unreadable };

// The cells of all sheets, one per line, row by row. Numbers without their decimals.
WorkbookResult readWorkbook (const juce::File& file, juce::String& text);
}
