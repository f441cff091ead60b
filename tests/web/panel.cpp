// The panel that shows a web page, as a page's own content and in its side column.
#include "Web.h"

#include "web/BrowserPool.h"
#include "web/WebPanel.h"

TEST (Panel, StepsThroughTheListOnlyAsThePagesOwn)
{
    juce::Component main;
    CWebComponentMgr::getInstance()->setParent (main);
    const juce::KeyPress pageDown (juce::KeyPress::pageDownKey);
    for (const bool isOwn : { false, true })
    {
        Web_Component panel ({ .componentName = "WebBrowser_news", .params = { .code = "SH600000", .stockList = { "SH600000", "SZ000001" } } });
        auto* settings = new juce::DynamicObject;
        settings->setProperty ("mainModule", isOwn);
        panel.applyLayoutParams (settings);
        EXPECT_EQ (panel.keyPressed (pageDown), isOwn) << "another panel's key";
        EXPECT_EQ (panel.getStockCode(), juce::String (isOwn ? "SZ000001" : "SH600000"));
    }
}
