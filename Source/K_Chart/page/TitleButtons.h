// The buttons at the right end of the chart's title row. The small chart of the home page has a list of indices there.
#pragma once

#include "QZ_Common/PopupMenu.h"
#include "widgets/Buttons.h"

enum class ChartButton { myStock, paneCount, overlay, indicatorParams, drawLines, adjustMode };

class Title_Buttons final : public juce::Component
{
public:
    struct Listener
    {
        virtual ~Listener() = default;
        virtual void fillButtonMenu (ChartButton button, PopupMenu& menu) = 0;             // empty: the button acts at once
        virtual void buttonMenuChosen (int menuId) = 0;
        virtual void chartButtonClicked (ChartButton button) = 0;
        virtual void indexChosen (const juce::String& code) = 0;
    };

    enum class Form { buttons, indexList };              // for a full chart, and for that of the home page
    Title_Buttons (Form form, Listener& listener);

    void setMyStockState (bool inMyStock);               // 加自选, 删自选
    void setButtonVisible (ChartButton button, bool visible);
    void showNameInIndexList (const juce::String& name);
    int getPreferredWidth() const;

    static juce::String getFirstIndex();                 // the code at the top of the list

    void paint (juce::Graphics&) override;
    void resized() override;
    void lookAndFeelChanged() override { if (indexList != nullptr) setColoursOfIndexList(); }

private:
    void createButtons();
    void createIndexList();
    void setColoursOfIndexList();
    void clicked (ChartButton button);

    Listener& listener;
    std::vector<std::unique_ptr<titleButton>> buttons;   // in the order of ChartButton
    std::unique_ptr<juce::ComboBox> indexList;
};
