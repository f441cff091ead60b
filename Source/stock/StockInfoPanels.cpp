#include "stock/StockInfoPanels.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/Log.h"
#include "QZ_Common/Securities.h"
#include "platform/paths/Paths.h"
#include "stock/StockFigures.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

StockInfoPanel::StockInfoPanel (const PanelContext& context, bool shouldAskFinancial) : StockPanel (context), withFinancial (shouldAskFinancial)
{
    data.listener = this;
}

void StockInfoPanel::startFollowing() { data.setCode (params.code, withFinancial); }

// Quotes go on by themselves; the security's record and the company's figures may be new.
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

int colourOf (FigureTone tone)
{
    constexpr int colours[] { skin::window::flat, skin::window::rise, skin::window::fall, skin::stockInfo::amount };
    return colours[static_cast<size_t> (tone)];
}
}

CStockInfoDetail::CStockInfoDetail (const PanelContext& context) : StockInfoPanel (context, true), labels (readLabels()) {}

int CStockInfoDetail::getPreferredHeight() const { return findSecurity (params.code).isIndex() ? 170 : 270; }

const juce::StringArray& CStockInfoDetail::getLabels() const
{
    static const juce::StringArray none;
    const auto& security = data.getSecurity();
    const auto kind = security.isIndex() ? SecurityKind::index : security.isSciTechInno() ? SecurityKind::starShare : SecurityKind::share;
    const auto list = labels.find (static_cast<int> (kind));
    return list != labels.end() ? list->second : none;
}

void CStockInfoDetail::paint (juce::Graphics& g)
{
    drawFrame (g, skin::stockInfo::frame);

    const auto& texts = getLabels();
    const int rows = texts.size() / 2;
    if (rows == 0)
        return;

    // Margins as in the order book. The first values stand nearer to their labels than to the next ones.
    constexpr float margin = 15, firstWidth = 0.39f, secondLeft = 0.54f;
    const auto area = getLocalBounds().toFloat().reduced (margin, 0);
    const auto height = area.getHeight() / static_cast<float> (rows);
    const auto quote = data.getDyna();
    const auto labelColour = getSkinColour (skin::stockInfo::label);
    g.setFont (makeYaHeiFont (18.0f));

    for (int i = 0; i < texts.size(); ++i)
    {
        const bool isFirst = i % 2 == 0;
        auto cell = area.withHeight (height).withY (area.getY() + static_cast<float> (i / 2) * height);
        cell = isFirst ? cell.withWidth (area.getWidth() * firstWidth) : cell.withTrimmedLeft (area.getWidth() * secondLeft);
        g.setColour (labelColour);
        drawText (g, texts[i], cell.removeFromLeft (static_cast<float> (getTextWidth (g.getCurrentFont(), texts[i]) + 1)),
                  juce::Justification::centredLeft);

        const auto figure = getStockFigure (texts[i], quote, data.getSecurity(), data.isBlank());
        if (isFirst)                                     // a long figure takes some room between the columns
            cell.setWidth (std::max (cell.getWidth(), static_cast<float> (getTextWidth (g.getCurrentFont(), figure.text) + 8)));
        g.setColour (getSkinColour (colourOf (figure.tone)));
        drawText (g, figure.text, cell, juce::Justification::centredRight);
    }
}
