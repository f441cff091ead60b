// The strip above a list of picked shares: how many there are, how old they are, and what can be done with all of them.
#pragma once

#include <memory>
#include <vector>

#include "selection/ListKind.h"
#include "widgets/Toggles.h"

class CBasicSelectStockHead : public juce::Component
{
public:
    explicit CBasicSelectStockHead (ListKind kind);      // the kind of the list below

    void setCaption (const juce::String& text) { setAndLayOut (caption, text); }                 // in front of the rest
    void setCount (int newCount) { setAndLayOut (count, newCount); }
    int getCount() const { return count; }
    void setUpdateTime (const juce::String& time) { setAndLayOut (updateTime, time); }           // empty: not known
    void setNotice (const juce::String& text) { setAndLayOut (notice, text); }                   // why the list is not the newest; empty: it is
    const juce::String& getNotice() const { return notice; }

    void setShowFundsTop (bool show);                    // "资金Top": those with the largest amounts first
    bool hasOrderSwitch() const { return orderSwitch != nullptr; }
    bool areLargestPurchasesFirst() const { return orderSwitch != nullptr && orderSwitch->getToggleState(); }
    void setLargestPurchasesFirst (bool on);             // reports nothing
    std::function<void (bool isOn)> onFundsTopChanged;   // by the user

    // The button at the right end, which opens past results, and links behind the count
    void setHistoryButton (const juce::String& text, std::function<void()> onClick);
    void setHistoryButtonVisible (bool visible);
    void addLink (const juce::String& text, std::function<void()> onClick);

    void paint (juce::Graphics& g) override;
    void resized() override;
    void lookAndFeelChanged() override;

private:
    struct Text { juce::String text; int x = 0; };

    template <typename Value> void setAndLayOut (Value& shownValue, const Value& newValue)
    {
        shownValue = newValue;
        resized();
    }
    bool showsCountAsTitle() const;
    bool isTimeOnRight() const;

    const ListKind kind;
    int count = 0;
    juce::String caption, updateTime, notice;
    juce::Font font;
    std::vector<Text> texts;                             // laid out
    std::vector<std::unique_ptr<CFormulaHyperlinkButton>> links;
    std::unique_ptr<CToggleButton> orderSwitch;
    std::unique_ptr<CHvButton> historyButton;
};
