#include "info/StarsData.h"

#include <ranges>

#include <dvex/hisdyna.h>

#include "QZ_Common/Json.h"

namespace
{
constexpr int refreshInterval = 60000, strengthField = 199, forceField = 205, mostSectors = 500;

// The highest and lowest values, between which the axes of the chart run.
CStarsData::stRange findRange (const CStarsData::Values& values)
{
    if (values.empty())
        return {};
    const auto sectors = values | std::views::values;
    const auto [weakest, strongest] = std::ranges::minmax (sectors, {}, &CStarsData::stValue::strength);
    const auto [leastForce, mostForce] = std::ranges::minmax (sectors, {}, &CStarsData::stValue::force);
    return { .strengthMax = strongest.strength, .strengthMin = weakest.strength, .forceMax = mostForce.force, .forceMin = leastForce.force };
}

// Reads the price change in percent, which the chart calls strength, and the volume ratio, which it calls force.
std::optional<CStarsData::stValue> readValue (const juce::var& quote)
{
    constexpr auto priceChange = "y", volumeRatio = "af";
    if (readText (quote, priceChange).isEmpty() || readText (quote, volumeRatio).isEmpty())
        return {};
    return CStarsData::stValue { .force = readDouble (quote, volumeRatio), .strength = readDouble (quote, priceChange) };
}
}

// Shows another list of sectors (a "block"), or another day. An empty date stands for today.
void CStarsData::setBlock (const juce::String& newBlock, const juce::String& newDate)
{
    const bool isShown = newBlock == blockId && newDate == date;
    if (isShown || newBlock.isEmpty())
        return;
    blockId = newBlock;
    date = newDate;
    setValues ({});
    liveRequest.ignoreAnswers();
    liveRetry.cancel();
    liveRetry.resetPause();
    pastDayQuestion.cancel();

    const bool isPastDay = date.isNotEmpty();
    if (isPastDay)
        return askForPastDay();                          // The timer may run on: refresh does nothing for a past day.
    refresh();
    startTimer (refreshInterval);
}

// Asks for the present values: a list with the strength of all sectors, and a list with their force. Values of a past day don't change.
void CStarsData::refresh()
{
    const bool isPastDay = date.isNotEmpty();
    if (blockId.isEmpty() || isPastDay)
        return;

    liveRetry.cancel();
    liveLists.clear();
    const int requestNumber = liveRequest.startNew();
    for (const int field : { strengthField, forceField })
        askForLiveList (field, requestNumber);
}

// A chart compares the sectors of the market, such as banks. It needs two lists of them: one tells how much their
// prices have changed (strengthField), the other how much they are traded, compared with other days (forceField). This
// asks for one of the two.
void CStarsData::askForLiveList (int field, int requestNumber)
{
    const LabelExSort wantedList { .blockId = blockId.toStdString(), .fieldId = field, .count = mostSectors };
    const auto takeAnswer = [field, requestNumber] (CStarsData& data, const norvek::FullSortResponse& answer, dvex::getter_indicator status)
    {
        // Both lists may have been asked for again since. Then, only the newer answers count.
        if (! data.liveRequest.isLatest (requestNumber))
            return;
        if (status == dvex::getter_indicator::failed)
            data.liveListFailed();
        else
            data.liveListArrived (field, IBlockSort::to_entity (answer));
    };
    IBlockSort::get_once (wantedList, toMessageThread (*this, takeAnswer));
}

// Keeps the list of strengths or of forces until both are here.
void CStarsData::liveListArrived (int field, std::vector<IBlockSort::SortEntity> sectors)
{
    liveLists[field] = std::move (sectors);
    if (liveLists.contains (strengthField) && liveLists.contains (forceField))
        showLiveLists();
}

// The strength of the sectors comes in one list, their force in another. If one list fails, both are asked for again later.
void CStarsData::liveListFailed()
{
    liveRequest.ignoreAnswers();
    liveRetry.schedule();
    tellFailure();
}

// A chart compares the sectors of the market, such as banks. The server has sent two lists: the strength of each
// sector, and its force. Joins both values of each sector, and shows them in the chart.
void CStarsData::showLiveLists()
{
    // When the server fails, it is asked again after a pause, which gets longer each time. As it has answered now, the
    // next pause will be short again.
    liveRetry.resetPause();

    Values sectors;
    for (const auto& [code, strength] : liveLists[strengthField])
        sectors[juce::String (code)].strength = strength;
    for (const auto& [code, force] : liveLists[forceField])
        sectors[juce::String (code)].force = force;
    setValues (std::move (sectors));
}

// Asks for the strength and the force of the sectors on the past day.
void CStarsData::askForPastDay()
{
    const auto sendRequest = [listOfSectors = blockId.toStdString(), day = date.toStdString()] (JsonCallback takeAnswer)
    {
        pastQuotes::getDynaWithBlockId (listOfSectors, day, strengthField, std::move (takeAnswer));
    };
    pastDayQuestion.ask (sendRequest);
}

// Takes over the values of all sectors on a past day.
void CStarsData::takePastDay (const juce::var& answer)
{
    if (! answer["object"].isArray())
        return pastDayQuestion.askAgainLater();
    Values sectors;
    for (const auto& sector : readElements (answer["object"]))
    {
        const auto code = readText (sector, "stockCode");
        const auto value = readValue (readNested (sector, "object"));
        if (code.isNotEmpty() && value.has_value())
            sectors[code] = *value;
    }
    setValues (std::move (sectors));
}

// Takes over the values of all sectors. All values are zero before the first trade of the day. Such values aren't shown.
void CStarsData::setValues (Values newValues)
{
    const bool isBeforeFirstTrade = std::ranges::all_of (newValues | std::views::values, [] (const stValue& value)
    {
        return std::max (std::abs (value.strength), std::abs (value.force)) < std::numeric_limits<double>::epsilon();
    });
    values = isBeforeFirstTrade ? Values() : std::move (newValues);
    range = findRange (values);
    if (listener != nullptr)
        listener->onDataReady();
}
