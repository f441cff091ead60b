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
constexpr int columns = 3, rows = 3, questionSize = 16, textGap = 4, gapBeforeDate = 15;
const auto dash = "一"_s;

enum class Tone { sign, flat, rise, fall };
struct Item { ConstantText name; double NorthAmounts::* amount; Tone tone; ConstantText explanation {}; };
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

// The colour of an amount. Some amounts always have the same colour, others are coloured by their sign.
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

juce::String textOfCount (int numShares) { return numShares > 0 ? juce::String (numShares) : dash; }
int sumOf (const std::array<int, 3>& numbers) { return numbers[0] + numbers[1] + numbers[2]; }

// Fills one part of the bar, which says how many shares rise, for instance. The number stands in this part, and its name above.
void drawBarPart (juce::Graphics& g, const BarPart& part, int numShares, juce::Rectangle<int> place, juce::Rectangle<int> placeOfName)
{
    const bool isFlat = part.fillId == skin::northbound::flatBar;
    const auto fill = getSkinColour (part.fillId), text = getSkinColour (skin::northbound::text);
    g.setColour (fill);
    g.fillRect (place);
    g.setFont (titleFont());
    g.setColour (isFlat ? text : fill);
    drawText (g, part.name, placeOfName, juce::Justification::centredBottom, false);
    g.setColour (isFlat ? text : juce::Colours::white);
    drawText (g, textOfCount (numShares), place, juce::Justification::centred, false);
}

// A bar compares how many shares have risen, stayed the same or fallen in price. Each of its three parts shows a
// number, and has a name above it. This returns how wide each part must be, so that both texts have room.
std::array<int, 3> measureTextsOfBar (const std::array<int, 3>& counts)
{
    constexpr int gapBetweenTexts = 4;
    std::array<int, 3> widths;
    for (size_t i = 0; i < counts.size(); ++i)
    {
        const int countWidth = getTextWidth (titleFont(), textOfCount (counts[i])), nameWidth = getTextWidth (titleFont(), barParts[i].name);
        widths[i] = std::max (countWidth, nameWidth) + gapBetweenTexts;
    }
    return widths;
}
}

// Divides a bar into three parts in proportion to their counts, but leaves enough room for the texts of the smaller parts.
std::array<int, 3> divideBar (int width, const std::array<int, 3>& counts, const std::array<int, 3>& textWidths)
{
    constexpr std::array equalCounts { 1, 1, 1 };
    const int total = sumOf (counts);
    if (total == 0)
        return divideBar (width, equalCounts, textWidths);
    std::array<int, 3> widths {};
    for (size_t i = 0; i < widths.size(); ++i)
        if (counts[i] > 0)
            widths[i] = std::max (width * counts[i] / total, textWidths[i]);

    auto& largest = *std::ranges::max_element (widths);
    const int widthOfOthers = sumOf (widths) - largest;
    largest = std::max (0, width - widthOfOthers);
    return widths;
}

//======================================================================================================================
class NorthCapital::NorthCapitalDetail final : public juce::Component
{
public:
    // Some amounts have a question mark, which explains them.
    NorthCapitalDetail()
    {
        for (size_t i = 0; i < std::size (items); ++i)
        {
            if (items[i].explanation.isEmpty())
                continue;
            questionMarks.try_emplace (i, items[i].explanation);
            addAndMakeVisible (questionMarks.at (i));
        }
    }

    void showAmounts (const NorthAmounts& newAmounts)
    {
        amounts = newAmounts;
        isBeforeFirstTrade = false;
        repaint();
    }

    void hideAmountsUntilFirstTrade() { isBeforeFirstTrade = true; repaint(); }

    // Each amount stands to the right of its name. Before the first trade of a day, a dash takes its place.
    void paint (juce::Graphics& g) override
    {
        g.setFont (font);
        for (size_t i = 0; i < std::size (items); ++i)
        {
            const auto& item = items[i];
            g.setColour (getSkinColour (skin::northbound::title));
            drawText (g, item.name, places[i], juce::Justification::centredLeft, false);
            if (isBeforeFirstTrade)
            {
                g.setColour (getSkinColour (skin::northbound::flat));
                drawText (g, dash, places[i], juce::Justification::centredRight, false);
            }
            else if (amounts)
            {
                const double amount = (*amounts).*item.amount;
                g.setColour (getSkinColour (colourIdOf (item.tone, amount)));
                drawText (g, formatAmount (amount), places[i], juce::Justification::centredRight, false);
            }
        }
    }

    // Places the names with their amounts, and the question marks behind the names.
    void resized() override
    {
        placeItems();
        for (auto& [i, questionMark] : questionMarks)
        {
            const int endOfName = places[i].getX() + getTextWidth (font, items[i].name);
            questionMark.setBounds (endOfName + textGap, places[i].getCentreY() - questionSize / 2, questionSize, questionSize);
        }
    }

private:
    // The width that each column needs for its names, question marks and amounts.
    std::array<int, columns> measureColumns() const
    {
        const int amountWidth = getTextWidth (font, "-9999.99万"_s);
        std::array<int, columns> widths {};
        for (size_t i = 0; i < std::size (items); ++i)
        {
            const int questionMarkWidth = items[i].explanation.isNotEmpty() ? textGap + questionSize + 2 : 0;
            const int itemWidth = getTextWidth (font, items[i].name) + questionMarkWidth + textGap + amountWidth;
            widths[i % columns] = std::max (widths[i % columns], itemWidth);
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
            if (sumOf (widths) <= getWidth())
                break;
        }
        return widths;
    }

    // Places all items in columns. Each column has the room that its texts need, and an equal part of the spare width.
    void placeItems()
    {
        const auto neededWidths = chooseFontAndMeasureColumns();
        const int spareWidth = std::max (0, getWidth() - sumOf (neededWidths));
        const int extraWidth = spareWidth / columns;
        int x = 0;
        for (size_t column = 0; column < columns; ++column)
        {
            const int width = neededWidths[column] + extraWidth;
            const int widestMargin = extraWidth / 2;
            const juce::Rectangle<int> area (x, 0, width, getHeight());
            placeColumn (column, area.reduced (std::min (width / 10, widestMargin), 0));
            x += width;
        }
    }

    // Places the items of one column below each other. The items are numbered row by row.
    void placeColumn (size_t column, juce::Rectangle<int> area)
    {
        const int rowHeight = getHeight() / rows;
        for (size_t item = column; item < places.size(); item += columns)
            places[item] = area.removeFromTop (rowHeight);
    }

    std::optional<NorthAmounts> amounts;
    bool isBeforeFirstTrade = false;                     // of a new day: yesterday's amounts are no longer shown
    juce::Font font;
    std::array<juce::Rectangle<int>, std::size (items)> places;
    std::map<size_t, QuestionComponent> questionMarks;   // by the place of their amount in items
};

//======================================================================================================================
// Foreign investors can buy and sell certain Chinese shares through Hong Kong. This panel shows for how much money
// they do so today, how much more they may buy, and how many of these shares have risen or fallen in price.
NorthCapital::NorthCapital (const PanelContext& context) : BaseComponent (context), detail (std::make_unique<NorthCapitalDetail>())
{
    // From this panel, the user can go on to the page that shows a single share. As he can't choose a share here, that
    // page shows the default one.
    params.code = DefaultStockCode;

    // The quote is the exchange's latest report on these shares, and tells how many of them have risen or fallen.
    quote.listener = this;
    addAndMakeVisible (*detail);

    // On a new trading day, the amounts of the day before no longer count.
    newDay = TradeCalendar_Mgr::getInstance()->dayBegan.subscribe ([this] { detail->hideAmountsUntilFirstTrade(); });
}

NorthCapital::~NorthCapital() = default;

// Shows what foreign investors buy and sell in Shanghai or in Shenzhen, as the settings say.
void NorthCapital::applyLayoutParams (const juce::var& settings)
{
    BaseComponent::applyLayoutParams (settings);
    if (! settings.isObject())
        return;
    const bool isShanghai = (int) settings["model"] == 0;
    channel = isShanghai ? shanghaiChannel : shenzhenChannel;
    amountUpdates = std::make_unique<NorthAmountUpdates> (*channel, [this] (const NorthAmounts& amounts) { detail->showAmounts (amounts); });
    refreshNameAndCounts();
}

// Looks up the block of shares that foreigners may trade: its name and its number of shares. Only while the panel is on
// show, it also gets the block's live quote, which tells how many of these shares rise and fall.
void NorthCapital::refreshNameAndCounts()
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

// Before the first trade of a day there are no amounts to ask for.
void NorthCapital::reloadData()
{
    refreshNameAndCounts();
    if (amountUpdates != nullptr && ! quote.isBeforeFirstTrade())
        amountUpdates->reload();
}

void NorthCapital::resized() { detail->setBounds (getLocalBounds().withTrimmedTop (getTitleHeight()).withTrimmedBottom (getSharesHeight())); }

void NorthCapital::paint (juce::Graphics& g)
{
    BaseComponent::paint (g);
    auto area = getLocalBounds();
    drawTitle (g, area.removeFromTop (getTitleHeight()));
    drawShares (g, area.removeFromBottom (getSharesHeight()));
}

// The name of the channel, and the date of its latest quote. Before the first trade of a day there is no date.
void NorthCapital::drawTitle (juce::Graphics& g, juce::Rectangle<int> area) const
{
    g.setColour (getSkinColour (skin::northbound::line));
    g.fillRect (1, area.getBottom(), getWidth() - 2, 1);
    area.removeFromLeft (area.getWidth() / 30 + 2);

    const auto title = channelName + " 北向"_s;
    g.setFont (titleFont());
    g.setColour (getSkinColour (skin::northbound::title));
    drawText (g, title, area.removeFromLeft (getTextWidth (titleFont(), title) + gapBeforeDate), juce::Justification::centredLeft, false);
    g.setColour (getSkinColour (skin::northbound::text));
    drawText (g, "日期 : "_s + toText (toDay (getQuoteOfToday().time)), area, juce::Justification::centredLeft, false);
}

// Draws a bar in three parts, which compares how many shares have risen, stayed the same or fallen in price today. The
// names of the parts stand in a row above it.
void NorthCapital::drawShares (juce::Graphics& g, juce::Rectangle<int> area) const
{
    // A line separates this area from what stands above it.
    g.setColour (getSkinColour (skin::northbound::line));
    g.fillRect (1, area.getY() + 1, getWidth() - 2, 1);

    // The bar takes the lower 4/11 of the room within the margins, and the names the rest.
    const int sideMargin = getWidth() / 30, marginBelow = area.getHeight() / 5;
    const auto room = area.withTrimmedTop (5).withTrimmedBottom (marginBelow).reduced (sideMargin, 0);
    const int barHeight = room.getHeight() * 4 / 11;
    auto bar = room.withTop (room.getBottom() - barHeight), names = room.withTrimmedBottom (barHeight);

    // A part without shares has no width. But if nothing is known yet, all three are equally wide.
    const auto counts = countShares();
    const auto widths = divideBar (bar.getWidth(), counts, measureTextsOfBar (counts));

    // From left to right, each part is cut off from the bar, and the room for its name from the row above.
    for (size_t i = 0; i < counts.size(); ++i)
    {
        const auto place = bar.removeFromLeft (widths[i]), placeOfName = names.removeFromLeft (widths[i]);
        if (widths[i] > 0)
            drawBarPart (g, barParts[i], counts[i], place, placeOfName);
    }
}

// How many of the channel's shares rise, stay and fall today. All are 0 as long as there is no quote.
std::array<int, 3> NorthCapital::countShares() const
{
    const auto quoteOfToday = getQuoteOfToday();
    const int rising = (int) quoteOfToday.rising, falling = (int) quoteOfToday.falling;
    const int unchanged = std::max (0, numShares - rising - falling);
    const bool hasQuote = quoteOfToday.time > 0;
    return { rising, hasQuote ? unchanged : 0, falling };
}
