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
constexpr int columns = 3, questionSize = 16, textGap = 4;
const auto noValue = "一"_s;

enum class Tone { sign, flat, rise, fall };
struct Item { ConstantText name; double NorthAmounts::* amount; Tone tone; ConstantText tip {}; };
constexpr Item items[]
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
}

// Widths of the three parts of a bar: how many shares rise, stay or fall. Each part is wide enough for its text, unless its count is 0.
// What this adds to small parts is taken from the largest part, which also gets what rounding has left.
std::array<int, 3> divideBar (int width, const std::array<int, 3>& counts, const std::array<int, 3>& leastWidths)
{
    const int total = counts[0] + counts[1] + counts[2];
    std::array<int, 3> widths {};
    for (size_t i = 0; i < widths.size(); ++i)
        if (total == 0 || counts[i] > 0)
            widths[i] = std::max (total == 0 ? width / 3 : (int) ((int64_t) width * counts[i] / total), leastWidths[i]);
    auto& largest = *std::ranges::max_element (widths);
    largest = std::max (0, largest + width - widths[0] - widths[1] - widths[2]);
    return widths;
}

//======================================================================================================================
class NorthCapital::NorthCapitalDetail final : public juce::Component
{
public:
    NorthCapitalDetail()
    {
        for (const auto& item : items)
            if (item.tip.isNotEmpty())
                addAndMakeVisible (*questions.emplace_back (std::make_unique<QuestionComponent> (item.tip)));
    }

    std::optional<NorthAmounts> amounts;
    bool isBeforeFirstTrade = false;                     // of a new day: yesterday's amounts are no longer shown

    void paint (juce::Graphics& g) override
    {
        g.setFont (font);
        for (size_t i = 0; i < std::size (items); ++i)
        {
            const auto& item = items[i];
            const auto area = places[i];
            g.setColour (getSkinColour (skin::northbound::title));
            drawText (g, item.name, area, juce::Justification::centredLeft, false);
            if (isBeforeFirstTrade)
            {
                g.setColour (getSkinColour (skin::northbound::flat));
                drawText (g, noValue, area, juce::Justification::centredRight, false);
            }
            else if (amounts)
            {
                const double amount = *amounts.*item.amount;
                g.setColour (getSkinColour (colourIdOf (item.tone, amount)));
                drawText (g, formatAmount (amount), area, juce::Justification::centredRight, false);
            }
        }
    }

    // Behind the names of some amounts stands a question mark, which explains them.
    void resized() override
    {
        placeItems();
        auto question = questions.begin();
        for (size_t i = 0; i < std::size (items); ++i)
            if (items[i].tip.isNotEmpty())
            {
                const int endOfName = places[i].getX() + getTextWidth (font, items[i].name);
                (*question)->setBounds (endOfName + textGap, places[i].getCentreY() - questionSize / 2, questionSize, questionSize);
                ++question;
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

    // Each column has the room that its texts need, and an equal part of what is left. On a narrow page they become smaller.
    void placeItems()
    {
        constexpr float largest = 22.0f, smallest = 14.0f;
        font = makeYaHeiFont (largest);
        auto widths = measureColumns();
        const auto getSpareWidth = [&] { return getWidth() - widths[0] - widths[1] - widths[2]; };
        for (float size = largest - 1; size >= smallest && getSpareWidth() < 0; --size)
        {
            font = makeYaHeiFont (size);
            widths = measureColumns();
        }
        const int spare = std::max (0, getSpareWidth()) / columns;               // for each column
        const int rows = ((int) places.size() + columns - 1) / columns, height = getHeight() / rows;
        int x = 0;
        for (int column = 0; column < columns; ++column)
        {
            const int width = widths[(size_t) column] + spare;
            for (size_t i = (size_t) column; i < places.size(); i += columns)
                places[i] = juce::Rectangle<int> (x, (int) i / columns * height, width, height).reduced (std::min (spare / 2, width / 10), 0);
            x += width;
        }
    }

    juce::Font font;
    std::array<juce::Rectangle<int>, std::size (items)> places;
    std::vector<std::unique_ptr<QuestionComponent>> questions;
};

//======================================================================================================================
NorthCapital::NorthCapital (const PanelContext& context) : BaseComponent (context), detail (std::make_unique<NorthCapitalDetail>())
{
    params.code = DefaultStockCode;
    quote.listener = this;
    addAndMakeVisible (*detail);
    newDay = TradeCalendar_Mgr::getInstance()->dayBegan.keep ([this]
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
    if (amounts != nullptr && ! quote.isTimeToClear())   // before the first trade there are no amounts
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
    g.setColour (getSkinColour (skin::northbound::title));
    drawText (g, title, area.removeFromLeft (getTextWidth (titleFont(), title) + 15), juce::Justification::centredLeft, false);
    const auto time = quote.isTimeToClear() ? 0 : quote.getDyna().time;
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

    struct Part { juce::String name; int fillId, nameId, count; };
    const auto dyna = quote.isTimeToClear() ? v1::Dyna() : quote.getDyna();
    const int rising = (int) dyna.rising, falling = (int) dyna.falling;
    const int flat = dyna.time > 0 ? std::max (0, numShares - rising - falling) : 0;     // without a quote (time 0), nothing is known
    const Part parts[] { { "涨"_s, skin::northbound::rise, skin::northbound::rise, rising },
                         { "平"_s, skin::northbound::flatBar, skin::northbound::text, flat },
                         { "跌"_s, skin::northbound::fall, skin::northbound::fall, falling } };
    const auto textOf = [] (const Part& part) { return part.count > 0 ? juce::String (part.count) : noValue; };
    std::array<int, 3> counts, leastWidths;
    for (size_t i = 0; i < counts.size(); ++i)
    {
        counts[i] = parts[i].count;
        leastWidths[i] = std::max (getTextWidth (titleFont(), textOf (parts[i])), getTextWidth (titleFont(), parts[i].name)) + 4;
    }

    g.setFont (titleFont());
    const auto widths = divideBar (bar.getWidth(), counts, leastWidths);
    for (size_t i = 0; i < counts.size(); ++i)
    {
        if (widths[i] == 0)
            continue;
        const auto segment = bar.removeFromLeft (widths[i]);
        g.setColour (getSkinColour (parts[i].fillId));
        g.fillRect (segment);
        g.setColour (getSkinColour (parts[i].nameId));
        drawText (g, parts[i].name, segment.withY (area.getY()).withHeight (area.getHeight()), juce::Justification::centredBottom, false);
        g.setColour (parts[i].fillId == skin::northbound::flatBar ? getSkinColour (skin::northbound::text) : juce::Colours::white);
        drawText (g, textOf (parts[i]), segment, juce::Justification::centred, false);
    }
}
