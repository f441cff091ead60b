// The price pane's other securities.
#include "K_Chart/page/MainPane.h"
#include "K_Chart/pane/Overlay.h"
#include "shell/framework/WatchLists.h"
#include "widgets/Dialogs.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int overlayColours[] = { skin::kline::overlay1, skin::kline::overlay2, skin::kline::overlay3 };
constexpr size_t mostOverlays = std::size (overlayColours);
constexpr int overlaysChanged = 43368;                   // message to the page
}

juce::StringArray CK_MainBlock::getOverlayCodes() const
{
    juce::StringArray codes;
    for (const auto& overlay : overlays)
        codes.add (overlay->getData().getCode());
    return codes;
}

std::vector<OverlayLegend> CK_MainBlock::getOverlayLegend() const
{
    std::vector<OverlayLegend> legend;
    for (const auto& overlay : overlays)
        legend.push_back ({ overlay->getData().getName(), overlay->getColourId() });
    return legend;
}

const CShapeOverlay_Data& CK_MainBlock::getOverlay (size_t index) const { return overlays.at (index)->getData(); }

void CK_MainBlock::chooseOverlaySecurity (const juce::String& code)
{
    if (overlays.size() >= mostOverlays)
        return showPrompt ("为不影响浏览效果，最多叠加三种产品"_s);
    auto chosen = code;
    if (const auto& ask = getWatchLists().showStockSelectDialog; chosen.isEmpty() && ask)
    {
        const juce::Component::SafePointer<juce::Component> alive (this);
        chosen = ask().code;
        if (alive == nullptr)
            return;
    }
    if (chosen.isEmpty() || chosen == data->getCode() || getOverlayCodes().contains (chosen))
        return;

    addOverlay (chosen);
    setCoordinateType (percentScale);
    overlaysChosen();
}

void CK_MainBlock::addOverlay (const juce::String& code)
{
    if (overlays.size() >= mostOverlays || getOverlayCodes().contains (code))
        return;
    const auto isFree = [this] (int colour)
    {
        return std::none_of (overlays.begin(), overlays.end(),
                             [colour] (const auto& overlay) { return overlay->getColourId() == colour; });
    };
    const auto colour = std::find_if (std::begin (overlayColours), std::end (overlayColours), isFree);

    auto& overlay = *overlays.emplace_back (std::make_unique<CK_AddBlock> (*range, *data, code, *colour));
    overlay.getView().colourProvider = colourProvider;
    overlay.getView().scaleType = view->scaleType;
    overlay.getData().changed.add ([this] (int) { updateScales(); });
    addAndMakeVisible (overlay);
    overlay.setBounds (getChartArea());
    overlay.getData().subscribe();
}

// After another security, period or adjustment. A security isn't laid over itself; it comes back when the chart shows another.
void CK_MainBlock::changeOverlays (bool loadAnew)
{
    const auto before = getOverlayCodes();
    const auto returning = std::exchange (rememberedOverlays, {});
    std::erase_if (overlays, [this] (const auto& overlay)
    {
        const auto code = overlay->getData().getCode();
        if (code != data->getCode())
            return false;
        rememberedOverlays.add (code);
        return true;
    });
    if (loadAnew)
        for (auto& overlay : overlays)
            overlay->getData().subscribe();
    for (const auto& code : returning)
        if (code == data->getCode())
            rememberedOverlays.addIfNotAlreadyThere (code);
        else
            addOverlay (code);
    if (getOverlayCodes() == before)
        return;
    if (overlays.empty() || before.isEmpty())
        setCoordinateType (overlays.empty() ? valueScale : percentScale);
    tellPage();
}

void CK_MainBlock::removeOverlaySecurity (int number)
{
    const int count = static_cast<int> (overlays.size());
    if (number > count || (count == 0 && rememberedOverlays.isEmpty()))
        return;

    const auto first = overlays.begin() + std::max (number - 1, 0);
    const auto last = number > 0 ? first + 1 : overlays.end();
    for (auto overlay = first; overlay != last; ++overlay)
        range->removeSeries ((*overlay)->getData().getCode().toStdString());
    overlays.erase (first, last);
    if (number <= 0)
        rememberedOverlays.clear();

    if (overlays.empty())
        setCoordinateType (valueScale);
    overlaysChosen();
}

void CK_MainBlock::tellPage()
{
    if (auto* page = getParentComponent())
        page->postCommandMessage (overlaysChanged);
}

void CK_MainBlock::overlaysChosen()
{
    tellPage();
    data->changed.call (CGraphBasicData::barsChanged);
}
