#include "selection/LastResult.h"

#include "QZ_Common/Files.h"
#include "QZ_Common/Text.h"
#include "platform/paths/Paths.h"
#include "shell/framework/PageCommands.h"
#include "widgets/Dialogs.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"

namespace
{
const juce::Colour textColour { 0xff333333 }, headerColour { 0xff999999 }, selectedColour { 0xffe6e6e6 };

class HeaderLook : public LookAndFeel_S2
{
public:
    void drawTableHeaderBackground (juce::Graphics& g, juce::TableHeaderComponent&) override { g.fillAll (juce::Colour (0xfff7f7f7)); }

    void drawTableHeaderColumn (juce::Graphics& g, juce::TableHeaderComponent&, const juce::String& title, int,
                                int width, int height, bool, bool, int) override
    {
        g.setColour (headerColour);
        g.setFont (makeYaHeiFont (17.5f));
        drawText (g, title, juce::Rectangle<int> (width, height).reduced (4, 0), juce::Justification::centredLeft, true);
    }
};
}

// Shows the shares of the user's last selection: name, code and day of each.
CLastSelectStockResult::CLastSelectStockResult (const std::vector<std::vector<std::string>>& newRows)
    : rows (newRows), font (makeYaHeiFont (17.5f)), look (std::make_unique<HeaderLook>()), exportButton ("导出数据"_s)
{
    setLookAndFeel (look.get());
    auto& header = table.getHeader();
    constexpr int columnFlags = juce::TableHeaderComponent::visible | juce::TableHeaderComponent::resizable;
    header.addColumn ("股票"_s, 1, 100, 50, 140, columnFlags);
    header.addColumn ("代码"_s, 2, 100, 50, 140, columnFlags);
    header.addColumn ("时间"_s, 3, 110, 50, 140, columnFlags);
    header.setPopupMenuActive (false);
    table.setHeaderHeight (30);
    table.setRowHeight (29);
    table.setColour (juce::ListBox::backgroundColourId, juce::Colours::white);
    table.setModel (this);
    addAndMakeVisible (table);

    exportButton.setFont (font);
    exportButton.setEnabled (! rows.empty());
    exportButton.onClick = [this] { exportRows(); };
    addAndMakeVisible (exportButton);
    setSize (360, 370);
}

CLastSelectStockResult::~CLastSelectStockResult()
{
    table.setModel (nullptr);
    setLookAndFeel (nullptr);
}

void CLastSelectStockResult::paint (juce::Graphics& g) { g.fillAll (juce::Colours::white); }

void CLastSelectStockResult::resized()
{
    table.setBounds (10, 0, getWidth() - 20, getHeight() - 55);
    exportButton.setBounds (getWidth() - 95, table.getBottom() + 10, 80, 30);
}

void CLastSelectStockResult::paintRowBackground (juce::Graphics& g, int, int, int, bool selected)
{
    g.fillAll (selected ? selectedColour : juce::Colours::white);
}

void CLastSelectStockResult::paintCell (juce::Graphics& g, int row, int columnId, int width, int height, bool)
{
    if (row >= getNumRows())
        return;
    const auto& texts = rows[static_cast<size_t> (row)];
    const auto column = static_cast<size_t> (columnId - 1);
    g.setColour (textColour);
    g.setFont (font);
    if (column < texts.size())
        drawText (g, juce::String (texts[column]), juce::Rectangle<int> (width, height).reduced (4, 0), juce::Justification::centredLeft, true);
}

// The user has selected a share: its page opens.
void CLastSelectStockResult::selectedRowsChanged (int row)
{
    if (! juce::isPositiveAndBelow (row, getNumRows()))
        return;
    constexpr size_t codeColumn = 1;
    const auto& code = rows[static_cast<size_t> (row)][codeColumn];
    openStockMinute ({ .params = { .code = juce::String (code) } });
}

// The text of the file that 导出数据 writes: a line for each share, with its name, code and day. Two spaces follow a short name.
juce::String CLastSelectStockResult::writeRows (const std::vector<std::vector<std::string>>& rows)
{
    constexpr size_t bytesOfFourCharacters = 12;         // Chinese ones, in UTF-8
    std::string text;
    for (const auto& row : rows)
    {
        const auto& name = row[0];
        text += name;
        if (name.size() < bytesOfFourCharacters)
            text += "  ";
        for (size_t column = 1; column < row.size(); ++column)
            text += "," + row[column];
        text += "\r\n";
    }
    return juce::String (text);
}

// The user has clicked 导出数据 ("export data"): he chooses a text file, and all shares of this table are written to it.
void CLastSelectStockResult::exportRows()
{
    const platform::FileQuestion question { .title = "另存为"_s, .start = juce::File::getSpecialLocation (juce::File::userHomeDirectory),
                                            .kinds = { { "文本文件"_s, "*.txt" } }, .toSave = true };
    fileDialog = std::make_unique<platform::FileDialog> (*this, question, [self = SafePointer<CLastSelectStockResult> (this)] (juce::File file)
    {
        // The file dialog asks before an existing file is replaced. But it doesn't know the name with ".txt" added.
        if (! file.hasFileExtension ("txt"))
        {
            file = file.getSiblingFile (file.getFileName() + ".txt");
            if (file.exists() && askOkOrCancel ("提示"_s, "文件已存在，是否覆盖？"_s) != dialogOk)
                return;
        }

        // The table may have been closed while the question was open.
        if (self == nullptr)
            return;
        if (! replaceFile (file, writeRows (self->rows)))
            showWarningTip ("保存失败，请检查路径和磁盘空间"_s);
    });
}

// The shares of the user's last selection: name, code and day of each. The list of found shares writes them to a file.
std::vector<std::vector<std::string>> readLastSelection()
{
    juce::StringArray lines;
    lines.addLines (readOwnFile (platform::fileInRunFolder ("UserCustom/SelectStockCode")).value_or (std::string()));

    std::vector<std::vector<std::string>> rows;
    for (const auto& line : lines)
    {
        const auto parts = juce::StringArray::fromTokens (line.trimCharactersAtEnd ("\r"), ",", {});
        const bool hasNameAndCode = parts.size() >= 2;
        if (hasNameAndCode)
            rows.push_back (toStdStrings (parts));
    }
    return rows;
}
