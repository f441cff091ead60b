// 历史表现: what a source of picks chose on which day, and how far each share rose and swung within 20, 10 or 3 trading days
// afterwards. The content of a dialog, white in both skins.
#pragma once

#include <memory>
#include <vector>

#include <dvex/qzxg.h>

#include "QZ_Common/LibraryQuestion.h"
#include "selection/ListKind.h"
#include "widgets/Calendar.h"
#include "widgets/PageNumberBar.h"
#include "widgets/Placeholders.h"
#include "widgets/RowHover.h"

// Whose picks: those of the feature indicator `indicator`, if it is set. Else `kind` decides: signalCombination means the combination `group`,
// northbound and marginTrading their pools, any other kind the pool of `fundType`, narrowed by the conditions named in `pools`.
struct PastResultsSource
{
    juce::String      indicator {};
    ListKind          kind = ListKind::fundsRevealed;
    sharePools::StrategyPool fundType = sharePools::StrategyPool::contested;
    int               group = 0;
    juce::StringArray pools {};
};

class CFormulaHistoryRecord : public juce::Component, private juce::TableListBoxModel
{
public:
    explicit CFormulaHistoryRecord (const PastResultsSource& source);
    ~CFormulaHistoryRecord() override;

    void setTip (const juce::String& text) { tip.setTipText (text); }            // what its "?" explains

    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    struct Range { Day start {}, end {}; };
    struct Row { juce::String texts[6], code; };

    int  getNumRows() override { return shownRows; }
    void paintRowBackground (juce::Graphics& g, int row, int width, int height, bool selected) override;
    void paintCell (juce::Graphics& g, int row, int columnId, int width, int height, bool selected) override;
    void cellDoubleClicked (int row, int, const juce::MouseEvent&) override { returnKeyPressed (row); }
    void returnKeyPressed (int row) override;                                    // opens the share
    void sortOrderChanged (int, bool) override { requestAnew(); }

    const Row* findRow (int row) const;                                          // on the page on show
    void addLabel (juce::Label& label);
    void calculate();
    void requestAnew();                                                          // for other days, another order or period
    void requestPage (int page);
    void turnTo (int page);
    void showPage (int page);
    void take (const juce::var& answer);
    void readRows (const juce::var& data);
    void showFailure();
    void limitDays();

    const PastResultsSource source;
    std::unique_ptr<juce::LookAndFeel> look;
    const juce::Font font;
    juce::TableListBox table;
    RowHover hover { table };
    juce::Label startLabel { {}, "起始日期"_s }, endLabel { {}, "截止日期"_s }, periodLabel { {}, "涨幅统计"_s };
    CDateBar startBar, endBar;
    CHvButton calculateButton;
    juce::ComboBox periodBox;
    CPageNumberBar pages;
    emptyData_ComponentEx emptyNotice { emptyData_ComponentEx::nothingFound };
    QuestionComponent tip { {} };

    Range confirmedDays;                                                         // no days: the latest month
    std::vector<Row> rows;                                                       // of one answer, which covers several pages
    int shownAnswer = 1, shownPage = 1, wantedPage = 1, shownRows = 0;
    bool areRowsOutdated = false;                                                // rows of other days, another order or period are on their way
    bool isFailureTold = false;                                                  // the question is repeated, the message isn't
    size_t askedPeriod = 0;                                                      // place in the list 涨幅统计
    LibraryQuestion question;

    JUCE_DECLARE_NON_COPYABLE (CFormulaHistoryRecord)
};

// Opens the window of past results and waits until it is closed.
void showPastResults (const PastResultsSource& source, const juce::String& title = "历史表现"_s, const juce::String& tip = {});
