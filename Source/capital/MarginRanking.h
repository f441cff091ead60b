// 融资融券: shares and sectors by what is bought and sold on margin.
#pragma once

#include <dvex/moneyflow.h>

#include "QZ_Common/DataFeeds.h"
#include "QZ_Common/LibraryQuestion.h"
#include "RankList/ColumnTitles.h"
#include "capital/RankingPage.h"
#include "constants/Columns.h"
#include "mystock/SearchBar.h"
#include "widgets/Placeholders.h"

struct stMarginTradingType                               // what is ranked
{
    juce::String blockId {};                             // a list of shares or sectors
    juce::String memberBlock {};                         // a sector in that list: its shares are ranked in place of the list. Or empty
    bool isEmpty() const { return blockId.isEmpty(); }   // nothing is ranked
    const juce::String& getBlockToRank() const { return memberBlock.isNotEmpty() ? memberBlock : blockId; }
    bool operator== (const stMarginTradingType&) const = default;
};

class CMarginTradingData
{
public:
    CMarginTradingData (std::function<void()> onChanged, std::function<void()> onFailure);

    void request (const stMarginTradingType& wanted);    // without a list: asks for nothing
    void refresh() { question.askAgain(); }              // what there is stays until the new answer
    void clear() { figures.clear(); }                    // until the next answer
    LibraryQuestion& getQuestion() { return question; }
    bool hasFigures() const { return ! figures.empty(); }                        // also after a refresh that failed
    bool hasFiguresOf (const stMarginTradingType& block) const { return latestRequest == block && hasFigures(); }
    const stMarginTradingType& getRequest() const { return latestRequest; }

    std::vector<std::string> getCodes() const;
    std::optional<double> findFigure (const std::string& code, int fieldId) const;

private:
    static constexpr size_t numFigures = std::size (MarginSortFieldNames);

    void readFigures (const juce::var& answer);

    stMarginTradingType latestRequest;
    std::unordered_map<std::string, std::array<double, numFigures>> figures;     // NaN: missing
    std::function<void()> tellOwner;
    LibraryQuestion question;
};

class CMarginTradingViewBase final : public RankingView
{
public:
    explicit CMarginTradingViewBase (const PanelContext& context);

    void showMembersOf (const juce::String& block) override;
    void showFound (const std::vector<std::string>& codes, const juce::String& blockId) override;
    void sortByColumn (int columnId, bool descending) override;
    void prepareTitles (std::vector<stTableColumn>& columns) override;
    void reloadData() override;
    void resized() override;

private:
    std::optional<double> findFigure (const std::string& code, const std::string& columnKey) const override
    {
        return data.findFigure (code, fieldOfColumn (columnKey));
    }
    void figuresArrived();
    void figuresFailed() { loading.stopLoading(); }
    void showWhenFiguresArrive (const stMarginTradingType& wanted);
    void refresh();
    void clearFigures();
    void showRanking();

    CMarginTradingData data;
    CallbackHandle newFigures, resumptions, newDay;
    Loading_Component loading;
};

class CMarginFinancingComponent final : public RankingPage                       // panel "MarginFinancing"
{
public:
    explicit CMarginFinancingComponent (const PanelContext& context);

    void applyLayoutParams (const juce::var& settings) override;
    juce::var getPageState() const override;             // tab and sorted columns

private:
    void restoreOrder (const juce::String& blockId, const juce::var& formerState);
    void showTab (const juce::String& blockId) override;
    void layOutTopRow (juce::Rectangle<int> row) override { searchBar.setBounds (row); }
    int getTopRowHeight() const override { return 50; }

    CSearchBar searchBar;
};
