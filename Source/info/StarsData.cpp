#include "info/StarsData.h"

#include <dvex/hisdyna.h>

#include "QZ_Common/Json.h"

namespace
{
constexpr int refreshInterval = 60000, strengthField = 199, forceField = 205, mostRows = 500;
constexpr int liveFields[] { strengthField, forceField };
}

void CStarsData::setBlock (const juce::String& newBlock, const juce::String& newDate)
{
    if (newBlock.isEmpty())
        return;

    const bool hasChanged = newBlock != blockId || newDate != date;
    blockId = newBlock;
    date = newDate;
    if (hasChanged)
        setValues ({});

    // Answers that are on their way belong to the former day or list.
    request.ignoreAnswers();
    pastDay.cancel();
    retry.cancel();
    retry.resetPause();

    const bool isPastDay = date.isNotEmpty();
    if (isPastDay)
        pastDay.ask ([block = blockId.toStdString(), day = date.toStdString()] (JsonCallback callback)
        {
            pastQuotes::getDynaWithBlockId (block, day, strengthField, std::move (callback));
        });
    else
        refresh();
    startTimer (refreshInterval);
}

// Asks for the present values: a list with the strength of all sectors, and a list with their force. Values of a past day don't change.
void CStarsData::refresh()
{
    const bool isPastDay = date.isNotEmpty();
    if (blockId.isEmpty() || isPastDay)
        return;

    retry.cancel();
    const int number = request.startNew();
    lists = {};
    for (size_t part = 0; part < lists.size(); ++part)
        askForLiveList (part, number);
}

// Asks for one of the two lists. When both are here, their values are joined by the sectors' codes.
void CStarsData::askForLiveList (size_t part, int number)
{
    const LabelExSort label { .blockId = blockId.toStdString(), .fieldId = liveFields[part], .count = mostRows };
    IBlockSort::get_once (label, toMessageThread (*this, [part, number]
        (CStarsData& self, const norvek::FullSortResponse& response, dvex::getter_indicator status)
    {
        if (! self.request.isLatest (number))
            return;
        if (status == dvex::getter_indicator::failed)
        {
            self.request.ignoreAnswers();                // the other list is of no use alone
            self.retry.schedule();
            return self.tellFailure();
        }

        self.lists[part] = IBlockSort::to_entity (response);
        const auto& [strengths, forces] = self.lists;    // in the order of liveFields
        if (! strengths || ! forces)
            return;

        self.retry.resetPause();
        Values sectors;
        for (const auto& row : *strengths)
            sectors[juce::String (row.code)].strength = row.value;
        for (const auto& row : *forces)
            sectors[juce::String (row.code)].force = row.value;
        self.setValues (std::move (sectors));
    }));
}

// The server's answer with all sectors of a past day. Sectors without both values are left out.
void CStarsData::takePastDay (const juce::var& answer)
{
    if (! answer["object"].isArray())
        return pastDay.askAgainLater();

    Values sectors;
    for (const auto& row : readElements (answer["object"]))
    {
        const auto code = readText (row, "stockCode");
        const auto quote = readNested (row, "object");
        constexpr auto strengthKey = "y", forceKey = "af";       // change in percent, volume ratio
        if (code.isNotEmpty() && readText (quote, strengthKey).isNotEmpty() && readText (quote, forceKey).isNotEmpty())
            sectors[code] = { .force = readDouble (quote, forceKey), .strength = readDouble (quote, strengthKey) };
    }
    setValues (std::move (sectors));
}

// Takes over the values of all sectors and finds their highest and lowest, between which the axes run. If all values are zero, nothing
// was traded yet: then there are no values.
void CStarsData::setValues (Values newValues)
{
    values = std::move (newValues);
    range = {};
    if (! values.empty())
    {
        const auto& first = values.begin()->second;
        range = { first.strength, first.strength, first.force, first.force };
    }
    for (const auto& [code, value] : values)
    {
        range.strengthMax = std::max (range.strengthMax, value.strength);
        range.strengthMin = std::min (range.strengthMin, value.strength);
        range.forceMax = std::max (range.forceMax, value.force);
        range.forceMin = std::min (range.forceMin, value.force);
    }

    constexpr double nothing = std::numeric_limits<double>::epsilon();
    const double largest = std::max ({ std::abs (range.strengthMax), std::abs (range.strengthMin),
                                       std::abs (range.forceMax), std::abs (range.forceMin) });
    const bool areAllZero = largest < nothing;
    if (areAllZero)
        values.clear();
    if (listener != nullptr)
        listener->onDataReady();
}

void CStarsData::tellFailure()
{
    if (listener != nullptr)
        listener->onDataFailed();
}

void CStarsData::clear()
{
    setValues ({});
    refresh();
}
