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

// This panel shows figures of a share. The program calls this function when they may be outdated, for instance because
// another day has begun.
void StockInfoPanel::reloadData()
{
    // This looks up the share's name and the company's number of shares again. A hidden panel does so when it is shown.
    if (isVisible())
        showSecurity();
    repaint();
}

//======================================================================================================================
CStockInfoDetail::CStockInfoDetail (const PanelContext& context) : StockInfoPanel (context), labels (readLabels()) {}

// A panel shows figures of a share, each with a label. A file in the program's folder lists the labels, and so decides
// which figures there are. STAR is a market for companies of science and technology, whose shares have other figures.
CStockInfoDetail::Labels CStockInfoDetail::readLabels()
{
    const auto file = platform::fileInRunFolder ("CommodityProperty/StockInfoDetailLayout.json");
    const auto lists = parseJson (file.loadFileAsString());

    // Without the file, the lists are empty, and so is the panel.
    if (! lists.isObject())
        getLogger().error ("Cannot read {}", file.getFullPathName().toStdString());
    return { .ofIndex = readTexts (lists["0"]), .ofShare = readTexts (lists["1"]), .ofStarShare = readTexts (lists["2"]) };
}

int CStockInfoDetail::getPreferredHeight() const { return findSecurity (params.code).isIndex() ? 170 : 270; }

// A panel shows figures, each with a label. Which ones there are depends on what the panel is about: a share, or an
// index, which sums up the prices of many shares.
const juce::StringArray& CStockInfoDetail::getLabels() const
{
    const auto& security = data.getSecurity();
    if (security.isIndex())
        return labels.ofIndex;

    // STAR is a market for companies of science and technology. Its shares have some other figures.
    return security.isSciTechInno() ? labels.ofStarShare : labels.ofShare;
}

// Draws figures of a share in two columns, for instance its highest price today. The first two figures stand in the
// first row, the next two in the second, and so on.
void CStockInfoDetail::paint (juce::Graphics& g)
{
    drawFrame (g, skin::stockInfo::frame);

    // There are no labels if the file that lists them couldn't be read.
    const auto& figureLabels = getLabels();
    const int numRows = figureLabels.size() / 2;
    if (numRows == 0)
        return;

    // The margin is the same as in the panel above this one.
    constexpr float margin = 15;
    const auto quote = data.getLatestQuote();
    const auto area = getLocalBounds().toFloat().reduced (margin, 0);
    const auto rowHeight = area.getHeight() / static_cast<float> (numRows);
    g.setFont (makeYaHeiFont (18.0f));
    for (int i = 0; i < figureLabels.size(); ++i)
    {
        const bool isInFirstColumn = i % 2 == 0;
        const int rowIndex = i / 2;
        const auto row = area.withHeight (rowHeight).withY (area.getY() + static_cast<float> (rowIndex) * rowHeight);
        drawFigure (g, figureLabels[i], quote, row, isInFirstColumn);
    }
}

// A panel shows figures of a share in two columns, for instance its highest price today. This draws one of them: its
// label at the left of the column, and its value at the right.
void CStockInfoDetail::drawFigure (juce::Graphics& g, const juce::String& label, const v1::Dyna& quote, juce::Rectangle<float> row,
                                   bool isInFirstColumn) const
{
    // Both are parts of the row's width. The room between them stays free, except for long values.
    constexpr float endOfFirstColumn = 0.39f, startOfSecondColumn = 0.54f;
    auto cell = isInFirstColumn ? row.withWidth (row.getWidth() * endOfFirstColumn)
                                : row.withTrimmedLeft (row.getWidth() * startOfSecondColumn);

    const auto font = g.getCurrentFont();
    constexpr int gapBehindLabel = 1, gapBeforeLongValue = 8;
    const auto labelWidth = static_cast<float> (getTextWidth (font, label) + gapBehindLabel);
    g.setColour (getSkinColour (skin::stockInfo::label));
    drawText (g, label, cell.removeFromLeft (labelWidth), juce::Justification::centredLeft);

    // A long value of the first column may reach towards the second column.
    const auto value = getStockFigure (label, quote, data.getSecurity(), data.hasFiguresOfToday());
    if (isInFirstColumn)
    {
        const auto neededWidth = static_cast<float> (getTextWidth (font, value.text) + gapBeforeLongValue);
        cell.setWidth (std::max (cell.getWidth(), neededWidth));
    }
    g.setColour (getSkinColour (value.colour));
    drawText (g, value.text, cell, juce::Justification::centredRight);
}
