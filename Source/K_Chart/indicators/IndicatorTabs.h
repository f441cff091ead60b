// The strip under the K-line chart that offers indicators and ready combinations of them. It marks what the chart shows.
#pragma once

#include "QZ_Common/CallbackList.h"
#include "widgets/SubTabBar.h"

class CK_FormulaTools : public juce::Component, private BtnContent::listener
{
public:
    struct Listener
    {
        virtual ~Listener() = default;
        virtual juce::StringArray getShownFormulaNames() = 0;                    // over the candles first, then the panes in order
        virtual void formulaChosen (const juce::String& name, bool fromTabBar) = 0;
        virtual void groupChosen (const juce::String& group) = 0;
        virtual void chooseIndicator() = 0;                                      // 更多指标, 设置常用
        virtual void tabChosen() {}                                              // by the user
    };

    CK_FormulaTools();
    ~CK_FormulaTools() override;

    Listener* listener = nullptr;

    void selectTab (int index);                          // as if clicked; beyond the last: the last
    int  getSelectedIndex() const;                       // 0 when none is
    void refreshTabs();                                  // after the common list changed
    void updateTabs();                                   // marks what is shown; asks the listener
    int  getPreferredHeight() const { return content.getPreferredHeight(); }

    void resized() override;

private:
    class TrapezoidBtn;
    enum class Kind { defaults, common, special, groups };           // special: the indicators of this program's maker

    void addTab (Kind kind, const juce::String& text);
    TrapezoidBtn* getActiveTab() const;
    void showEntriesOfActiveTab();
    static juce::StringArray listEntries (Kind kind);
    static juce::StringArray listRights();
    juce::String findShownGroup() const;
    void showVideosOfGroup();
    void updateWhenUserRightsChange();
    void updateIfRightsChanged();
    void btnContentClicked (const juce::String& clickedText) override;

    std::vector<std::unique_ptr<TrapezoidBtn>> tabs;
    BtnContent content;
    juce::StringArray lastRights;
    CallbackHandle userSubscription, rightsSubscription;
};
