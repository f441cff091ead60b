// 历史表现: what a source of picks chose on which day, and how far each share rose and swung within 20, 10 or 3 trading days
// afterwards. The content of a dialog, white in both skins.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include <dvex/qzxg.h>

#include "QZ_Common/LibraryQuestion.h"
#include "selection/ListKind.h"
#include "widgets/Calendar.h"
#include "widgets/PageNumberBar.h"
#include "widgets/Placeholders.h"
#include "widgets/RowHover.h"

// Whose picks: those of a feature indicator, of a pool that may be narrowed by conditions, or of what `kind` says: northbound, marginTrading,
// or signalCombination with the number of its combination.
struct PastResultsSource
{
    juce::String      indicator {};
    std::optional<sharePools::StrategyPool> pool {};
    juce::StringArray conditions {};
    ListKind          kind = ListKind::fundsRevealed;
    int               combination = 0;
};

class CFormulaHistoryRecord : public juce::Component, private juce::TableListBoxModel
{
public:
    explicit CFormulaHistoryRecord (const PastResultsSource& source);
    ~CFormulaHistoryRecord() override;

    void setTip (const juce::String& text) { questionMark.setTipText (text); }   // what the "?" explains

    void paint (juce::Graphics& g) override;
    void resized() override;

private:
    struct Range { Day start {}, end {}; };
    struct Row { juce::String texts[6], code; };

    int  getNumRows() override;
    void paintRowBackground (juce::Graphics& g, int row, int width, int height, bool selected) override;
    void paintCell (juce::Graphics& g, int row, int columnId, int width, int height, bool selected) override;
    void cellDoubleClicked (int row, int, const juce::MouseEvent&) override { returnKeyPressed (row); }
    void returnKeyPressed (int row) override;                                    // opens the share
    void sortOrderChanged (int, bool) override { requestFirstPage(); }

    const Row* findRecord (int row);
    juce::AttributedString describeSource() const;
    void calculate();
    void requestFirstPage();
    void requestPage (int page);
    void turnTo (int page);
    void showPage (int page);
    void showAnswer (const juce::var& answer);
    void showPeriodInTitles();
    void showDaysOfAnswer (const juce::var& data);
    void showResultCount (int count);
    void readRows (const juce::var& data);
    Row  makeRow (int number, const juce::var& pick) const;
    void showFailure();
    void limitDays();

    const PastResultsSource source;
    std::unique_ptr<juce::LookAndFeel> look;
    const juce::Font font;
    juce::TableListBox table;
    RowHover hover { table };
    juce::Label startLabel { {}, "起始日期"_s }, endLabel { {}, "截止日期"_s }, periodLabel { {}, "涨幅统计"_s };
    CDateBar startField, endField;
    CHvButton calculateButton;
    juce::ComboBox periodBox;
    CPageNumberBar pageBar;
    emptyData_ComponentEx emptyNotice { emptyData_ComponentEx::nothingFound };
    QuestionComponent questionMark { {} };

    Range requestedDays;                                                         // no days: the latest month
    std::vector<Row> rows;                                                       // of one batch, which covers several pages
    std::optional<int> loadedBatch;                                              // its number; none once the user wants other days, order or period
    int shownPage = 1, requestedPage = 1;
    size_t gainPeriod = 0;                                                       // place in the list 涨幅统计
    bool isFailureTold = false;                                                  // the question is repeated, the message isn't
    LibraryQuestion question;

    JUCE_DECLARE_NON_COPYABLE (CFormulaHistoryRecord)
};

void showPastResults (const PastResultsSource& source, const juce::String& title = "历史表现"_s, const juce::String& tip = {});
