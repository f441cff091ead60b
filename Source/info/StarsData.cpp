#include "info/StarsData.h"

#include <dvex/hisdyna.h>

#include "QZ_Common/Json.h"

namespace
{
constexpr int refreshInterval = 60000, strengthField = 199, forceField = 205, mostRows = 500;
constexpr std::pair<int, double CStarsData::stValue::*> liveFields[]
{
    { strengthField, &CStarsData::stValue::strength }, { forceField, &CStarsData::stValue::force }
};
}

void CStarsData::setBlock (const juce::String& newBlock, const juce::String& newDate)
{
    if (newBlock.isEmpty())
        return;
    const bool isAnother = newBlock != blockId || newDate != date;
    blockId = newBlock;
    date = newDate;
    if (isAnother)
        finish ({});
    request.ignoreAnswers();                             // what is on its way belongs to the former day or list
    pastDay.cancel();
    retry.cancel();
    retry.resetPause();                                  // pauses begin with the shortest again
    if (date.isNotEmpty())
        pastDay.ask ([block = blockId.toStdString(), day = date.toStdString()] (JsonCallback callback)
        {
            pastQuotes::getDynaWithBlockId (block, day, strengthField, std::move (callback));
        });
    else
        refresh();
    startTimer (refreshInterval);
}

void CStarsData::refresh()
{
    if (blockId.isEmpty() || date.isNotEmpty())
        return;

    retry.cancel();
    const int number = request.startNew();
    lists = {};
    for (size_t part = 0; part < lists.size(); ++part)
        askForList (part, number);
}

void CStarsData::askForList (size_t part, int number)
{
    const LabelExSort label { .blockId = blockId.toStdString(), .fieldId = liveFields[part].first, .count = mostRows };
    IBlockSort::get_once (label, toMessageThread (*this, [part, number]
        (CStarsData& self, const norvek::FullSortResponse& response, dvex::getter_indicator status)
    {
        if (! self.request.isLatest (number))
            return;
        if (status == dvex::getter_indicator::failed)
        {
            self.request.ignoreAnswers();                // one list alone says nothing
            self.retry.schedule();
            return self.fail();
        }
        self.lists[part] = IBlockSort::to_entity (response);
        if (! self.lists[0] || ! self.lists[1])
            return;

        self.retry.resetPause();
        Values sectors;
        for (size_t i = 0; i < self.lists.size(); ++i)
            for (const auto& row : *self.lists[i])
                sectors[juce::String (row.code)].*(liveFields[i].second) = row.value;
        self.finish (std::move (sectors));
    }));
}

void CStarsData::showPastDay (const juce::var& answer)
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
    finish (std::move (sectors));
}

// All zero means that there is nothing yet.
void CStarsData::finish (Values newValues)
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
    if (std::max ({ std::abs (range.strengthMax), std::abs (range.strengthMin), std::abs (range.forceMax), std::abs (range.forceMin) }) < nothing)
        values.clear();
    if (listener != nullptr)
        listener->onDataReady();
}

void CStarsData::fail()
{
    if (listener != nullptr)
        listener->onDataFailed();
}

void CStarsData::clear()
{
    finish ({});
    refresh();
}
