#include "stock/StockInfoPanels.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/Log.h"
#include "QZ_Common/Securities.h"
#include "platform/paths/Paths.h"
#include "stock/StockFigures.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

StockInfoPanel::StockInfoPanel (const PanelContext& context, bool shouldShowShareCapital)
    : StockPanel (context), showsShareCapital (shouldShowShareCapital)
{
    data.listener = this;
}

// The security's name and the company's number of shares may have changed. Quotes come by themselves.
void StockInfoPanel::reloadData()
{
    if (isVisible())
        startFollowing();
    repaint();
}

//======================================================================================================================
namespace
{
enum class SecurityKind { index = 0, share = 1, starShare = 2 };

// Reads from a file beside the program which figures the panel shows for each kind of security. The keys are those of SecurityKind.
std::map<int, juce::StringArray> readLabels()
{
    const auto file = platform::fileInRunFolder ("CommodityProperty/StockInfoDetailLayout.json");
    const auto lists = parseJson (file.loadFileAsString());
    auto* object = lists.getDynamicObject();
    if (object == nullptr)
    {
        getLogger().error ("Cannot read {}", file.getFullPathName().toStdString());
        return {};
    }

    std::map<int, juce::StringArray> labels;
    for (const auto& [kind, list] : object->getProperties())
        if (list.isArray())
            labels.emplace (kind.toString().getIntValue(), readTexts (list));
    return labels;
}

// The colours stand in the order of FigureTone.
int colourOf (FigureTone tone)
{
    constexpr int colours[] { skin::window::flat, skin::window::rise, skin::window::fall, skin::stockInfo::amount };
    return colours[static_cast<size_t> (tone)];
}
}

CStockInfoDetail::CStockInfoDetail (const PanelContext& context) : StockInfoPanel (context, true), labels (readLabels()) {}

int CStockInfoDetail::getPreferredHeight() const { return findSecurity (params.code).isIndex() ? 170 : 270; }

// The labels of the figures that this kind of security has.
const juce::StringArray& CStockInfoDetail::getLabels() const
{
    static const juce::StringArray noLabels;
    auto kind = SecurityKind::share;
    if (data.getSecurity().isIndex())
        kind = SecurityKind::index;
    else if (data.getSecurity().isSciTechInno())         // a share of the STAR market
        kind = SecurityKind::starShare;

    const auto labelsOfKind = labels.find (static_cast<int> (kind));
    return labelsOfKind != labels.end() ? labelsOfKind->second : noLabels;
}

// The figures of the security in two columns: the first two labels stand in the first row, and so on.
void CStockInfoDetail::paint (juce::Graphics& g)
{
    drawFrame (g, skin::stockInfo::frame);

    const auto& figureLabels = getLabels();
    const int numRows = figureLabels.size() / 2;
    if (numRows == 0)
        return;

    const auto quote = data.getLatestQuote();
    const auto area = getLocalBounds().toFloat().reduced (15, 0);                // aligned with the order book above
    const auto rowHeight = area.getHeight() / static_cast<float> (numRows);
    g.setFont (makeYaHeiFont (18.0f));
    for (int i = 0; i < figureLabels.size(); ++i)
    {
        const bool isInFirstColumn = i % 2 == 0;
        const auto row = area.withHeight (rowHeight).withY (area.getY() + static_cast<float> (i / 2) * rowHeight);
        drawFigure (g, figureLabels[i], quote, row, isInFirstColumn);
    }
}

// One figure in its column: the label at the left, the value at the right.
void CStockInfoDetail::drawFigure (juce::Graphics& g, const juce::String& label, const v1::Dyna& quote, juce::Rectangle<float> row,
                                   bool isInFirstColumn) const
{
    constexpr float endOfFirstColumn = 0.39f, startOfSecondColumn = 0.54f;       // parts of the row's width
    auto cell = isInFirstColumn ? row.withWidth (row.getWidth() * endOfFirstColumn)
                                : row.withTrimmedLeft (row.getWidth() * startOfSecondColumn);

    const auto font = g.getCurrentFont();
    const auto labelWidth = static_cast<float> (getTextWidth (font, label) + 1);
    g.setColour (getSkinColour (skin::stockInfo::label));
    drawText (g, label, cell.removeFromLeft (labelWidth), juce::Justification::centredLeft);

    const auto value = getStockFigure (label, quote, data.getSecurity(), data.isBlank());
    if (isInFirstColumn)                                 // a long value may reach into the gap between the columns
        cell.setWidth (std::max (cell.getWidth(), static_cast<float> (getTextWidth (font, value.text) + 8)));
    g.setColour (getSkinColour (colourOf (value.tone)));
    drawText (g, value.text, cell, juce::Justification::centredRight);
}
