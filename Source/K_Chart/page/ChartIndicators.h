// The indicators of a K-line chart: those over its candles, and those in the panes below. Which ones the user has chosen is saved.
#pragma once

#include "K_Chart/page/MainPane.h"

juce::StringArray addHiddenIndicators (const juce::StringArray& saved, const juce::StringArray& shown,
                                       const std::function<bool (const juce::String&)>& isHidden);

class ChartIndicators final : private CFormulaBlock::CListener
{
public:
    struct Listener                                      // the chart
    {
        virtual ~Listener() = default;
        virtual void panesChanged() = 0;                 // a pane came or went: all get new places
        virtual void savedIndicatorsChanged() = 0;       // they are to be written to the user's settings
        virtual void periodNeeded (int period) = 0;      // by an indicator that knows one period only
        virtual void signInNeeded (const juce::String& reason) = 0;
        virtual void chooseIndicator() = 0;                                      // for the selected pane
    };

    static constexpr int candles = -1;                                           // stands for the price pane where a pane's number is asked for

    ChartIndicators (CK_MainBlock& pricePane, Listener& listener);
    ~ChartIndicators() override;

    bool isInSmallChart = true;

    // What is shown. Names of the price pane come first.
    const std::vector<std::unique_ptr<CFormulaBlock>>& getPanes() const { return panes; }
    juce::StringArray getNames() const;
    juce::StringArray getNamesOverCandles() const;       // also while Tab hides them
    bool canShow (const juce::String& name);             // else asks a visitor to sign in

    // In the selected pane, else where it belongs.
    void showByName (const juce::String& name);
    bool showAndSelect (const std::shared_ptr<CFormula>& formula);               // the next formula then comes into the same pane. False: refused
    bool showGroup (const juce::String& group);          // the group's indicators take the place of all panes
    bool showIn (int pane, const juce::String& name);
    void setPaneCount (int count);
    void updateFormulas();                               // formulas were changed, renamed or deleted
    void calculateAnew() { pricePane.getData().changed.call (CGraphBasicData::barsChanged); }

    // Of a formula that is still being written. It is never saved, and ends when anything else is shown.
    bool preview (const CFormula& draft);
    void endPreview();

    CFormulaBlock* findSelected() const;                 // null: the price pane or none
    void selectPane (const juce::Component* pane);       // the price pane or one of getPanes(); null: none

    juce::String getValuationRange() const override;     // how far 估值顶底 and 估值方位 look back: "1年"

    // What the user has chosen, also what he may not see at present
    struct SavedIndicators { juce::StringArray overCandles {}, below {}; };      // their names
    const SavedIndicators& getSavedIndicators() const { return saved; }
    void restore (const SavedIndicators& indicators);
    void showSavedIndicators();                          // as far as the user's rights allow it now
    void saveShownIndicators();                          // after the user added, removed or replaced some

private:
    void indicatorChanged (const juce::String& name, bool isShownNow) override;
    void paneSelected (CFormulaBlock& pane) override { selectPane (&pane); }
    void changeRequested() override { listener.chooseIndicator(); }
    void setRangeInAllPanes (const juce::String& chosen) override;

    bool goesOverCandles (const CFormula& formula) const;
    CFormulaBlock* findIndicatorToReplace (const CFormula& formula) const;
    juce::Component* showWhereItBelongs (const std::shared_ptr<CFormula>& formula);
    juce::Component* showChosen (const std::shared_ptr<CFormula>& formula);
    CFormulaBlock* addPane (const std::shared_ptr<CFormula>& formula);
    void showBelow (size_t pane, const std::shared_ptr<CFormula>& formula);
    void removeFromCandles (const std::shared_ptr<CFormula>& formula);
    void removePane (const CFormulaBlock& pane);
    void reducePanesTo (int count);                      // the lowest ones go
    void reloadFormulas();
    juce::StringArray getNamesToSave (const std::vector<std::unique_ptr<CFormulaBlock>>& shown) const;
    void moveSavedToSuitablePanes();
    void showSavedOverCandles();
    void showSavedBelow();

    struct Preview
    {
        std::shared_ptr<CFormula> formula {};
        juce::Component* pane = nullptr;                 // that of the candles, or one below
        std::shared_ptr<CFormula> replacedFormula {};    // null: there was none
    };
    void bringBackReplaced (const Preview& ended);
    void removePreview (const Preview& ended);

    CK_MainBlock& pricePane;
    Listener& listener;
    std::vector<std::unique_ptr<CFormulaBlock>> panes;   // below the candles
    SavedIndicators saved;
    std::optional<Preview> runningPreview;
    bool isSavingPaused = false;                         // while the program, not the user, changes what is shown
};
