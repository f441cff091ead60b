// The shares of the last selection in a small table: a click opens one, 导出数据 writes all of them to a text file.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "platform/file_dialog/FileDialog.h"
#include "widgets/Buttons.h"

class CLastSelectStockResult : public juce::Component, private juce::TableListBoxModel
{
public:
    // Name, code and day of each share
    explicit CLastSelectStockResult (const std::vector<std::vector<std::string>>& rows);
    ~CLastSelectStockResult() override;

    static juce::String writeRows (const std::vector<std::vector<std::string>>& rows);           // the content of the file

    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    int  getNumRows() override { return static_cast<int> (rows.size()); }
    void paintRowBackground (juce::Graphics& g, int row, int width, int height, bool selected) override;
    void paintCell (juce::Graphics& g, int row, int columnId, int width, int height, bool selected) override;
    void selectedRowsChanged (int row) override;
    void exportRows();

    const std::vector<std::vector<std::string>> rows;
    const juce::Font font;
    std::unique_ptr<juce::LookAndFeel> look;             // light in both skins
    juce::TableListBox table;
    CHvButton exportButton;
    std::unique_ptr<platform::FileDialog> fileDialog;

    JUCE_DECLARE_NON_COPYABLE (CLastSelectStockResult)
};

// The rows of the file that the list of picked shares writes.
std::vector<std::vector<std::string>> readLastSelection();
