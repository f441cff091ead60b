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
constexpr const char* settings = R"({"isLite":true,"SubChart":["VOL"]})";
constexpr const char* settingsWithFlows = R"({"isLite":true,"SubChart":["VOL","FIFLOW"]})";
}

class MinuteDlgManager::Window final : private juce::KeyListener
{
public:
    explicit Window (MinuteDlgManager& manager) : owner (manager), view (PanelFactory::getInstance()->create ("MinuteView", { .componentName = viewName, .primary = false }))
    {
        if (view == nullptr)
            return;

        view->applyLayoutParams (juce::JSON::parse (mayShowIndicator ("FIFLOW") ? settingsWithFlows : settings));
        view->addKeyListener (this);
        view->setSize (600, 400);
        dialog = std::make_unique<CQZCommonDialog> (juce::String(), view.get());
        const auto* screen = platform::getMainScreen();
        const auto area = screen != nullptr ? screen->userArea : juce::Rectangle<int>();
        dialog->setTopLeftPosition (area.getRight() - dialog->getWidth(), area.getBottom() - dialog->getHeight() - distanceFromBottom);
        dialog->setAlwaysOnTop (true);
        dialog->addKeyListener (this);
    }
    ~Window() override
    {
        if (view != nullptr)
            view->removeKeyListener (this);
    }

    void show (const juce::String& code, int64_t time)
    {
        if (dialog == nullptr)
            return;

        const juce::Time day (time * 1000);
        view->postToSelf (ComponentCommand (HubCommand::showHistoryMinutes).from ("MinuteDlg").to (viewName).set ("Code", code).set ("HistoryDate", getBeijingDate (time)));

        const juce::String weekday = WeekdayNames[day.getDayOfWeek()];
        const auto date = day.formatted ("%Y") + "年"_s + day.formatted ("%m") + "月"_s + day.formatted ("%d") + "日"_s;
        dialog->setName (findName (code) + " (" + code + ") " + date + " " + weekday);
        dialog->showNonModal();
    }

    bool keyPressed (const juce::KeyPress& key, juce::Component*) override
    {
        const bool isArrow = key.getKeyCode() == juce::KeyPress::leftKey || key.getKeyCode() == juce::KeyPress::rightKey;
        if (isArrow && owner.onArrowKey != nullptr)
            owner.onArrowKey (key);
        return isArrow;
    }

    MinuteDlgManager& owner;
    std::unique_ptr<BaseComponent> view;
    std::unique_ptr<CQZCommonDialog> dialog;             // destroyed before the view that it shows
};

MinuteDlgManager::MinuteDlgManager() = default;
MinuteDlgManager::~MinuteDlgManager() = default;

bool MinuteDlgManager::isOpen() const { return window != nullptr && window->dialog != nullptr && window->dialog->isVisible(); }

void MinuteDlgManager::show (const juce::String& code, int64_t time)
{
    if (! isOpen())
        window = std::make_unique<Window> (*this);             // closed by the user: opens at its place again
    shownTime = time;
    window->show (code, time);
}

void MinuteDlgManager::close() { window = nullptr; }
