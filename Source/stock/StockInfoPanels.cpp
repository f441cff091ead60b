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

void StockInfoPanel::startFollowing() { data.setCode (params.code, showsShareCapital); }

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

// Which figures the panel shows for each kind of security, as a file beside the program says it. The keys are those of SecurityKind.
std::map<int, juce::StringArray> readLabels()
{
    std::map<int, juce::StringArray> labels;
    const auto file = platform::fileInRunFolder ("CommodityProperty/StockInfoDetailLayout.json");
    const auto lists = parseJson (file.loadFileAsString());
    if (auto* object = lists.getDynamicObject())
    {
        for (const auto& [kind, list] : object->getProperties())
            if (list.isArray())
                labels.emplace (kind.toString().getIntValue(), readTexts (list));
    }
    else
    {
        getLogger().error ("Cannot read {}", file.getFullPathName().toStdString());
    }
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
    const auto& security = data.getSecurity();
    const auto kind = security.isIndex() ? SecurityKind::index : security.isSciTechInno() ? SecurityKind::starShare : SecurityKind::share;
    const auto labelsOfKind = labels.find (static_cast<int> (kind));
    return labelsOfKind != labels.end() ? labelsOfKind->second : noLabels;
}

// Two columns of figures, each with its label at the left: the first two labels stand in the first row, and so on.
void CStockInfoDetail::paint (juce::Graphics& g)
{
    drawFrame (g, skin::stockInfo::frame);

    const auto& figureLabels = getLabels();
    const int rows = figureLabels.size() / 2;
    if (rows == 0)
        return;

    // Margins as in the order book. The first values stand nearer to their labels than to the next ones.
    constexpr float margin = 15, endOfFirstColumn = 0.39f, startOfSecondColumn = 0.54f;          // parts of the width
    const auto area = getLocalBounds().toFloat().reduced (margin, 0);
    const auto rowHeight = area.getHeight() / static_cast<float> (rows);
    const auto quote = data.getDyna();
    const auto labelColour = getSkinColour (skin::stockInfo::label);
    g.setFont (makeYaHeiFont (18.0f));

    for (int i = 0; i < figureLabels.size(); ++i)
    {
        const auto& label = figureLabels[i];
        const bool isInFirstColumn = i % 2 == 0;
        const auto row = area.withHeight (rowHeight).withY (area.getY() + static_cast<float> (i / 2) * rowHeight);
        auto cell = isInFirstColumn ? row.withWidth (area.getWidth() * endOfFirstColumn)
                                    : row.withTrimmedLeft (area.getWidth() * startOfSecondColumn);

        g.setColour (labelColour);
        const auto labelWidth = static_cast<float> (getTextWidth (g.getCurrentFont(), label) + 1);
        drawText (g, label, cell.removeFromLeft (labelWidth), juce::Justification::centredLeft);

        const auto figure = getStockFigure (label, quote, data.getSecurity(), data.isBlank());
        if (isInFirstColumn)                             // a long figure may reach into the gap between the columns
            cell.setWidth (std::max (cell.getWidth(), static_cast<float> (getTextWidth (g.getCurrentFont(), figure.text) + 8)));
        g.setColour (getSkinColour (colourOf (figure.tone)));
        drawText (g, figure.text, cell, juce::Justification::centredRight);
    }
}
