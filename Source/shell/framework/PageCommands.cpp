#include "shell/framework/PageCommands.h"

#include "QZ_Common/Json.h"
#include "QZ_Common/UserChange.h"
#include "constants/Product.h"
#include "platform/desktop_windows/DesktopWindows.h"
#include "shell/framework/ComponentMgr.h"
#include "shell/framework/WatchLists.h"

namespace
{
void post (const ComponentCommand& command)
{
    if (auto* hub = CComponentMgr::getInstance())
        hub->postToComponent (command);
}

juce::var makeDetailType (StockView view) { return makeObject ({ { "DetailType", static_cast<int> (view) } }); }
}

ComponentCommand toMainContent (int commandNumber) { return ComponentCommand (commandNumber).to ("MAINCOMPONENT"); }

void postOpenStockCommand (const SelectStockRequest& request)
{
    post (toMainContent (HubCommand::stockChosen).from (request.sender)
              .set ("Code", request.code)
              .set ("BlockPath", request.blockPath)
              .set ("TypeLinkage", request.typeLinkage)
              .set ("SourceLinkage", request.sourceLinkage)
              .set ("Time", static_cast<juce::int64> (request.time)));
}

void postOpenPageCommand (const OpenPageRequest& request)
{
    platform::DesktopWindows::ignoreRestOfDoubleClick(); // a third click would fall into the new page
    auto command = toMainContent (HubCommand::openPage).from (request.sender)
                       .set ("Page", request.page)
                       .set ("Code", request.params.code)
                       .set ("TypeLinkage", request.params.typeLinkage)
                       .set ("SourceLinkage", request.params.sourceLinkage)
                       .set ("extend", request.extend)
                       .set ("openSource", request.openSource);
    if (! request.params.stockList.isEmpty())
        command.set ("StockList", request.params.stockList);
    post (command);
}

void openWebPage (const WebPageRequest& request)
{
    post (toMainContent (HubCommand::openWebPage).from (request.sender)
              .set ("Page", request.secondPage ? "web_blank2.json" : "web_blank.json")
              .set ("URL", request.url)
              .set ("PageTitle", request.title)
              .set ("openSource", juce::StringArray()));
}

void postShowFormulaCommand (const juce::String& formulaName)
{
    post (ComponentCommand (HubCommand::showFormula).to ("KChart").set ("FormulaKey", formulaName));
}

void requestLoginDialog (const juce::String& source)
{
    if (isUserLeaving())                                 // the request comes from code that still runs for the former user
        return;
    post (toMainContent (HubCommand::logIn)
              .set ("BackToHome", false)
              .set ("DirectlyLogin", false)
              .set ("Source", source));
}

void showPermissionPage (int level) { post (toMainContent (HubCommand::showPermissionPage).set ("Level", level)); }

// Switches the page of a security, which is on show, to another view. With a code, it also changes to that security.
void openStockDetail (StockView view, const juce::String& code, const juce::var& extend)
{
    auto command = ComponentCommand (HubCommand::switchStockPage).to ("StockDetail").set ("DetailType", static_cast<int> (view));
    if (code.isNotEmpty())
        command.set ("stock", code);
    if (! extend.isVoid())
        command.set ("extend", extend);
    post (command);
}

// Opens the page of a security. One that was chosen in the watch list brings its whole group along: should the user remove the security
// from the group, Page Down still leads to the next one.
void openStockDetailPage (const StockPageRequest& request, const juce::var& extend)
{
    auto params = request.params;
    if (params.typeLinkage == ComponentParams::watchListGroup && params.stockList.isEmpty())
        params.stockList = getStocksOfGroup (GroupName (params.sourceLinkage));
    postOpenPageCommand ({ .sender = request.sender, .page = "stock_detail.json", .params = params,
                           .extend = extend, .openSource = request.openSource });
}

void openStockMinute (const StockPageRequest& request, const juce::String& formula)
{
    const auto extend = makeDetailType (StockView::minute);
    if (formula.isNotEmpty())
        extend.getDynamicObject()->setProperty ("Formula", formula);
    openStockDetailPage (request, extend);
}

// Opens the page of a security on its K-line chart. Of extend, the chart reads its period and formula, for instance.
void openStockKLine (const StockPageRequest& request, const juce::var& extend)
{
    const auto merged = makeDetailType (StockView::kLine);                       // whatever view extend names
    if (auto* given = extend.getDynamicObject())
        for (const auto& [key, value] : given->getProperties())
            if (key != juce::Identifier ("DetailType"))
                merged.getDynamicObject()->setProperty (key, value);
    openStockDetailPage (request, merged);
}

void openStockF10 (const StockPageRequest& request) { openStockDetailPage (request, makeDetailType (StockView::companyData)); }
void openStockTickDetail (const StockPageRequest& request) { openStockDetailPage (request, makeDetailType (StockView::ticks)); }
void openStockPriceDetail (const StockPageRequest& request) { openStockDetailPage (request, makeDetailType (StockView::priceVolume)); }
void openStockDetailType5 (const StockPageRequest& request) { openStockDetailPage (request, makeDetailType (StockView::multiPeriod)); }

// Opens the page of the watch lists, on the group that the request names.
void openMyStockPage (const StockPageRequest& request)
{
    auto params = request.params;
    params.stockList.clear();                            // the page looks up itself what the group holds now
    postOpenPageCommand ({ .sender = request.sender, .page = "mystock.json", .params = params, .openSource = request.openSource });
}

void openMultiMinutePage (const StockPageRequest& request)
{
    postOpenPageCommand ({ .sender = request.sender, .page = "min4.json", .params = request.params, .openSource = request.openSource });
}

void openSelectorZbjPage (const juce::String& sender)
{
    postOpenPageCommand ({ .sender = sender, .page = "selector_zbj.json", .params = { .code = DefaultStockCode } });
}

// What a K-line chart is to open with. A period of -1 and an empty formula leave the chart's own.
juce::var makeKChartParams (int period, const juce::String& formula)
{
    juce::NamedValueSet params;
    if (period >= 0)
        params.set ("Period", period);
    if (formula.isNotEmpty())
        params.set ("Formula", formula);
    return makeObject (params);
}

juce::String getMyStockGroupName() { return DefaultWatchListName; }
