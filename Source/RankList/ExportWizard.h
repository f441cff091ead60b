// Writes a watch list to a table or text file: where to, which columns, done.
#pragma once

#include <juce_core/juce_core.h>

class CQuotationViewBase;

void showExportWizard (CQuotationViewBase& view);        // modal

// The file's content: a line of titles, then one for each row. With code and name only: all rows, else those on screen.
juce::String makeExportText (CQuotationViewBase& view, const juce::StringArray& columnKeys, juce::juce_wchar separator);
bool exportsAllRows (const juce::StringArray& columnKeys);
