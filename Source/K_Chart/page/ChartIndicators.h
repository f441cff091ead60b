// The indicators of a K-line chart: those over its candles and the panes below them, the user's choice of them, and what his
// rights leave of that choice. The chart gives the panes their places.
#pragma once

#include "K_Chart/page/MainPane.h"

juce::StringArray mergeIndicators (const juce::StringArray& chosenBefore, const juce::StringArray& shown,
                                   const std::function<bool (const juce::String&)>& isHidden);

class ChartIndicators final : private CFormulaBlock::CListener
{
public:
    struct Listener                                      // the chart
    {
        virtual ~Listener() = default;
        virtual void panesChanged() = 0;                 // a pane came or went: all get new places
        virtual void indicatorsChosen() = 0;             // by the user: the choice is to be kept
        virtual void periodNeeded (int period) = 0;      // by an indicator that knows one period only
        virtual void signInNeeded (const juce::String& reason) = 0;
        virtual void chooseIndicator() = 0;                                      // for the selected pane
    };

    static constexpr int candles = -1;                                           // stands for the price pane where a pane's number is asked for

    // parent: of the panes
    ChartIndicators (CK_MainBlock& pricePane, juce::Component& parent, Listener& listener);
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
    void storeChanged();                                 // formulas were changed, renamed or deleted
    void calculateAnew() { pricePane.getData().changed.call (CGraphBasicData::barsChanged); }

    // Of a formula that is still being written. It is never part of the user's choice, and ends when anything else is shown.
    bool preview (const CFormula& formula);
    void endPreview();

    CFormulaBlock* findSelected() const;                 // null: the price pane or none
    void select (const juce::Component* pane);           // the price pane or one of getPanes(); null: none

    juce::String findValuationPanes() const override;    // how far 估值顶底 and 估值方位 look back: "1年"

    // The user's choice, also of what he may not see at present
    struct Choice { juce::StringArray overCandles {}, below {}; };
    const Choice& getChoice() const { return choice; }
    void restore (Choice formerChoice);
    void showChoice();                                   // as far as the user's rights allow it now
    void keepShownAsChoice();                            // after the user added, removed or replaced indicators

private:
    void indicatorChanged (const juce::String& name, bool isShownNow) override;
    void paneSelected (CFormulaBlock& pane) override { select (&pane); }
    void changeRequested() override { listener.chooseIndicator(); }
    void rangeChosen (const juce::String& chosen) override;

    bool goesOverCandles (const CFormula& formula) const;
    CFormulaBlock* findIndicatorToReplace (const CFormula& formula) const;
    juce::Component* showWhereItBelongs (const std::shared_ptr<CFormula>& formula);
    juce::Component* showChosen (const std::shared_ptr<CFormula>& formula);
    CFormulaBlock* addPane (const std::shared_ptr<CFormula>& formula);
    void removePane (const CFormulaBlock& pane);
    void reducePanesTo (int count);                      // the lowest ones go
    void reloadFormulas();
    juce::StringArray getChosenNames (const std::vector<std::unique_ptr<CFormulaBlock>>& shown) const;
    void giveChosenTheirOwnPanes();
    void showChoiceOverCandles();
    void showChoiceBelow();

    struct Preview
    {
        CFormulaBlock* paneBelow = nullptr;              // null: the preview is over the candles
        std::shared_ptr<CFormula> formula {};
        std::shared_ptr<CFormula> replacedFormula {};    // null: there was none
    };

    CK_MainBlock& pricePane;
    juce::Component& parent;
    Listener& listener;
    std::vector<std::unique_ptr<CFormulaBlock>> panes;   // below the candles
    Choice choice;
    std::optional<Preview> runningPreview;
    bool isUsersChoiceLocked = false;                    // while the program, not the user, changes what is shown
};
