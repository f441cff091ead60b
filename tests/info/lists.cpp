// Announcements and research papers.
#include "info/NewsList.h"
#include "tests/info/Info.h"

using namespace library_test;

class NewsLists : public InfoTest {};

TEST_F (NewsLists, EveryRowComesWhileOneScrolls)
{
    NewsListData data (NewsListData::Kind::announcements);
    data.request (0);
    ASSERT_TRUE (waitUntil ([&] { return data.getNumRows() == NewsListData::mostRows; }));
    for (int row = 0; row < data.getNumRows(); row += 7)
    {
        data.request (row);
        ASSERT_TRUE (waitUntil ([&] { return data.getRecord (row) != nullptr; })) << row;
    }
    for (int row = 0; row < data.getNumRows(); ++row)
        EXPECT_NE (data.getRecord (row), nullptr) << row;
    EXPECT_EQ (data.getRecord (data.getNumRows()), nullptr);
}

TEST_F (NewsLists, NoRowComesTwiceWhenSomethingIsWrittenMeanwhile)
{
    auto panel = makePanel ("GongGaoList");
    auto& view = *getChild<juce::ListBox> (*panel).getViewport();
    const auto articleAt = [&] (int row)
    {
        view.setViewPosition (0, row * 26);
        runMessageLoop (20);
        return panel->getPageState()["List"]["Article"].toString();
    };
    control ("clock 2024-05-10 16:30:00");
    panel->reloadData();
    runMessageLoop (300);
    ASSERT_TRUE (waitUntil ([&] { return articleAt (49).isNotEmpty(); })) << "with the second page, not the third";
    control ("clock 2024-05-10 16:40:00");
    EXPECT_TRUE (waitUntil ([&]
    {
        std::set<juce::String> articles;
        for (int row = 95; row < 105; ++row)
            articles.insert (articleAt (row));
        return articles.size() == 10 && ! articles.contains ({});
    }));

    // Back up in the first page, which came before the newer articles: its rows move, what is read doesn't.
    control ("next dvex::QZdata_getGongGao delay=200");
    const auto read = articleAt (20);
    const auto getRow = [&] { return view.getViewPositionY() / 26; };
    EXPECT_TRUE (waitUntil ([&] { return getRow() > 20; })) << getRow();
    EXPECT_EQ (panel->getPageState()["List"]["Article"].toString(), read);
}

TEST_F (NewsLists, AFailedRefreshKeepsTheRows)
{
    NewsListData data (NewsListData::Kind::papers);
    control ("next dvex::QZdata_getYanBao fail");
    data.request (0);
    ASSERT_TRUE (waitUntil ([&] { return data.getNumRows() > 0; })) << "the first failure is repeated";

    const auto first = data.getRecord (0)->id;
    control ("next dvex::QZdata_getYanBao fail times=2");
    data.refresh();
    data.request (0);
    runMessageLoop (300);
    ASSERT_NE (data.getRecord (0), nullptr);
    EXPECT_EQ (data.getRecord (0)->id, first);
}

TEST_F (NewsLists, NewRowsLeaveTheReaderWhereHeWas)
{
    constexpr int rowHeight = 26, top = 20;
    auto panel = makePanel ("GongGaoList");
    auto& view = *getChild<juce::ListBox> (*panel).getViewport();
    NewsListData before (NewsListData::Kind::announcements), after (NewsListData::Kind::announcements);
    before.request (0);
    ASSERT_TRUE (waitUntil ([&] { return before.getRecord (top) != nullptr && view.getViewedComponent()->getHeight() > 1000; }));
    view.setViewPosition (0, top * rowHeight);
    const auto left = panel->getPageState();

    control ("clock 2024-05-10 16:40:00");               // some companies have written meanwhile
    after.request (0);
    ASSERT_TRUE (waitUntil ([&] { return after.getRecord (top) != nullptr; }));
    int place = top;
    while (after.getRecord (place) != nullptr && after.getRecord (place)->id != before.getRecord (top)->id)
        ++place;
    ASSERT_GT (place, top);
    panel->reloadData();
    EXPECT_TRUE (waitUntil ([&] { return view.getViewPositionY() == place * rowHeight; })) << view.getViewPositionY() / rowHeight << " " << place;

    const auto back = PanelFactory::getInstance()->create ({ .componentName = "GongGaoList", .stateToRestore = left });
    back->setSize (panel->getWidth(), panel->getHeight());
    auto& same = *getChild<juce::ListBox> (*back).getViewport();
    EXPECT_TRUE (waitUntil ([&] { return same.getViewPositionY() == place * rowHeight; })) << same.getViewPositionY() / rowHeight << " " << place;

    control ("clock 2024-05-13 16:40:00");               // his article is far down now: he meets it there, and isn't carried on from it
    panel->reloadData();
    runMessageLoop (500);
    for (int row = place; row < 450; row += 40)
    {
        view.setViewPosition (0, row * rowHeight);
        runMessageLoop (200);
        EXPECT_EQ (view.getViewPositionY(), row * rowHeight);
    }
}

TEST_F (NewsLists, EmptyPanelsSayThatTheirDataCouldNotBeHad)
{
    const struct { const char *panel, *call; } cases[] { { "GongGaoList", "dvex::QZdata_getGongGao" }, { "Limitup", "ztzb::get" },
                                                         { "LimitUpBlockAnalysis", "ztzb::getList" } };
    for (const auto& [name, call] : cases)
    {
        control (std::string ("next ") + call + " fail times=50");
        auto panel = makePanel (name);
        const auto showsSomething = [&]                  // in the middle of the panel
        {
            const auto picture = panel->createComponentSnapshot ({ 250, 150, 200, 150 });
            for (int i = 0; i < picture.getWidth() * picture.getHeight(); ++i)
                if (picture.getPixelAt (i % picture.getWidth(), i / picture.getWidth()) != picture.getPixelAt (0, 0))
                    return true;
            return false;
        };
        EXPECT_FALSE (showsSomething()) << name;
        EXPECT_TRUE (waitUntil (showsSomething)) << name;
    }
}

TEST_F (NewsLists, AddressesOfArticles)
{
    const NewsListRecord article { .title = "A B", .date = "2020-06-01 15:30:00", .link = "https://web.tarnwick.test/1", .content = "10/yb/1.html" };
    EXPECT_EQ (addressOf (article, NewsListData::Kind::announcements), article.link);
    const auto address = addressOf (article, NewsListData::Kind::papers);
    EXPECT_TRUE (address.endsWith ("/info_detail/2?url=10%2Fyb%2F1.html&title=A+B&date=2020-06-01%2015%3A30%3A00")) << address;
}

TEST_F (NewsLists, NothingOfSomethingIsAFailure)
{
    const auto file = juce::File::getCurrentWorkingDirectory().getChildFile ("next.json");
    file.replaceWithText (R"({"state":true,"data":{"total":80,"list":[]}})");
    control ("next dvex::QZdata_getYanBao json=" + file.getFullPathName().toStdString());
    NewsListData data (NewsListData::Kind::papers);
    data.request (0);
    EXPECT_TRUE (waitUntil ([&] { return data.getRecord (0) != nullptr; })) << "it is asked for again";
}
