#include "stock/StockInfoPanels.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/Log.h"
#include "QZ_Common/Securities.h"
#include "platform/paths/Paths.h"
#include "stock/StockFigures.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

StockInfoPanel::StockInfoPanel (const PanelContext& context) : StockPanel (context) { data.listener = this; }

// Looks up the security's name and the company's number of shares again, as they may have changed.
void StockInfoPanel::reloadData()
{
    if (isVisible())
        showSecurity();
    repaint();
}

//======================================================================================================================
CStockInfoDetail::CStockInfoDetail (const PanelContext& context) : StockInfoPanel (context), labels (readLabels()) {}

// Reads from a file beside the program which figures the panel shows for each kind of security.
CStockInfoDetail::Labels CStockInfoDetail::readLabels()
{
    const auto file = platform::fileInRunFolder ("CommodityProperty/StockInfoDetailLayout.json");
    const auto lists = parseJson (file.loadFileAsString());
    if (! lists.isObject())
        getLogger().error ("Cannot read {}", file.getFullPathName().toStdString());
    return { .ofIndex = readTexts (lists["0"]), .ofShare = readTexts (lists["1"]), .ofStarShare = readTexts (lists["2"]) };
}

int CStockInfoDetail::getPreferredHeight() const { return findSecurity (params.code).isIndex() ? 170 : 270; }

// The labels of the figures that this kind of security has.
const juce::StringArray& CStockInfoDetail::getLabels() const
{
    const auto& security = data.getSecurity();
    if (security.isIndex())
        return labels.ofIndex;
    return security.isSciTechInno() ? labels.ofStarShare : labels.ofShare;       // STAR is the market for companies of science and technology
}

// The figures of the security in two columns: the first two stand in the first row, and so on. The margin is that of the order book above.
void CStockInfoDetail::paint (juce::Graphics& g)
{
    drawFrame (g, skin::stockInfo::frame);

    const auto& figureLabels = getLabels();
    const int numRows = figureLabels.size() / 2;
    if (numRows == 0)
        return;

    constexpr float margin = 15;
    const auto quote = data.getLatestQuote();
    const auto area = getLocalBounds().toFloat().reduced (margin, 0);
    const auto rowHeight = area.getHeight() / static_cast<float> (numRows);
    g.setFont (makeYaHeiFont (18.0f));
    for (int i = 0; i < figureLabels.size(); ++i)
    {
        const bool isInFirstColumn = i % 2 == 0;
        const auto row = area.withHeight (rowHeight).withY (area.getY() + static_cast<float> (i / 2) * rowHeight);
        drawFigure (g, figureLabels[i], quote, row, isInFirstColumn);
    }
}

// One figure in its column: the label at the left, the value at the right. A long value of the first column may reach towards the second column.
void CStockInfoDetail::drawFigure (juce::Graphics& g, const juce::String& label, const v1::Dyna& quote, juce::Rectangle<float> row,
                                   bool isInFirstColumn) const
{
    constexpr float endOfFirstColumn = 0.39f, startOfSecondColumn = 0.54f;       // parts of the row's width
    auto cell = isInFirstColumn ? row.withWidth (row.getWidth() * endOfFirstColumn)
                                : row.withTrimmedLeft (row.getWidth() * startOfSecondColumn);

    const auto font = g.getCurrentFont();
    constexpr int gapBehindLabel = 1, gapBeforeLongValue = 8;
    const auto labelWidth = static_cast<float> (getTextWidth (font, label) + gapBehindLabel);
    g.setColour (getSkinColour (skin::stockInfo::label));
    drawText (g, label, cell.removeFromLeft (labelWidth), juce::Justification::centredLeft);

    const auto value = getStockFigure (label, quote, data.getSecurity(), data.hasFiguresOfToday());
    if (isInFirstColumn)
    {
        const auto neededWidth = static_cast<float> (getTextWidth (font, value.text) + gapBeforeLongValue);
        cell.setWidth (std::max (cell.getWidth(), neededWidth));
    }
    g.setColour (getSkinColour (value.colour));
    drawText (g, value.text, cell, juce::Justification::centredRight);
}
