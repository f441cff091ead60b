// 资金流向统计: what large investors put into shares and sectors, today, over some days, or over any days of the past year.
#pragma once

#include <dvex/moneyflow.h>

#include "QZ_Common/LibraryQuestion.h"
#include "capital/RankingPage.h"
#include "mystock/SearchBar.h"
#include "widgets/Calendar.h"

struct FlowPeriod
{
    juce::String start {}, end {};                       // 20240510
    bool isSet() const { return start.isNotEmpty(); }
    bool operator== (const FlowPeriod&) const = default;
};

class CFundFlowData
{
public:
    explicit CFundFlowData (std::function<void()> onChanged);

    void request (const FlowPeriod& period, dvex::SecType type);
    void clear();
    void retry() { if (! question.isAnswered()) question.askAgain(); }
    bool isAnswered() const { return question.isAnswered(); }
    LibraryQuestion& getQuestion() { return question; }

    bool hasAny() const { return ! netByCode.empty(); }
    std::optional<double> findAmount (const std::string& code) const;

private:
    void readAmounts (const juce::var& answer);

    std::unordered_map<std::string, double> netByCode;   // yuan
    std::function<void()> tellOwner;
    LibraryQuestion question;
};

class CFundFlowView final : public RankingView
{
public:
    explicit CFundFlowView (const PanelContext& context);

    void setPeriod (const FlowPeriod& newPeriod);        // asks for its amounts, also if it was set already
    void clearPeriod();
    const FlowPeriod& getPeriod() const { return period; }

    void showMembersOf (const juce::String& blockId) override;
    void showFound (const std::vector<std::string>& codes, const juce::String& blockId) override;
    void sortByColumn (int columnId, bool descending) override;
    void prepareTitles (std::vector<stTableColumn>& columns) override;
    void reloadData() override;
    void resized() override;

private:
    std::optional<double> findFigure (const std::string& code, const std::string& columnKey) const override
    {
        return columnKey == inflowOfPeriodColumn ? periodAmounts.findAmount (code) : std::nullopt;
    }
    bool isRankedByPeriod() const;
    void askForAmountsAgainIfFailed() { if (hasFailed()) periodAmounts.retry(); }
    dvex::SecType getTypeOfRows() const { return getComponentName().contains ("_sectors") ? dvex::SecType::sectors : dvex::SecType::stocks; }
    void rankBy (int field) { constexpr bool largestFirst = true; model->prepareOrder (field, largestFirst); markSortColumn(); }
    void sortWhenAmountsArrive (bool descending);
    void sortSearchResult (int columnId, bool descending) { CQuotationViewWithResult::sortByColumn (columnId, descending); }
    void sortWholeBlock (int columnId, bool descending) { CQuotationViewBase::sortByColumn (columnId, descending); }
    void answerArrived();
    void showNewRanking();
    void listAgain();
    void scrollSidewaysToAmounts();                      // of the chosen days: the last column

    FlowPeriod period;
    CFundFlowData periodAmounts;
};

class CFundFlowListComplex final : public RankingPage    // panel "QuotationFundFlow"
{
public:
    explicit CFundFlowListComplex (const PanelContext& context);

    void applyLayoutParams (const juce::var& settings) override;
    juce::var getPageState() const override;
    void lookAndFeelChanged() override { applySkinColours(); }

private:
    void applySkinColours();
    void selectTab (const juce::String& blockId) override;                       // the tab's sectors get the period, too
    void showTab (const juce::String& blockId) override;
    void layOutTopRow (juce::Rectangle<int> row) override;
    int getTopRowHeight() const override { return 40; }
    CFundFlowView& getSectorFlows() const { return static_cast<CFundFlowView&> (getSectorList()); }
    CFundFlowView& getShareFlows() const { return static_cast<CFundFlowView&> (getShareList()); }

    void limitDays();
    void rankByChosenDays();
    void restorePeriod (const juce::var& formerState);
    void restoreLists();                                 // ends the search and the period
    void restoreDefaults();                              // also empties the search field and the days

    CSearchBar searchBar { false };
    juce::Label customTimeLabel, toLabel;
    CDateBar startDateBar { "yyyy-mm-dd" }, endDateBar { "yyyy-mm-dd" };
    CHvButton computeButton;
    CFormulaHyperlinkButton restoreLink;
    FlowPeriod period;
};
