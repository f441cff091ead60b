// How shares stand on the last day that is over: five parts of twenty points each, given by rules that a reader can check on the chart and in the
// company's reports. So a score stays the same from one evening to the next.
#pragma once

#include <array>
#include <map>
#include <mutex>

#include "market/Exchange.h"

namespace service
{
enum Part : size_t { trend, money, volume, results, value, numParts };
inline constexpr int pointsOfPart = 20, mostOfWarned = 50;              // mostOfWarned: the highest score of a share with a risk warning

// What a rule found. No points where the figure isn't known; `text` is the figure as users read it.
struct Mark { std::string title, text, rule; int points = 0, most = 0; bool isKnown = false; };

struct Diagnosis
{
    std::string code;
    std::array<std::vector<Mark>, numParts> marks;
    std::array<int, numParts> points {};                 // -1: nothing is known of this part
    int score = -1;                                      // out of 100, by the parts that are known; -1: its company hasn't published anything, or it is too new
};

struct IndustryDiagnosis
{
    std::vector<Diagnosis> members;                      // the best first, then those without a score
    double usualRatio = 0;                               // the median of price to profit, of those that earn money

    const Diagnosis* find (const std::string& code) const;
};

class Diagnoses
{
public:
    explicit Diagnoses (const market::Exchange& itsExchange) : exchange (itsExchange) {}

    std::shared_ptr<const IndustryDiagnosis> of (const std::string& code);               // of the share's industry, computed once a day; B shares have none and stand alone

private:
    struct Known { std::string day; std::shared_ptr<const IndustryDiagnosis> diagnosis; };

    const market::Exchange& exchange;
    std::mutex mutex;
    std::map<std::string, Known> industries;
};

std::string periodText (const v1::Financial& figures);   // "2026年前三季度"
}
