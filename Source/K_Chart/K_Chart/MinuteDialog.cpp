#include "K_Chart/K_Chart/MinuteDialog.h"

#include <dvex/lookups.h>

#include "constants/Labels.h"
#include "widgets/Dialogs.h"

namespace
{
constexpr int historyCommand = 206;                      // to the minute chart: show that day
constexpr int distanceFromBottom = 10;
constexpr const char* viewName = "Dlg_MinuteView";
constexpr const char* viewSettings = R"({"isLite":true,"SubChart":["VOL","FIFLOW"]})";             // it leaves out what the user may not see
}

class MinuteDlgManager::Window final
{
public:
    Window() : view (PanelFactory::getInstance()->create ("MinuteView", { .componentName = viewName, .primary = false }))
    {
        if (view == nullptr)
            return;

        view->applyLayoutParams (juce::JSON::parse (viewSettings));
        view->setSize (600, 400);
        dialog = std::make_unique<CQZCommonDialog> (juce::String(), view.get());
        const auto* display = juce::Desktop::getInstance().getDisplays().getPrimaryDisplay();
        const auto area = display != nullptr ? display->userArea : juce::Rectangle<int>();
        dialog->setTopLeftPosition (area.getRight() - dialog->getWidth(), area.getBottom() - dialog->getHeight() - distanceFromBottom);
        dialog->setAlwaysOnTop (true);
    }

    void show (const juce::String& code, int64_t time)
    {
        if (dialog == nullptr)
            return;

        const juce::Time day (time * 1000);
        view->postToSelf (ComponentCommand (historyCommand).from ("MinuteDlg").to (viewName).set ("Code", code).set ("HistoryDate", day.formatted ("%Y%m%d").getIntValue()));

        v1::ObjInfo security;
        v1::QZdata_GetGoodsinfo (security, code.toStdString(), 0);
        const juce::String weekday = WeekdayNames[day.getDayOfWeek()];
        const auto date = day.formatted ("%Y") + "年"_s + day.formatted ("%m") + "月"_s + day.formatted ("%d") + "日"_s;
        dialog->setName (juce::String::fromUTF8 (security.name.c_str()) + " (" + code + ") " + date + " " + weekday);
        dialog->showNonModal();
    }

    std::unique_ptr<BaseComponent> view;
    std::unique_ptr<CQZCommonDialog> dialog;             // goes first
};

MinuteDlgManager::MinuteDlgManager() = default;
MinuteDlgManager::~MinuteDlgManager() = default;

void MinuteDlgManager::show (const juce::String& code, int64_t time)
{
    if (window == nullptr || (window->dialog != nullptr && ! window->dialog->isVisible()))
        window = std::make_unique<Window>();             // closed by the user: opens at its place again
    window->show (code, time);
}

void MinuteDlgManager::close() { window = nullptr; }
