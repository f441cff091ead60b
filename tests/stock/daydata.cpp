// Trades and prices that come in any order, and the page that the user looks at meanwhile.
#include <gtest/gtest.h>

#include "stock/DayData.h"

namespace
{
constexpr int64_t nineThirty = 1715304600;               // 2024-05-10 in Beijing

std::vector<v1::Tick> makeTicks (int from, int to, double price = 10, int step = 3)
{
    std::vector<v1::Tick> ticks;
    for (int i = from; i < to; ++i)
        ticks.push_back ({ .code = "SH600000", .time = nineThirty + i * step, .price = price, .volume = 100 });
    return ticks;
}

std::pair<int, int> shown (const DayData& data) { return { data.shownRows.getFirst(), data.shownRows.getEnd() - 1 }; }
using Range = std::pair<int, int>;
}

TEST (DayData, FollowsTheNewestTradeUntilTheUserPagesUp)
{
    CTick_Data data;
    data.mergeTicks (makeTicks (0, 100));
    data.shownRows.setRowsPerPage (20);                            // two rows stay empty
    EXPECT_EQ (shown (data), Range (82, 99));
    data.mergeTicks (makeTicks (100, 105));
    EXPECT_EQ (shown (data), Range (87, 104));

    EXPECT_TRUE (data.shownRows.pageUp());
    EXPECT_EQ (shown (data), Range (67, 86));
    data.mergeTicks (makeTicks (105, 108));
    EXPECT_EQ (shown (data), Range (67, 86)) << "a page stays";

    EXPECT_TRUE (data.shownRows.pageDown());
    EXPECT_EQ (shown (data), Range (87, 106)) << "the next whole page";
    EXPECT_TRUE (data.shownRows.pageDown());
    EXPECT_EQ (shown (data), Range (90, 107));
    EXPECT_FALSE (data.shownRows.pageDown());

    while (data.shownRows.pageUp()) {}
    EXPECT_EQ (shown (data), Range (0, 19));
    data.shownRows.setRowsPerPage (10);
    EXPECT_EQ (shown (data), Range (10, 19)) << "the last trade stays on show";

    while (data.shownRows.pageDown()) {}
    data.shownRows.setRowsPerPage (3);
    EXPECT_EQ (shown (data), Range (105, 107)) << "no room to leave any empty";

    data.mergeTicks (makeTicks (108, 119));
    data.shownRows.setRowsPerPage (20);
    while (data.shownRows.pageUp()) {}
    for (int page = 0; page < 5; ++page)
        data.shownRows.pageDown();
    EXPECT_EQ (shown (data), Range (100, 118)) << "none is left out between two pages";
    data.mergeTicks (makeTicks (119, 125));
    EXPECT_EQ (shown (data), Range (107, 124)) << "the end was on show";

    CTick_Data morning;
    morning.shownRows.setRowsPerPage (20);
    morning.mergeTicks (makeTicks (0, 20));
    morning.shownRows.pageUp();
    morning.mergeTicks (makeTicks (20, 22));
    EXPECT_EQ (shown (morning), Range (0, 19)) << "the first trades were asked for, though the newest stood below them";
}

TEST (DayData, EarlierTradesSlideInUnnoticed)
{
    CTick_Data data;
    data.shownRows.setRowsPerPage (20);
    data.mergeTicks (makeTicks (1000, 1200));
    data.mergeTicks (makeTicks (0, 1000));
    EXPECT_EQ (shown (data), Range (1182, 1199));

    CTick_Data paged;
    paged.shownRows.setRowsPerPage (20);
    paged.mergeTicks (makeTicks (1000, 1200));
    paged.shownRows.pageUp();
    const auto top = paged.getTrades()[static_cast<size_t> (paged.shownRows.getFirst())].time;
    paged.mergeTicks (makeTicks (0, 1000));
    EXPECT_EQ (paged.getTrades()[static_cast<size_t> (paged.shownRows.getFirst())].time, top);
}

TEST (DayData, ABatchReplacesWhatLiesBetweenItsEnds)
{
    // During a lost connection: 40 trades were missed, and the library sends the newest ones again.
    CTick_Data data;
    auto all = makeTicks (0, 200);
    data.mergeTicks ({ all.begin(), all.begin() + 100 });
    data.mergeTicks ({ all.begin() + 140, all.end() });
    data.mergeTicks ({ all.begin() + 80, all.begin() + 150 });
    ASSERT_EQ (data.getTrades().size(), 200);
    for (size_t i = 0; i < all.size(); ++i)
        EXPECT_EQ (data.getTrades()[i].time, all[i].time);

    data.mergeTicks (makeTicks (50, 60, 11));
    EXPECT_EQ (data.getTrades().size(), 200);
    EXPECT_EQ (data.getTrades()[55].price, 11);
    EXPECT_EQ (data.getTrades()[60].price, 10);

    auto nextDay = makeTicks (0, 3);
    for (auto& tick : nextDay)
        tick.time += 86400;
    data.mergeTicks (nextDay);
    EXPECT_EQ (data.getTrades().size(), 3);
}

TEST (DayData, PricesInAnyOrder)
{
    CTickGraph_Data data;
    data.shownRows.setRowsPerPage (12);
    std::vector<v1::stPriVol> records;
    for (int i = 29; i >= 0; --i)
        records.push_back ({ .price = 10 + i * 0.01, .buy = 100, .sell = 200 });
    data.setPriceVolume (records);
    EXPECT_EQ (shown (data), Range (20, 29)) << "the highest prices";
    EXPECT_NEAR (data.getLevels()[0].price, 10, 1e-9);
    EXPECT_NEAR (data.getPercentOfDay (data.getLevels()[0]), 100.0 / 30, 1e-9);

    data.shownRows.pageUp();
    EXPECT_EQ (shown (data), Range (8, 19));
    data.setPriceVolume ({ { .price = 9.99, .buy = 100 } });
    EXPECT_EQ (shown (data), Range (9, 20)) << "the same prices as before";

    // 10.29 isn't exactly a number of hundredths in binary.
    data.setPriceVolume ({ { .price = 10.29, .buy = 700, .sell = 0 } });
    EXPECT_EQ (data.getLevels().size(), 31);
    EXPECT_EQ (data.getLevels().back().total, 700);
    EXPECT_EQ (data.getMaxVolume(), 700);
}
