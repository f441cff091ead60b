// Up to three other securities that the price pane draws over its candles.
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
    auto chosenCode = code;
    const auto& askForSecurity = getWatchLists().showStockSelectDialog;
    if (chosenCode.isEmpty() && isOffered (askForSecurity))
    {
        const juce::Component::SafePointer<juce::Component> alive (this);
        chosenCode = askForSecurity().code;              // empty: the user has cancelled the dialog
        if (alive == nullptr)                            // the chart was closed while the dialog was open
            return;
    }
    const bool isShownAlready = chosenCode == data->getCode() || getOverlayCodes().contains (chosenCode);
    if (chosenCode.isEmpty() || isShownAlready)
        return;

    addOverlay (chosenCode);
    setCoordinateType (percentScale);                    // prices of different securities can only be compared by their change
    showChosenOverlays();
}

// Lays a security over the candles, in a colour that no other security there has.
void CK_MainBlock::addOverlay (const juce::String& code)
{
    if (overlays.size() >= mostOverlays || getOverlayCodes().contains (code))
        return;
    const auto isFree = [this] (int colour)
    {
        return std::ranges::none_of (overlays, [colour] (const auto& overlay) { return overlay->getColourId() == colour; });
    };
    const int freeColour = *std::ranges::find_if (overlayColours, isFree);       // one is free, as there is room for this overlay

    auto& overlay = *overlays.emplace_back (std::make_unique<CK_AddBlock> (*valueRange, *data, code, freeColour));
    overlay.getView().colourProvider = colourProvider;
    overlay.getView().scaleType = candleView->scaleType;
    overlay.getData().changed.add ([this] (int) { updateScales(); });
    addAndMakeVisible (overlay);
    overlay.setBounds (getChartArea());
    overlay.getData().subscribe();
}

// After another security, period or adjustment was chosen. A security isn't laid over itself: it is put aside until the chart shows another one.
void CK_MainBlock::changeOverlays (Change change)
{
    const auto ownCode = data->getCode();
    const auto codesBefore = getOverlayCodes();
    std::erase_if (overlays, [&ownCode] (const auto& overlay) { return overlay->getData().getCode() == ownCode; });
    if (change == Change::periodOrAdjustment)
        for (auto& overlay : overlays)
            overlay->getData().subscribe();              // in the period and adjustment of the chart

    auto chosenCodes = codesBefore;
    chosenCodes.addArray (overlaysPutAside);
    overlaysPutAside.clear();
    for (const auto& code : chosenCodes)
    {
        if (code == ownCode)
            overlaysPutAside.addIfNotAlreadyThere (code);
        else
            addOverlay (code);                           // does nothing for those that are there
    }

    const auto codes = getOverlayCodes();
    if (codes.isEmpty() != codesBefore.isEmpty())        // prices of different securities can only be compared by their change
        setCoordinateType (codes.isEmpty() ? valueScale : percentScale);
    if (codes != codesBefore)
        tellPageOfOverlays();
}

// Takes away one of the securities over the candles, counted from 1, or all of them (allOverlays).
void CK_MainBlock::removeOverlaySecurity (int number)
{
    if (number == allOverlays)
        return removeAllOverlays();
    if (number > static_cast<int> (overlays.size()))
        return;

    const auto removed = overlays.begin() + (number - 1);
    valueRange->removeSeries ((*removed)->getData().getCode().toStdString());
    overlays.erase (removed);
    showChosenOverlays();
}

// Takes away all securities over the candles, and forgets the one that is put aside while the chart itself shows it.
void CK_MainBlock::removeAllOverlays()
{
    if (overlays.empty() && overlaysPutAside.isEmpty())
        return;
    for (const auto& overlay : overlays)
        valueRange->removeSeries (overlay->getData().getCode().toStdString());
    overlays.clear();
    overlaysPutAside.clear();
    showChosenOverlays();
}

// The title of the page names the securities over the candles.
void CK_MainBlock::tellPageOfOverlays()
{
    if (auto* page = getParentComponent())
        page->postCommandMessage (overlaysChangedMessage);
}

// The user has added or removed a security over the candles: the title names the present ones, and the chart is laid out anew.
void CK_MainBlock::showChosenOverlays()
{
    if (overlays.empty())                                // there is nothing to compare with any more
        setCoordinateType (valueScale);
    tellPageOfOverlays();
    data->changed.call (CGraphBasicData::barsChanged);
}
