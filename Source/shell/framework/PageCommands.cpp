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
              .set ("TypeLinkage", request.kindOfList)
              .set ("SourceLinkage", request.nameOfList)
              .set ("Time", static_cast<juce::int64> (request.time)));
}

void postOpenPageCommand (const OpenPageRequest& request)
{
    platform::DesktopWindows::ignoreRestOfDoubleClick(); // The next click must not hit something on the new page.
    auto command = toMainContent (HubCommand::openPage).from (request.sender)
                       .set ("Page", request.page)
                       .set ("Code", request.params.code)
                       .set ("TypeLinkage", request.params.typeLinkage)
                       .set ("SourceLinkage", request.params.sourceLinkage)
                       .set ("extend", request.openingOptions)
                       .set ("openSource", request.openedFrom);
    if (! request.params.stockList.isEmpty())
        command.set ("StockList", request.params.stockList);
    post (command);
}

void openWebPage (const WebPageRequest& request)
{
    post (toMainContent (HubCommand::openWebPage).from (request.sender)
              .set ("Page", request.inSecondTab ? "web_blank2.json" : "web_blank.json")
              .set ("URL", request.url)
              .set ("PageTitle", request.title)
              .set ("openSource", juce::StringArray())); // the menu entries that have led the user here: none
}

void postShowFormulaCommand (const juce::String& formulaName)
{
    post (ComponentCommand (HubCommand::showFormula).to ("KChart").set ("FormulaKey", formulaName));
}

void requestLoginDialog (const juce::String& source)
{
    if (isUserChanging())                                // Panels that still work for the former user must not ask the new user to sign in.
        return;
    post (toMainContent (HubCommand::logIn)
              .set ("BackToHome", false)
              .set ("DirectlyLogin", false)
              .set ("Source", source));
}

void showPermissionPage (int level) { post (toMainContent (HubCommand::showPermissionPage).set ("Level", level)); }

// Changes the stock page, which must be open already, to another view and, if a code is given, to another security.
void openStockDetail (StockView view, const juce::String& code, const juce::var& viewOptions)
{
    auto command = ComponentCommand (HubCommand::switchStockPage).to ("StockDetail").set ("DetailType", static_cast<int> (view));
    if (code.isNotEmpty())
        command.set ("stock", code);
    if (! viewOptions.isVoid())
        command.set ("extend", viewOptions);
    post (command);
}

// Opens the page of a security with its list, in which Page Down leads to the next one. For a watch list, callers may give only the name.
void openStockDetailPage (const StockPageRequest& request, const juce::var& viewOptions)
{
    auto params = request.params;
    if (params.typeLinkage == ComponentParams::watchListGroup && params.stockList.isEmpty())
        params.stockList = getStocksOfGroup (GroupName (params.sourceLinkage));
    postOpenPageCommand ({ .sender = request.sender, .page = "stock_detail.json", .params = params,
                           .openingOptions = viewOptions, .openedFrom = request.openedFrom });
}

void openStockMinute (const StockPageRequest& request, const juce::String& formula)
{
    const auto viewOptions = makeDetailType (StockView::minute);
    if (formula.isNotEmpty())
        viewOptions.getDynamicObject()->setProperty ("Formula", formula);
    openStockDetailPage (request, viewOptions);
}

// Opens the page of a security on its K-line chart. The options tell, for instance, the period and the formula of the chart.
void openStockKLine (const StockPageRequest& request, const juce::var& chartOptions)
{
    const auto viewOptions = chartOptions.isObject() ? chartOptions.clone() : makeObject ({});
    viewOptions.getDynamicObject()->setProperty ("DetailType", static_cast<int> (StockView::kLine));
    openStockDetailPage (request, viewOptions);
}

void openStockF10 (const StockPageRequest& request) { openStockDetailPage (request, makeDetailType (StockView::companyData)); }
void openStockTickDetail (const StockPageRequest& request) { openStockDetailPage (request, makeDetailType (StockView::ticks)); }
void openStockPriceDetail (const StockPageRequest& request) { openStockDetailPage (request, makeDetailType (StockView::priceVolume)); }
void openStockDetailType5 (const StockPageRequest& request) { openStockDetailPage (request, makeDetailType (StockView::multiPeriod)); }

// Opens the page with the user's watch lists, which are his own lists of shares. The request names the list to show.
void openMyStockPage (const StockPageRequest& request)
{
    auto params = request.params;

    // `stockList` may hold the shares of this watch list, but the page itself looks up which shares the list has now.
    params.stockList.clear();
    postOpenPageCommand ({ .sender = request.sender, .page = "mystock.json", .params = params, .openedFrom = request.openedFrom });
}

void openMultiMinutePage (const StockPageRequest& request)
{
    postOpenPageCommand ({ .sender = request.sender, .page = "min4.json", .params = request.params, .openedFrom = request.openedFrom });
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
