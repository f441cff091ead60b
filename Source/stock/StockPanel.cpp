#include "stock/StockPanel.h"

#include "QZ_Common/Securities.h"
#include "shell/framework/PageCommands.h"
#include "shell/framework/WatchLists.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

StockPanel::StockPanel (const PanelContext& context) : BaseComponent (context)
{
    params.stockList = context.params.stockList;
}

// The user has chosen a security, such as a share, in another panel of the page. This panel shows it, too.
void StockPanel::commandArrived (const ComponentCommand& command)
{
    if (! command.is (HubCommand::stockChosen))
        return;

    // With the list from which he has chosen it, Page Down can lead to the next security.
    rememberSourceList (command);
    setStockCode (command.getText ("Code"));

    // If this is the main panel of the page, all others follow it.
    tellPageOfSecurity();
}

// Shows another security. A hidden panel asks for the security's data only when it becomes visible.
void StockPanel::setStockCode (const juce::String& code)
{
    if (code.isEmpty() || code == params.code)
        return;
    params.code = code;
    if (isVisible())
        showSecurity();
    repaint();
}

juce::String StockPanel::getStockName() const { return findName (params.code); }

// A hidden panel gets no live data.
void StockPanel::visibilityChanged()
{
    if (! isVisible())
        stopFollowing();
    else if (params.code.isNotEmpty())
        showSecurity();
}

// Shows the next security (step: 1) or the previous one (-1) of the list from which the present one was chosen, if the list has others.
void StockPanel::showNeighbouringSecurity (int step)
{
    const auto code = getNeighbourStock (params, step);
    if (code.isEmpty() || code == params.code)
        return;
    setStockCode (code);
    tellPageOfSecurity();
}

// A page has one main panel, and its other panels show the same share. If this is the main panel, it tells the others
// which share it shows now.
void StockPanel::tellPageOfSecurity()
{
    // The command also names the list from which the share was chosen, so that the user can step through this list.
    if (isMainModule && params.code.isNotEmpty())
        postOpenStockCommand ({ .sender = getComponentName(), .code = params.code,
                                .nameOfList = params.sourceLinkage, .kindOfList = params.typeLinkage });
}

void StockPanel::drawFrame (juce::Graphics& g, int colourId) const
{
    g.fillAll (getSkinColour (skin::window::background));
    g.setColour (getSkinColour (colourId));
    g.drawRect (getLocalBounds());
}
