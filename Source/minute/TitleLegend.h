// The title row of the minute chart: name and figures at the left, buttons at the right.
#pragma once

#include "constants/Literals.h"
#include "minute/ValueRanges.h"
#include "widgets/Buttons.h"
#include "widgets/DoubleClicks.h"

class M_Title_Legend final : public juce::Component
{
public:
    M_Title_Legend() { setInterceptsMouseClicks (false, false); }

    void setTitle (const juce::String& securityName) { title = securityName; repaint(); }
    void setItems (std::vector<LegendEntry> newItems) { items = std::move (newItems); repaint(); }       // each caption and its value

    void paint (juce::Graphics&) override;

private:
    juce::String title;
    std::vector<LegendEntry> items;
};

// Buttons whose feature is missing are hidden, and so is 分时冲关 when the user's rights don't list it.
class M_Title_Button final : public juce::Component
{
public:
    struct Listener
    {
        virtual ~Listener() = default;
        virtual void showOverlayMenu (juce::Component& button) = 0;
        virtual void stepDays (int step) = 0;
        virtual void toggleMyStock() = 0;
        virtual void toggleBreakthrough() = 0;
    };

    explicit M_Title_Button (Listener& listener);

    void refreshRights();                                                        // which buttons there are
    void setOverlayButtonOn (bool any) { overlayButton.setToggleState (any, juce::dontSendNotification); }
    void showBreakthrough (bool on) { breakthroughButton.setToggleState (on, juce::dontSendNotification); }
    void showInWatchList (bool isIn) { myStockButton.setText (isIn ? "删自选"_s : "加自选"_s); }
    int getPreferredWidth();

    void paint (juce::Graphics&) override;
    void resized() override;

private:
    std::vector<std::pair<titleButton*, int>> getVisibleButtons();               // from the right, with their widths

    DoubleClickCountsOnce<titleButton> myStockButton { "zixuan" };
    titleButton overlayButton { "diejia" }, minusButton { "jian" }, plusButton { "jia" }, breakthroughButton { "10116" };
};
