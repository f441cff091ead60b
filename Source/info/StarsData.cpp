#include "info/StarsData.h"

#include <ranges>

#include <dvex/hisdyna.h>

#include "QZ_Common/Json.h"

namespace
{
constexpr int refreshInterval = 60000, strengthField = 199, forceField = 205, mostSectors = 500;

// A chart shows sectors of the stock market by two values: their strength (how much their prices have changed) and
// their force (how much is traded). Finds the highest and the lowest of each, between which the axes of the chart run.
CStarsData::stRange findRange (const CStarsData::Values& values)
{
    if (values.empty())
        return {};
    const auto sectors = values | std::views::values;
    const auto [weakest, strongest] = std::ranges::minmax (sectors, {}, &CStarsData::stValue::strength);
    const auto [leastForce, mostForce] = std::ranges::minmax (sectors, {}, &CStarsData::stValue::force);
    return { .strengthMax = strongest.strength, .strengthMin = weakest.strength, .forceMax = mostForce.force, .forceMin = leastForce.force };
}

// Reads the two values by which a chart shows a sector of the stock market. Its strength is the change of its price in
// percent, and its force the volume ratio: how much is traded, compared with the days before.
std::optional<CStarsData::stValue> readValue (const juce::var& quote)
{
    // The server's names of the two values. If one is missing, the chart doesn't show the sector.
    constexpr auto priceChange = "y", volumeRatio = "af";
    if (readText (quote, priceChange).isEmpty() || readText (quote, volumeRatio).isEmpty())
        return {};
    return CStarsData::stValue { .force = readDouble (quote, volumeRatio), .strength = readDouble (quote, priceChange) };
}
}

// A chart shows the values of all sectors in a list (a block). Loads those of another list, or of another day. An empty
// date stands for today.
void CStarsData::setBlock (const juce::String& newBlock, const juce::String& newDate)
{
    const bool isShown = newBlock == blockId && newDate == date;
    if (isShown || newBlock.isEmpty())
        return;
    blockId = newBlock;
    date = newDate;

    // Drops the former values, and all questions that were asked for them.
    setValues ({});
    liveRequest.ignoreAnswers();
    liveRetry.cancel();
    liveRetry.resetPause();
    pastDayQuestion.cancel();

    // The values of a past day don't change, so they are loaded once. If the timer still runs, it does nothing.
    const bool isPastDay = date.isNotEmpty();
    if (isPastDay)
        return askForPastDay();

    // Those of today are loaded again and again.
    refresh();
    startTimer (refreshInterval);
}

// Loads today's values of all sectors in a chart. They come in two lists: the strength of each sector (the change of
// its price), and its force (how much is traded). Values of a past day don't change, and aren't loaded again.
void CStarsData::refresh()
{
    const bool isPastDay = date.isNotEmpty();
    if (blockId.isEmpty() || isPastDay)
        return;

    // Drops what belongs to an earlier request. Answers to it no longer count, as they have another number.
    liveRetry.cancel();
    liveLists.clear();
    const int requestNumber = liveRequest.startNew();

    for (const int field : { strengthField, forceField })
        askForLiveList (field, requestNumber);
}

// A chart compares the sectors of the market, such as banks. It needs two lists of them: one tells how much their
// prices have changed (strengthField), the other how much they are traded (forceField). This asks for one of the two.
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

// A chart compares the sectors of the market, such as banks. It needs two lists of them: one tells how much their
// prices have changed (strengthField), the other how much they are traded (forceField). One of the two has come.
void CStarsData::liveListArrived (int field, std::vector<IBlockSort::SortEntity> sectors)
{
    liveLists[field] = std::move (sectors);

    // The chart can only show both together.
    if (liveLists.contains (strengthField) && liveLists.contains (forceField))
        showLiveLists();
}

// A chart needs two lists of values, which are loaded at the same time. One of them couldn't be loaded. Both are asked
// for again after a pause.
void CStarsData::liveListFailed()
{
    // The other list may still come, but no longer counts.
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

// A chart compares the sectors of the market, such as banks. Asks the server for their values on a past day.
void CStarsData::askForPastDay()
{
    // This function is called again later if the server fails.
    const auto sendRequest = [listOfSectors = blockId.toStdString(), day = date.toStdString()] (JsonCallback takeAnswer)
    {
        // The answer has all values of each sector. strengthField only tells by which of them the sectors are sorted.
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

// Takes over new values of all sectors, and tells the chart that shows them.
void CStarsData::setValues (Values newValues)
{
    // Before the first trade of the day, all values are zero. Then the chart stays empty.
    const auto isZero = [] (const stValue& value)
    {
        return std::max (std::abs (value.strength), std::abs (value.force)) < std::numeric_limits<double>::epsilon();
    };
    const bool isBeforeFirstTrade = std::ranges::all_of (newValues | std::views::values, isZero);
    values = isBeforeFirstTrade ? Values() : std::move (newValues);

    range = findRange (values);
    if (listener != nullptr)
        listener->onDataReady();
}
