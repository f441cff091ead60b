// 智能诊股: how shares stand on the last day that is over, so that a score stays the same from one evening to the next.
// Five parts of twenty points each follow from rules that users can check on the chart and in the company's reports.
#pragma once

#include <array>
#include <map>
#include <mutex>

#include "market/Exchange.h"
#include "market/ShareFigures.h"

namespace service
{
enum Part : size_t { trend, money, volume, results, value, numParts };
constexpr int mostPointsOfPart = 20;
constexpr int unknownPoints = -1;                        // of a part of which nothing is known
constexpr int highestScoreWithRiskWarning = 50;

// What a rule found.
struct Mark
{
    std::string title, text, rule;                       // text: the figure as users read it
    int  points = 0, mostPoints = 0;
    bool isKnown = false;                                // else there are no points
};

struct Diagnosis
{
    std::string code;
    std::array<std::vector<Mark>, numParts> marks;
    std::array<int, numParts> points {};                 // or unknownPoints
    int score = -1;                                      // out of 100, by the parts that are known; -1: nothing was published, or it is too new
};

// The shares of an industry. B shares have none: each stands alone.
struct IndustryDiagnosis
{
    const Diagnosis& of (const std::string& code) const;                 // one of the members
    std::vector<Diagnosis> members;                      // the best first, then those without a score
    double medianPriceToProfit = 0;                      // of those that earn money
};

double percentOfDaysExceededByLatest (const std::vector<market::DayFigure>& ratios);

class Diagnoses
{
public:
    explicit Diagnoses (const market::Exchange& itsExchange) : exchange (itsExchange) {}

    std::shared_ptr<const IndustryDiagnosis> diagnoseWithIndustry (const std::string& code);

private:
    std::shared_ptr<const IndustryDiagnosis> latestDiagnosis (const std::string& industryCode, const std::vector<std::string>& codes);
    struct Computed { std::string dates; std::shared_ptr<const IndustryDiagnosis> industry; };

    const market::Exchange& exchange;
    std::mutex mutex;
    std::map<std::string, Computed> industries;
};
}
