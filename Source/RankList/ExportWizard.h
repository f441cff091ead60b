// Writes a watch list to a table or text file: where to, which columns, done.
#pragma once

#include <juce_core/juce_core.h>

class CQuotationViewBase;

void showExportWizard (CQuotationViewBase& view);        // modal

// The file's content: a line of titles, then one for each row. With code and name only: all rows, else those on screen.
// Tabs part the columns of a text file, commas those of a table.
juce::String makeExportText (CQuotationViewBase& view, const juce::StringArray& columnKeys, const juce::File& target);
bool exportsAllRows (const juce::StringArray& columnKeys);
