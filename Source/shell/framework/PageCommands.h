// The commands that panels send to the main content and to the stock page, one function each.
#pragma once

#include <cstdint>

#include "shell/framework/ComponentCommand.h"
#include "shell/framework/ComponentParams.h"

struct SelectStockRequest { juce::String sender {}, code {}, blockPath {}, nameOfList {}; int kindOfList = 0; int64_t time = 0; };
struct OpenPageRequest { juce::String sender {}, page {}; ComponentParams params {}; juce::var openingOptions {}; juce::StringArray openedFrom {}; };
struct StockPageRequest { juce::String sender {}; ComponentParams params {}; juce::StringArray openedFrom {}; };
struct WebPageRequest { juce::String url {}, title {}, sender {}; bool inSecondTab = false; };   // Two tabs are for web pages.

enum class StockView { minute = 0, kLine, companyData, ticks, priceVolume, multiPeriod };            // "DetailType"

ComponentCommand toMainContent (int commandNumber);                              // for CComponentMgr::postToComponent
void postOpenStockCommand (const SelectStockRequest& request);
void postOpenPageCommand (const OpenPageRequest& request);
void openWebPage (const WebPageRequest& request);
void postShowFormulaCommand (const juce::String& formulaName);                   // on the K-line chart
void requestLoginDialog (const juce::String& source);                            // the page stays on show afterwards
void showPermissionPage (int level);

// Switches the stock page that is on show; empty code: keeps its security.
void openStockDetail (StockView view, const juce::String& code = {}, const juce::var& viewOptions = {});

// Open the stock page on one of its views.
void openStockDetailPage (const StockPageRequest& request, const juce::var& viewOptions);            // "DetailType" says which view
void openStockMinute (const StockPageRequest& request, const juce::String& formula = {});
void openStockKLine (const StockPageRequest& request, const juce::var& chartOptions = {});           // from makeKChartParams
void openStockF10 (const StockPageRequest& request);
void openStockTickDetail (const StockPageRequest& request);
void openStockPriceDetail (const StockPageRequest& request);
void openStockDetailType5 (const StockPageRequest& request);                     // one security in many periods

void openMyStockPage (const StockPageRequest& request);                          // typeLinkage 1 and a group, or 2
void openMultiMinutePage (const StockPageRequest& request);                      // with the request's list
void openSelectorZbjPage (const juce::String& sender);

juce::var makeKChartParams (int period, const juce::String& formula);            // {"Period", "Formula"}; -1 and empty: left out
juce::String getMyStockGroupName();                                              // "自选股", the default group
