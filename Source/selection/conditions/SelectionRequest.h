// What the exchange is asked when a selection runs: each condition is one unit, joined by "and" or "or".
#pragma once

#include <functional>

#include <dvex/records.h>
#include <dvex/status.h>

#include "QZ_Common/MessageThread.h"
#include "selection/conditions/Conditions.h"

struct SelectionRange { std::vector<std::string> blocks {}, stocks {}; };

SelectionRange resolveRange (const std::vector<v1::stBlock>& ranges);            // groups of the watch lists give their shares
std::string makeFilterText (const std::vector<st_condition>& conditions, bool allSatisfy);

class CBasicSelectStockData
{
public:
    void runFilter (SelectionRange range, std::string filterText, bool includeRiskyShares);  // answers to earlier ones are void

    const std::vector<std::string>& getResult() const { return result; }
    std::function<void()> onSelectResult, onFailure;     // after a failure the former result is still there

private:
    void takeAnswer (const std::string& questionId, const std::vector<std::string>& shares, dvex::getter_indicator status);

    bool includesRiskyShares = false;                    // with "ST" in their names
    std::vector<std::string> result;
    RequestNumber latestRequest;

    JUCE_DECLARE_WEAK_REFERENCEABLE (CBasicSelectStockData)
};
