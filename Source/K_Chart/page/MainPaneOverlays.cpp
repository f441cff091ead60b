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

// Lays another security over the candles, and shows both by their change in percent. Without a code, the user is asked for a security.
void CK_MainBlock::chooseOverlaySecurity (const juce::String& code)
{
    if (overlays.size() >= mostOverlays)
        return showPrompt ("为不影响浏览效果，最多叠加三种产品"_s);
    const juce::Component::SafePointer<juce::Component> alive (this);
    const auto chosenCode = code.isEmpty() ? askForSecurity() : code;
    if (alive == nullptr || chosenCode.isEmpty())        // the user may have closed the chart while he was asked
        return;
    const bool isShownAlready = chosenCode == data->getCode() || getOverlayCodes().contains (chosenCode);
    if (isShownAlready)
        return;
    addOverlay (chosenCode);
    setCoordinateType (percentScale);
    updateChartAfterOverlayChoice();
}

// Lays a security over the candles, in a colour that no other security there has. A chart has room for three of them, each once.
void CK_MainBlock::addOverlay (const juce::String& code)
{
    if (overlays.size() >= mostOverlays || getOverlayCodes().contains (code))
        return;
    auto& overlay = *overlays.emplace_back (std::make_unique<CK_AddBlock> (*valueRange, *data, code, findFreeColour (overlays)));
    overlay.getView().colourProvider = colourProvider;
    overlay.getView().scaleType = candleView->scaleType;
    overlay.getData().changed.add ([this] (int) { updateScales(); });
    addAndMakeVisible (overlay);
    overlay.setBounds (getChartArea());
    overlay.getData().subscribe();
}

// Takes a security off the candles when the chart itself shows it now.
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

// Removes one of the other securities that are drawn over the candles, or all of them (allOverlays). The first one has the number 1.
void CK_MainBlock::removeOverlaySecurity (int number)
{
    if (number == allOverlays)
        return removeAllOverlays();
    if (number > static_cast<int> (overlays.size()))
        return;
    const auto removed = overlays.begin() + (number - 1);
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

// Updates the whole chart after the user has added or removed a security over its candles.
void CK_MainBlock::updateChartAfterOverlayChoice()
{
    const bool showsOnlyOneSecurity = overlays.empty();
    if (showsOnlyOneSecurity)
        setCoordinateType (valueScale);                  // percentScale was set when a security was added
    tellPageOfOverlays();
    data->changed.call (CGraphBasicData::barsChanged);   // lays out the whole chart
}
