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

void StockPanel::commandArrived (const ComponentCommand& command)
{
    if (command.getFunctionNo() != HubCommand::stockChosen)
        return;

    rememberSourceList (command);
    setStockCode (command.getText ("Code"));
    announce();
}

void StockPanel::setStockCode (const juce::String& code)
{
    if (code.isEmpty() || code == params.code)
        return;
    params.code = code;
    if (isVisible())
        startFollowing();
    repaint();
}

juce::String StockPanel::getStockName() const { return findName (params.code); }

void StockPanel::visibilityChanged()
{
    if (! isVisible())
        stopFollowing();
    else if (params.code.isNotEmpty())
        startFollowing();
}

void StockPanel::step (int direction)
{
    const auto code = getNeighbourStock (params, direction);
    if (code.isEmpty() || code == params.code)
        return;
    setStockCode (code);
    announce();
}

void StockPanel::announce()
{
    if (isMainModule && params.code.isNotEmpty())
        postOpenStockCommand ({ .sender = getComponentName(), .code = params.code,
                                .sourceLinkage = params.sourceLinkage, .typeLinkage = params.typeLinkage });
}

void StockPanel::drawFrame (juce::Graphics& g, int colourId) const
{
    g.fillAll (getSkinColour (skin::window::background));
    g.setColour (getSkinColour (colourId));
    g.drawRect (getLocalBounds());
}
