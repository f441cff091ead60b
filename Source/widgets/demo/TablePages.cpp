#include "widgets/Buttons.h"
#include "widgets/CallOutBox.h"
#include "widgets/Calendar.h"
#include "widgets/Fonts.h"
#include "widgets/PageNumberBar.h"
#include "widgets/SkinColourIds.h"
#include "widgets/TabBars.h"
#include "widgets/demo/SampleTable.h"
#include "widgets/demo/WidgetsDemo.h"

namespace
{
constexpr int updateInterval = 100;

class LiveTablePage : public juce::Component, private juce::Timer
{
public:
    LiveTablePage()
    {
        addAndMakeVisible (table);
        startTimer (updateInterval);
    }

    void resized() override { table.setBounds (getLocalBounds()); }
    void lookAndFeelChanged() override { table.updateVisibleRows(); }

private:
    void timerCallback() override { table.updateVisibleRows(); }

    SampleTable table;
};

class TabBarPage : public juce::Component, public TabBarListener
{
public:
    // Shows developers a sample of each kind of tab bar. Below the bars stands the latest event, such as a click on a tab.
    TabBarPage()
    {
        add (std::make_unique<CTabBarComponent> (this),
             R"({"item":[{"id":"HS_A","text":"沪深A股"},{"id":"SH_A","text":"上证A股"},{"id":"SZ_A","text":"深证A股"},)"
             R"({"id":"SZ_CY","text":"创业板"},{"id":"SZ_KC","text":"科创板"}]})");
        add (std::make_unique<CTabBarButtonWithPopupMenu> (this),
             R"({"current":"recent","item":[{"id":"mystock","text":"自选股","menu":true},)"
             R"({"id":"recent","text":"最近浏览"},{"id":"analysis","text":"专家分析"}]})");
        add (std::make_unique<CGroupTabBarComponent> (this),
             R"({"item":[{"id":"stock","text":"多股同列","groupid":1},{"id":"period","text":"多周期","groupid":1},)"
             R"({"id":"4","text":"4图","groupid":2},{"id":"9","text":"9图","groupid":2},{"id":"more","text":"更多"}]})");
        add (makeTabBarWithBorderLine (this),
             R"({"item":[{"id":"0","text":"分时"},{"id":"1","text":"日线"},{"id":"2","text":"周线"},)"
             R"({"id":"3","text":"月线"},{"id":"4","text":"60分钟"}]})");
        add (std::make_unique<CTabBarComponent> (this),
             R"({"item":[{"id":"1","text":"公告"},{"id":"2","text":"研究报告"},{"id":"3","text":"龙虎榜数据"},)"
             R"({"id":"4","text":"高管增减持"},{"id":"5","text":"大宗交易"},{"id":"6","text":"机构调研"}]})");
        latestEvent.setFont (makeYaHeiFont (18.0f));
        addAndMakeVisible (latestEvent);
        lookAndFeelChanged();
    }

    void paint (juce::Graphics& g) override { g.fillAll (findColour (skin::window::background)); }

    void resized() override
    {
        auto area = getLocalBounds().reduced (20);
        for (auto& bar : bars)
        {
            constexpr int tooNarrowForAllTabs = 320;     // so that the last bar shows how its tabs scroll
            const bool isLast = bar == bars.back();
            bar->setBounds (area.removeFromTop (24).withWidth (isLast ? tooNarrowForAllTabs : area.getWidth()));
            area.removeFromTop (20);
        }
        latestEvent.setBounds (area.removeFromTop (30));
    }

    void lookAndFeelChanged() override { latestEvent.setColour (juce::Label::textColourId, findColour (skin::list::text)); }

private:
    void add (std::unique_ptr<CTabBarComponent> bar, const char* description)
    {
        bar->loadTabs (juce::JSON::parse (juce::String::fromUTF8 (description)));
        addAndMakeVisible (*bar);
        bars.push_back (std::move (bar));
    }

    void show (const TabEvent& tab, const juce::String& what)
    {
        latestEvent.setText (what + ": " + juce::String (tab.index) + " " + tab.id + " " + tab.text, juce::dontSendNotification);
    }

    void tabChanged (const TabEvent& tab) override                    { show (tab, "tabChanged"); }
    void tabClicked (const TabEvent& tab, TabClickKind kind) override { show (tab, "tabClicked " + juce::String ((int) kind)); }
    bool wantsMinimizeButton() const override                         { return true; }

    std::vector<std::unique_ptr<CTabBarComponent>> bars;
    juce::Label latestEvent;
};

class PickersPage : public juce::Component
{
public:
    // Shows developers samples of calendars, text fields and page numbers. Each numbered button opens a calendar at
    // another place beside itself.
    PickersPage() : calendar (Day (2021, 5, 31), "清除"_s), dateBar ("yyyy-mm-dd"), limitedBar ("全部"_s)
    {
        calendar.setDayLimits ({ .earliest = Day (2021, 2, 10) });
        limitedBar.setMonthRange ({ .back = 12, .forward = 0 });
        limitedBar.setColours (juce::Colour (0xff999999), juce::Colours::transparentWhite, juce::Colour (0xff999999));
        editor.setTextToShowWhenEmpty ("右键菜单、中文输入"_s, juce::Colours::grey);
        password.setText ("secret");
        password.setPasswordCharacter (0x2022);
        pages.setPageCount (27);
        pages.setCurrentPage (12);

        for (auto placement : { CallOut::rightLower, CallOut::rightHigher, CallOut::leftLower, CallOut::leftHigher,
                                CallOut::belowFromLeft, CallOut::belowFromRight, CallOut::aboveFromLeft, CallOut::aboveFromRight })
        {
            auto& button = *callOutButtons.emplace_back (std::make_unique<CHvButton> (juce::String ((int) placement)));
            button.onClick = [&button, placement]
            {
                CFixDockCallOutBox::launch (std::make_unique<CCalendar>(), { .target = button.getScreenBounds(), .placement = placement,
                                            .fill = juce::Colours::white, .outline = juce::Colour (0xff0078ff), .inset = 6 });
            };
            addAndMakeVisible (button);
        }
        for (auto* child : std::initializer_list<juce::Component*> { &calendar, &dateBar, &limitedBar, &editor, &password, &pages })
            addAndMakeVisible (child);
    }

    void paint (juce::Graphics& g) override { g.fillAll (findColour (skin::window::background)); }

    void resized() override
    {
        calendar.setTopLeftPosition (20, 20);
        dateBar.setBounds (340, 20, 170, 30);
        limitedBar.setBounds (530, 20, 170, 30);
        editor.setBounds (340, 70, 360, 30);
        password.setBounds (340, 120, 360, 30);
        pages.setBounds (340, 170, 700, 30);
        for (size_t i = 0; i < callOutButtons.size(); ++i)
            callOutButtons[i]->setBounds (340 + 50 * (int) i, 230, 40, 30);
    }

private:
    CCalendar calendar;
    CDateBar dateBar, limitedBar;
    CCustomTextEditor editor, password;
    CPageNumberBar pages;
    std::vector<std::unique_ptr<CHvButton>> callOutButtons;          // one for each placement of a call-out box
};
}

DemoPages makeTablePages()
{
    DemoPages pages;
    pages.emplace_back ("表格"_s, std::make_unique<LiveTablePage>());
    pages.emplace_back ("标签栏"_s, std::make_unique<TabBarPage>());
    pages.emplace_back ("日历与编辑"_s, std::make_unique<PickersPage>());
    return pages;
}
