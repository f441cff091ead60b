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

// The user has chosen another security elsewhere on the page. This panel shows the security, and remembers the list from which it was chosen.
void StockPanel::commandArrived (const ComponentCommand& command)
{
    if (! command.is (HubCommand::stockChosen))
        return;

    rememberSourceList (command);
    setStockCode (command.getText ("Code"));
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

// If this is the main panel of its page, the other panels follow it: they show the same security.
void StockPanel::tellPageOfSecurity()
{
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
