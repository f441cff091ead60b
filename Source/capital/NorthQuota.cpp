#include "capital/NorthQuota.h"

#include "QZ_Common/Text.h"
#include "QZ_Common/TradeCalendar.h"
#include "constants/ConstantText.h"
#include "constants/Literals.h"
#include "constants/Product.h"
#include "widgets/Calendar.h"
#include "widgets/Fonts.h"
#include "widgets/LookAndFeels.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int columns = 3, rows = 3, questionSize = 16, textGap = 4;
const auto noValue = "一"_s;

enum class Tone { sign, flat, rise, fall };
struct Item { ConstantText name; double NorthAmounts::* amount; Tone tone; ConstantText tip {}; };
constexpr Item items[]                                   // row by row; the last row has only two
{
    { "今已用", &NorthAmounts::used, Tone::sign },
    { "成交额", &NorthAmounts::total, Tone::flat },
    { "净买入", &NorthAmounts::netBuy, Tone::sign, "净买入=买入成交额-卖出成交额" },
    { "今剩余", &NorthAmounts::balance, Tone::flat },
    { "买入成交额", &NorthAmounts::bought, Tone::rise },
    { "净流入", &NorthAmounts::netIn, Tone::sign, "净流入=今额度-今剩余,包含净买入金额以及已申报未成交占用资金两部分" },
    { "今额度", &NorthAmounts::limit, Tone::flat },
    { "卖出成交额", &NorthAmounts::sold, Tone::fall },
};

int colourIdOf (Tone tone, double amount)
{
    if (tone == Tone::rise || (tone == Tone::sign && amount > 0))
        return skin::northbound::rise;
    if (tone == Tone::fall || (tone == Tone::sign && amount < 0))
        return skin::northbound::fall;
    return skin::northbound::flat;
}

juce::Font titleFont() { return makeYaHeiFont (20.0f); }

// A bar compares how many shares rise, stay and fall.
struct BarPart { ConstantText name; int fillId; };
constexpr BarPart barParts[] { { "涨", skin::northbound::rise }, { "平", skin::northbound::flatBar }, { "跌", skin::northbound::fall } };

juce::String textOfCount (int numShares) { return numShares > 0 ? juce::String (numShares) : noValue; }

// Fills one part of the bar, and writes the name of the part above it and the number of shares into it.
void drawBarPart (juce::Graphics& g, const BarPart& part, int numShares, juce::Rectangle<int> place, juce::Rectangle<int> placeAbove)
{
    const bool isFlat = part.fillId == skin::northbound::flatBar;
    const auto fill = getSkinColour (part.fillId), text = getSkinColour (skin::northbound::text);
    g.setColour (fill);
    g.fillRect (place);
    g.setFont (titleFont());
    g.setColour (isFlat ? text : fill);
    drawText (g, part.name, placeAbove, juce::Justification::centredBottom, false);
    g.setColour (isFlat ? text : juce::Colours::white);
    drawText (g, textOfCount (numShares), place, juce::Justification::centred, false);
}
}

// Widths of the three parts of a bar: how many shares rise, stay or fall. Each part is wide enough for its text, unless its count is 0.
// What this adds to small parts is taken from the largest part, which also gets what rounding has left.
std::array<int, 3> divideBar (int width, const std::array<int, 3>& counts, const std::array<int, 3>& leastWidths)
{
    const int total = counts[0] + counts[1] + counts[2];
    std::array<int, 3> widths {};
    for (size_t i = 0; i < widths.size(); ++i)
    {
        if (total == 0)
            widths[i] = std::max (width / 3, leastWidths[i]);
        else if (counts[i] > 0)
            widths[i] = std::max ((int) ((int64_t) width * counts[i] / total), leastWidths[i]);
    }
    const int rest = width - widths[0] - widths[1] - widths[2];                  // below 0 if small parts were widened
    auto& largest = *std::ranges::max_element (widths);
    largest = std::max (0, largest + rest);
    return widths;
}

//======================================================================================================================
class NorthCapital::NorthCapitalDetail final : public juce::Component
{
public:
    NorthCapitalDetail()
    {
        for (size_t i = 0; i < std::size (items); ++i)
            if (items[i].tip.isNotEmpty())
            {
                questions.try_emplace (i, items[i].tip);
                addAndMakeVisible (questions.at (i));
            }
    }

    std::optional<NorthAmounts> amounts;
    bool isBeforeFirstTrade = false;                     // of a new day: yesterday's amounts are no longer shown

    void paint (juce::Graphics& g) override
    {
        g.setFont (font);
        for (size_t i = 0; i < std::size (items); ++i)
        {
            g.setColour (getSkinColour (skin::northbound::title));
            drawText (g, items[i].name, places[i], juce::Justification::centredLeft, false);
            if (isBeforeFirstTrade)
            {
                g.setColour (getSkinColour (skin::northbound::flat));
                drawText (g, noValue, places[i], juce::Justification::centredRight, false);
            }
            else if (amounts)
            {
                const double amount = (*amounts).*(items[i].amount);
                g.setColour (getSkinColour (colourIdOf (items[i].tone, amount)));
                drawText (g, formatAmount (amount), places[i], juce::Justification::centredRight, false);
            }
        }
    }

    // Behind the names of some amounts stands a question mark, which explains them.
    void resized() override
    {
        placeItems();
        for (auto& [i, question] : questions)
        {
            const int endOfName = places[i].getX() + getTextWidth (font, items[i].name);
            question.setBounds (endOfName + textGap, places[i].getCentreY() - questionSize / 2, questionSize, questionSize);
        }
    }

private:
    // The width that each column needs for its names, question marks and amounts.
    std::array<int, columns> measureColumns() const
    {
        const int amountWidth = getTextWidth (font, "-9999.99万"_s);
        std::array<int, columns> widths {};
        for (size_t i = 0; i < places.size(); ++i)
        {
            const int questionWidth = items[i].tip.isNotEmpty() ? textGap + questionSize + 2 : 0;
            widths[i % columns] = std::max (widths[i % columns], getTextWidth (font, items[i].name) + questionWidth + textGap + amountWidth);
        }
        return widths;
    }

    // Takes the largest font with which the columns fit beside each other, and returns how wide they are then.
    std::array<int, columns> chooseFontAndMeasureColumns()
    {
        constexpr int largest = 22, smallest = 14;
        std::array<int, columns> widths {};
        for (int size = largest; size >= smallest; --size)
        {
            font = makeYaHeiFont ((float) size);
            widths = measureColumns();
            if (widths[0] + widths[1] + widths[2] <= getWidth())
                break;
        }
        return widths;
    }

    // Each column has the room that its texts need, and an equal part of what is left.
    void placeItems()
    {
        const auto widths = chooseFontAndMeasureColumns();
        const int spareWidth = std::max (0, getWidth() - widths[0] - widths[1] - widths[2]) / columns;       // for each column
        const int height = getHeight() / rows;
        int x = 0;
        for (int column = 0; column < columns; ++column)
        {
            const int width = widths[(size_t) column] + spareWidth;
            const int margin = std::min (spareWidth / 2, width / 10);
            for (size_t i = (size_t) column; i < places.size(); i += columns)
            {
                const int row = (int) i / columns;
                places[i] = juce::Rectangle<int> (x, row * height, width, height).reduced (margin, 0);
            }
            x += width;
        }
    }

    juce::Font font;
    std::array<juce::Rectangle<int>, std::size (items)> places;
    std::map<size_t, QuestionComponent> questions;       // by the place of their amount in items
};

//======================================================================================================================
NorthCapital::NorthCapital (const PanelContext& context) : BaseComponent (context), detail (std::make_unique<NorthCapitalDetail>())
{
    params.code = DefaultStockCode;
    quote.listener = this;
    addAndMakeVisible (*detail);
    newDay = TradeCalendar_Mgr::getInstance()->dayBegan.subscribe ([this]
    {
        detail->isBeforeFirstTrade = true;               // until the day's first amounts come
        detail->repaint();
    });
}

NorthCapital::~NorthCapital() = default;

void NorthCapital::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    if (! settings.isObject())
        return;
    channel = (int) settings["model"] == 0 ? shanghaiChannel : shenzhenChannel;
    amounts = std::make_unique<NorthAmountData> (*channel, [this] (const NorthAmounts& newAmounts)
    {
        detail->amounts = newAmounts;
        detail->isBeforeFirstTrade = false;
        detail->repaint();
    });
    followQuote();
}

// Gets the live counts of rising and falling shares while the panel is visible.
void NorthCapital::followQuote()
{
    if (! channel)
        return;
    v1::stBlock block;
    if (v1::QZdata_GetBlockInfo (channel->blockCode, block))
    {
        channelName = juce::String (block.name);
        numShares = (int) block.members.size();
    }
    if (isVisible())
        quote.setCode (channel->blockCode);
    else
        quote.pause();
    repaint();
}

void NorthCapital::visibilityChanged() { followQuote(); }

void NorthCapital::reloadData()
{
    followQuote();
    if (amounts != nullptr && ! quote.isBeforeFirstTrade()) // before the first trade there are no amounts
        amounts->reload();
}

void NorthCapital::resized()
{
    detail->setBounds (getLocalBounds().withTrimmedTop (getTitleHeight()).withTrimmedBottom (getSharesHeight()));
}

void NorthCapital::paint (juce::Graphics& g)
{
    BaseComponent::paint (g);
    auto area = getLocalBounds();
    drawTitle (g, area.removeFromTop (getTitleHeight()));
    drawShares (g, area.removeFromBottom (getSharesHeight()));
}

void NorthCapital::drawTitle (juce::Graphics& g, juce::Rectangle<int> area) const
{
    g.setColour (getSkinColour (skin::northbound::line));
    g.fillRect (1, area.getBottom(), getWidth() - 2, 1);
    area.removeFromLeft (area.getWidth() / 30 + 2);
    g.setFont (titleFont());

    const auto title = channelName + " 北向"_s;
    const int titleWidth = getTextWidth (titleFont(), title) + 15;
    g.setColour (getSkinColour (skin::northbound::title));
    drawText (g, title, area.removeFromLeft (titleWidth), juce::Justification::centredLeft, false);
    const auto time = quote.isBeforeFirstTrade() ? 0 : quote.getLatestQuote().time; // 0 before the first trade of a day: no date is shown
    g.setColour (getSkinColour (skin::northbound::text));
    drawText (g, "日期 : "_s + toText (toDay (time)), area, juce::Justification::centredLeft, false);
}

// A bar in three parts says how many of the channel's shares rise, stay and fall. The name of each part stands above it.
void NorthCapital::drawShares (juce::Graphics& g, juce::Rectangle<int> area) const
{
    g.setColour (getSkinColour (skin::northbound::line));
    g.fillRect (1, area.getY() + 1, getWidth() - 2, 1);
    area = area.withTrimmedTop (5).withTrimmedBottom (area.getHeight() / 5).reduced (getWidth() / 30, 0);
    auto bar = area.removeFromBottom (area.getHeight() * 4 / 11);

    const auto counts = countShares();
    std::array<int, 3> leastWidths;
    for (size_t i = 0; i < counts.size(); ++i)
        leastWidths[i] = std::max (getTextWidth (titleFont(), textOfCount (counts[i])), getTextWidth (titleFont(), barParts[i].name)) + 4;
    const auto widths = divideBar (bar.getWidth(), counts, leastWidths);
    for (size_t i = 0; i < counts.size(); ++i)
    {
        if (widths[i] == 0)
            continue;
        const auto place = bar.removeFromLeft (widths[i]);
        const auto placeAbove = place.withY (area.getY()).withHeight (area.getHeight());
        drawBarPart (g, barParts[i], counts[i], place, placeAbove);
    }
}

// How many of the channel's shares rise, stay and fall today. All are 0 as long as there is no quote.
std::array<int, 3> NorthCapital::countShares() const
{
    const auto dyna = quote.isBeforeFirstTrade() ? v1::Dyna() : quote.getLatestQuote();
    const int rising = (int) dyna.rising, falling = (int) dyna.falling;
    const bool isQuoted = dyna.time > 0;
    return { rising, isQuoted ? std::max (0, numShares - rising - falling) : 0, falling };
}
