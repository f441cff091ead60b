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
constexpr int overlaysChangedMessage = 43368;            // to the page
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

// Lays another security over the candles. Without a code, the user is asked for one.
void CK_MainBlock::chooseOverlaySecurity (const juce::String& code)
{
    if (overlays.size() >= mostOverlays)
        return showPrompt ("为不影响浏览效果，最多叠加三种产品"_s);
    auto chosen = code;
    if (const auto& askForSecurity = getWatchLists().showStockSelectDialog; chosen.isEmpty() && askForSecurity)
    {
        const juce::Component::SafePointer<juce::Component> alive (this);
        chosen = askForSecurity().code;
        if (alive == nullptr)
            return;
    }
    const bool isShownAlready = chosen == data->getCode() || getOverlayCodes().contains (chosen);
    if (chosen.isEmpty() || isShownAlready)
        return;

    addOverlay (chosen);
    setCoordinateType (percentScale);                    // prices of different securities can only be compared by their change
    overlaysChosen();
}

// In the first colour that no other security over the candles has.
void CK_MainBlock::addOverlay (const juce::String& code)
{
    if (overlays.size() >= mostOverlays || getOverlayCodes().contains (code))
        return;
    const auto* colour = std::ranges::find_if (overlayColours, [this] (int each)
    {
        return std::ranges::none_of (overlays, [each] (const auto& overlay) { return overlay->getColourId() == each; });
    });

    auto& overlay = *overlays.emplace_back (std::make_unique<CK_AddBlock> (*valueRange, *data, code, *colour));
    overlay.getView().colourProvider = colourProvider;
    overlay.getView().scaleType = candleView->scaleType;
    overlay.getData().changed.add ([this] (int) { updateScales(); });
    addAndMakeVisible (overlay);
    overlay.setBounds (getChartArea());
    overlay.getData().subscribe();
}

// A security isn't laid over itself: while the chart shows it, it is put aside, and comes back with the chart's next security.
void CK_MainBlock::changeOverlays (Change change)
{
    const auto ownCode = data->getCode();
    const auto codesBefore = getOverlayCodes();
    const auto putAsideBefore = overlaysPutAside;

    overlaysPutAside.clear();
    if (codesBefore.contains (ownCode) || putAsideBefore.contains (ownCode))
        overlaysPutAside.add (ownCode);
    std::erase_if (overlays, [&ownCode] (const auto& overlay) { return overlay->getData().getCode() == ownCode; });

    if (change == Change::kindOfBars)                    // period and adjustment are those of the chart
        for (auto& overlay : overlays)
            overlay->getData().subscribe();
    for (const auto& code : putAsideBefore)
        if (code != ownCode)
            addOverlay (code);

    const auto codes = getOverlayCodes();
    if (codes == codesBefore)
        return;
    if (codes.isEmpty())
        setCoordinateType (valueScale);
    else if (codesBefore.isEmpty())
        setCoordinateType (percentScale);
    tellPageOfOverlays();
}

// One of the securities over the candles, counted from 1, or allOverlays, with those that are put aside.
void CK_MainBlock::removeOverlaySecurity (int number)
{
    const int count = static_cast<int> (overlays.size());
    const bool hasNone = count == 0 && overlaysPutAside.isEmpty();
    if (number > count || hasNone)
        return;

    const bool removesAll = number == allOverlays;
    const auto first = removesAll ? overlays.begin() : overlays.begin() + number - 1;
    const auto end = removesAll ? overlays.end() : first + 1;
    for (auto overlay = first; overlay != end; ++overlay)
        valueRange->removeSeries ((*overlay)->getData().getCode().toStdString());
    overlays.erase (first, end);
    if (removesAll)
        overlaysPutAside.clear();

    if (overlays.empty())
        setCoordinateType (valueScale);
    overlaysChosen();
}

// Its title names them.
void CK_MainBlock::tellPageOfOverlays()
{
    if (auto* page = getParentComponent())
        page->postCommandMessage (overlaysChangedMessage);
}

void CK_MainBlock::overlaysChosen()
{
    tellPageOfOverlays();
    data->changed.call (CGraphBasicData::barsChanged);
}
