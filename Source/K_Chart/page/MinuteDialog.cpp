#include "K_Chart/page/MinuteDialog.h"

#include "K_Chart/indicators/IndicatorRights.h"
#include "QZ_Common/BeijingTime.h"
#include "QZ_Common/Securities.h"
#include "constants/Labels.h"
#include "platform/desktop_windows/Screens.h"
#include "widgets/Dialogs.h"

namespace
{
constexpr int distanceFromBottom = 10;
constexpr const char* viewName = "Dlg_MinuteView";
constexpr const char* volumeBelowPrices = R"({"isLite":true,"SubChart":["VOL"]})";
constexpr const char* volumeAndFundFlowBelowPrices = R"({"isLite":true,"SubChart":["VOL","FIFLOW"]})";
}

// A small minute chart of a past day. The keys stay with the K-line chart, whose cross-hair leads from day to day.
class MinuteDlgManager::Window final : public CQZCommonDialog
{
public:
    // Makes a small window for a minute chart, which shows the price of a share in each minute of one day. The window
    // opens in the lower right corner of the screen, and is empty until show() chooses the share and the day.
    Window()
        : CQZCommonDialog (/*title*/ {}, /*content*/ nullptr),
          view (PanelFactory::getInstance()->create ("MinuteView", { .componentName = viewName, .waitsForCommand = true }))
    {
        // Below the prices, the chart shows how much was traded (volume).
        // Only some users may also see how much money flows in and out (FIFLOW).
        view->applyLayoutParams (juce::JSON::parse (mayShowIndicator ("FIFLOW") ? volumeAndFundFlowBelowPrices : volumeBelowPrices));

        // The window takes its size from its content.
        view->setSize (600, 400);
        setContentNonOwned (view.get(), /*resizesToFit*/ true);

        const auto* screen = platform::getMainScreen();
        const auto area = screen != nullptr ? screen->userArea : juce::Rectangle<int>();
        setTopLeftPosition (area.getRight() - getWidth(), area.getBottom() - getHeight() - distanceFromBottom);

        // The user goes on working in the large chart behind this window, and it has to stay visible.
        setAlwaysOnTop (true);
    }

    // Shows the minutes of the day in which the time (seconds since 1970) lies, and names the security and the day in the title.
    void show (const juce::String& code, int64_t time)
    {
        view->postCommand (ComponentCommand (HubCommand::showHistoryMinutes).from ("MinuteDlg").to (viewName)
                              .set ("Code", code)
                              .set ("HistoryDate", getBeijingDate (time)));

        const juce::Time day (time * 1000);              // the toolkit counts in milliseconds
        const juce::String weekday = WeekdayNames[day.getDayOfWeek()];
        const auto date = day.formatted ("%Y") + "年"_s + day.formatted ("%m") + "月"_s + day.formatted ("%d") + "日"_s;
        setName (findName (code) + " (" + code + ") " + date + " " + weekday);
        showNonModal();
    }

    int getDesktopWindowStyleFlags() const override
    {
        return CQZCommonDialog::getDesktopWindowStyleFlags() | juce::ComponentPeer::windowIgnoresKeyPresses;
    }
    void activeWindowStatusChanged() override {}         // the toolkit would disable the close button: this window is never the active one

private:
    const std::unique_ptr<BaseComponent> view;
};

MinuteDlgManager::MinuteDlgManager() = default;
MinuteDlgManager::~MinuteDlgManager() = default;

bool MinuteDlgManager::isOpen() const { return window != nullptr && window->isVisible(); }

// Shows the minutes of the day in which the time (seconds since 1970) lies, in the window that is open or in a new one.
void MinuteDlgManager::show (const juce::String& code, int64_t time)
{
    if (! isOpen())
        window = std::make_unique<Window>();
    shownTime = time;
    window->show (code, time);
}

void MinuteDlgManager::close() { window = nullptr; }
