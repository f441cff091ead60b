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

// Lets the user choose a security in a dialog. The result is empty if he cancels the dialog.
juce::String askForSecurity()
{
    const auto& showDialog = getWatchLists().showStockSelectDialog;
    return showDialog != nullptr ? showDialog().code : juce::String();
}

// A colour in which none of these securities is drawn.
int findFreeColour (const std::vector<std::unique_ptr<CK_AddBlock>>& overlays)
{
    const auto isFree = [&overlays] (int colour) { return std::ranges::find (overlays, colour, &CK_AddBlock::getColourId) == overlays.end(); };
    return *std::ranges::find_if (overlayColours, isFree);
}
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

// Draws the prices of another share or index over those on the chart. Without a `code`, the user is asked for one.
void CK_MainBlock::chooseOverlaySecurity (const juce::String& code)
{
    if (overlays.size() >= mostOverlays)
        return showPrompt ("为不影响浏览效果，最多叠加三种产品"_s);

    // The chart may be gone when the user has answered. The code is empty if he has cancelled the dialog.
    const juce::Component::SafePointer<juce::Component> alive (this);
    const auto chosenCode = code.isEmpty() ? askForSecurity() : code;
    if (alive == nullptr || chosenCode.isEmpty())
        return;

    const bool isShownAlready = chosenCode == data->getCode() || getOverlayCodes().contains (chosenCode);
    if (isShownAlready)
        return;
    addOverlay (chosenCode);

    // Prices of different shares can only be compared by their change in percent.
    setCoordinateType (percentScale);
    updateChartAfterOverlayChoice();
}

// For comparison, the chart can draw other securities, such as shares, over its own one: its `overlays`.
// This adds the one with this code.
void CK_MainBlock::addOverlay (const juce::String& code)
{
    // There is room for three of them, each only once, and in a colour of its own.
    if (overlays.size() >= mostOverlays || getOverlayCodes().contains (code))
        return;
    auto& overlay = *overlays.emplace_back (std::make_unique<CK_AddBlock> (*valueRange, *data, code, findFreeColour (overlays)));
    overlay.getView().colourProvider = colourProvider;
    overlay.getView().scaleType = candleView->scaleType;

    // When it gets new prices, the price axis has to make room for them.
    overlay.getData().changed.add ([this] (int) { updateScales(); });
    addAndMakeVisible (overlay);
    overlay.setBounds (getChartArea());

    // Loads its prices.
    overlay.getData().subscribe();
}

// The user can lay other securities (shares, for instance) over the prices of a chart. If the chart itself shows one of
// them now, this overlay is hidden until the chart shows another security.
void CK_MainBlock::hideOverlayOfChartSecurity()
{
    const auto chartCode = data->getCode();
    if (! getOverlayCodes().contains (chartCode))
        return;
    std::erase_if (overlays, [&chartCode] (const auto& overlay) { return overlay->getData().getCode() == chartCode; });
    hiddenOverlays.addIfNotAlreadyThere (chartCode);
}

// Lays the hidden securities over the candles again. The one that the chart itself shows stays hidden.
void CK_MainBlock::showOverlaysOfOtherSecurities()
{
    auto codes = hiddenOverlays;
    codes.removeString (data->getCode());
    for (const auto& code : codes)
    {
        addOverlay (code);
        hiddenOverlays.removeString (code);
    }
}

// Overlays are the prices of other shares or indices, drawn over those on the chart. This updates them after the chart
// itself has changed to another share or period, or adjusts prices for dividends in another way.
void CK_MainBlock::changeOverlays (Change change)
{
    const auto codesBefore = getOverlayCodes();

    // The chart may itself show one of these shares now.
    hideOverlayOfChartSecurity();

    // The others need prices for the new period or adjustment.
    if (change == Change::periodOrAdjustment)
        reloadOverlays();

    // Bring back those that were hidden only while the chart itself showed them.
    showOverlaysOfOtherSecurities();
    const auto codes = getOverlayCodes();
    if (codes == codesBefore)
        return;

    // Several shares are compared by their change in percent. A single one is shown by its price.
    if (codes.isEmpty())
        setCoordinateType (valueScale);
    else if (codesBefore.isEmpty())
        setCoordinateType (percentScale);
    tellPageOfOverlays();
}

// Loads the other securities in the period and the adjustment of the chart.
void CK_MainBlock::reloadOverlays()
{
    for (auto& overlay : overlays)
        overlay->getData().subscribe();
}

// For comparison, the chart can draw other securities, such as shares, over its own one: its `overlays`.
// This removes one of them, counted from 1, or all (allOverlays).
void CK_MainBlock::removeOverlaySecurity (int number)
{
    if (number == allOverlays)
        return removeAllOverlays();

    // It may have gone while the menu was open in which the user has chosen it.
    if (number > static_cast<int> (overlays.size()))
        return;
    const auto removed = overlays.begin() + (number - 1);

    // The price axis needs no room for its prices any more.
    valueRange->removeSeries ((*removed)->getData().getCode().toStdString());
    overlays.erase (removed);
    updateChartAfterOverlayChoice();
}

// Takes all other securities off the candles, and forgets those that were hidden for a while.
void CK_MainBlock::removeAllOverlays()
{
    if (overlays.empty() && hiddenOverlays.isEmpty())
        return;
    for (const auto& overlay : overlays)
        valueRange->removeSeries (overlay->getData().getCode().toStdString());
    overlays.clear();
    hiddenOverlays.clear();
    updateChartAfterOverlayChoice();
}

// The title of the page names the securities over the candles.
void CK_MainBlock::tellPageOfOverlays() { if (auto* page = getParentComponent()) page->postCommandMessage (overlaysChangedMessage); }

// For comparison, the chart can draw other securities, such as shares, over its own one: its `overlays`.
// The user has just added or removed one of them, and this updates the whole chart.
void CK_MainBlock::updateChartAfterOverlayChoice()
{
    // Several securities are compared by their change in percent: percentScale was set when one was added.
    // A single one is shown by its price again.
    const bool showsOnlyOneSecurity = overlays.empty();
    if (showsOnlyOneSecurity)
        setCoordinateType (valueScale);

    // The page names the overlays in its title.
    tellPageOfOverlays();

    // Everything in the chart is laid out again, as if its data had changed.
    data->changed.call (CGraphBasicData::barsChanged);
}
