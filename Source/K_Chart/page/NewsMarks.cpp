#include "K_Chart/page/NewsMarks.h"

#include "constants/Labels.h"
#include "shell/framework/FeatureWindows.h"
#include "widgets/Callback.h"
#include "widgets/Fonts.h"
#include "widgets/Images.h"
#include "widgets/SkinColourIds.h"

namespace
{
constexpr int flamePicture = 4, litFlamePicture = 5;
constexpr int narrowestList = 250, widestList = 480, rowHeight = 25, textMargins = 12, heightOfFrame = 2;
constexpr int closeDelay = 200;                          // milliseconds to get from a mark to its list
}

juce::String NewsItem::getText() const { return (isAnnouncement() ? "【公告】"_s : "【新闻】"_s) + title; }

// The articles of one day, below its flame.
class HintInfo final : public juce::Component, private juce::ListBoxModel
{
public:
    // The list is as wide as its longest title, within limits.
    explicit HintInfo (const std::vector<NewsItem>& shown) : items (shown), font (makeYaHeiFont (16.0f))
    {
        rows.setModel (this);
        rows.setRowHeight (rowHeight);
        rows.setMouseMoveSelectsRows (true);
        rows.setColour (juce::ListBox::backgroundColourId, juce::Colours::transparentBlack);
        addAndMakeVisible (rows);
        setAlwaysOnTop (true);
        int widestText = 0;
        for (const auto& item : items)
            widestText = std::max (widestText, getTextWidth (font, item.getText()));
        setSize (juce::jlimit (narrowestList, widestList, widestText + textMargins), rowHeight * (int) items.size() + heightOfFrame);
    }

    std::function<void (const NewsItem& item)> onChosen;

    void paint (juce::Graphics& g) override
    {
        g.fillAll (findColour (skin::newsHint::fill));
        g.setColour (findColour (skin::newsHint::border));
        g.drawRect (getLocalBounds());
    }

    void resized() override { rows.setBounds (getLocalBounds().reduced (1)); }

private:
    int getNumRows() override { return (int) items.size(); }

    void paintListBoxItem (int row, juce::Graphics& g, int width, int height, bool selected) override
    {
        if (row < 0 || row >= getNumRows())
            return;
        if (selected)
            g.fillAll (findColour (skin::newsHint::rowHover));
        g.setColour (findColour (selected ? skin::newsHint::textHover : skin::newsHint::text));
        g.setFont (font);
        drawText (g, items[(size_t) row].getText(), 0, 0, width, height, juce::Justification::centredLeft, true);
    }

    void listBoxItemClicked (int row, const juce::MouseEvent&) override
    {
        if (row >= 0 && row < getNumRows() && onChosen != nullptr)
            onChosen (items[(size_t) row]);
    }

    juce::MouseCursor getMouseCursorForRow (int) override { return juce::MouseCursor::PointingHandCursor; }

    std::vector<NewsItem> items;
    juce::Font font;
    juce::ListBox rows;
};

InfoLandMine::InfoLandMine (CK_Data& bars, const CK_View<CK_Data>& candles) : data (bars), view (candles) {}
InfoLandMine::~InfoLandMine() = default;

// Asks the server for the news of the security (a share, for instance) in the chart, which marks the days with news.
void InfoLandMine::reload()
{
    const int requestNumber = newsRequest.startNew();

    // If the last request has failed, it was to be repeated later. This isn't needed any more.
    retry.cancel();
    if (codeOfNews.isEmpty())
        return;

    // Only the answer to the latest request counts, because the chart may show another security by then.
    const auto onAnswer = [requestNumber] (InfoLandMine& self, const std::string&, const v1::NewsOfDays& answer)
    {
        if (self.newsRequest.isLatest (requestNumber))
            self.newsArrived (answer);
    };

    // The answer comes on another thread, and is passed on to this one unless the object is gone by then.
    v1::QZdata_getNews (codeOfNews.toStdString(), toMessageThread (*this, onAnswer));
}

// In a chart, marks show on which days there was news of the share. The server has sent its articles, sorted by days.
void InfoLandMine::newsArrived (const v1::NewsOfDays& newsOfDays)
{
    // An empty answer may be a failure, or the first news may still come. So the program asks again after a pause,
    // which grows from one empty answer to the next.
    if (newsOfDays.empty())
        return retry.schedule();
    retry.resetPause();

    news.clear();
    for (const auto& [milliseconds, articles] : newsOfDays)
    {
        // Each day has a bar in the chart, by whose time its news is found later. This time is in seconds.
        const auto timeOfBar = (int64_t) (milliseconds / 1000);
        for (const auto& [title, link] : articles)
            news[timeOfBar].push_back ({ juce::String (title), juce::String (link) });
    }
    refresh();
}

// In a chart, marks show on which days there was news of the share. This updates them when the chart shows other days
// or another share, or when the news has come.
void InfoLandMine::refresh()
{
    // The bars of the chart may also stand for weeks or hours, which have no marks. Nor has an index.
    const bool canHaveNews = data.getPeriod() == dayBars && ! data.getSecurity().isIndex();
    if (canHaveNews)
    {
        loadNews (data.getCode());
        placeMarks();
    }
    else
        marks.clear();

    // The mouse on a mark opens a list of the day's articles. The list can't stay without its mark.
    const bool isDayOfOpenListMarked = std::ranges::count (marks, dayOfOpenList, &Mark::time) > 0;
    if (! isDayOfOpenListMarked)
        closeList();
    repaint();
}

// Loads the news of a security, unless they were loaded before.
void InfoLandMine::loadNews (const juce::String& code)
{
    if (code == codeOfNews)
        return;
    codeOfNews = code;
    news.clear();
    retry.resetPause();
    reload();
}

// Puts a small flame at the top of the chart for each day with news, over the bar with the prices of this day.
void InfoLandMine::placeMarks()
{
    marks.clear();
    const auto boundsOfFlame = getEmbeddedImage (flamePicture).getBounds();
    for (int bar = data.getFirstIndex(); bar <= data.getLastIndex(); ++bar)
    {
        const auto time = data.getBarTime (bar);
        if (! news.contains (time))
            continue;

        // Slots are the places of the bars on screen, counted from the left.
        const int slot = bar - data.getFirstIndex();
        const int centreOfBar = (int) view.getSlots().getCentre (slot);
        marks.push_back ({ time, boundsOfFlame.withCentre ({ centreOfBar, getHeight() / 2 }) });
    }
}

void InfoLandMine::resized() { refresh(); }

const InfoLandMine::Mark* InfoLandMine::findMark (juce::Point<int> position) const
{
    const auto found = std::ranges::find_if (marks, [position] (const Mark& mark) { return mark.area.expanded (1).contains (position); });
    return found != marks.end() ? &*found : nullptr;
}

bool InfoLandMine::hitTest (int x, int y) { return findMark ({ x, y }) != nullptr; }

// In a chart, a flame marks each day with news of the share. The mouse on a flame opens a list of the day's articles.
// While the list is open, its flame is lit.
void InfoLandMine::paint (juce::Graphics& g)
{
    const auto flame = getEmbeddedImage (flamePicture), litFlame = getEmbeddedImage (litFlamePicture);
    for (const auto& mark : marks)
        g.drawImageAt (mark.time == dayOfOpenList ? litFlame : flame, mark.area.getX(), mark.area.getY());
}

// In a chart, a mark shows that there was news on a day. The mouse on the mark opens a list of the day's articles.
void InfoLandMine::mouseMove (const juce::MouseEvent& event)
{
    const auto* mark = findMark (event.getPosition());
    if (mark == nullptr)
        return;

    // When the mouse leaves a mark, a timer starts, which soon closes the list. But now the mouse is on a mark again.
    stopTimer();
    if (mark->time != dayOfOpenList)
        showList (*mark);
}

void InfoLandMine::mouseExit (const juce::MouseEvent&) { startTimer (closeDelay); }

// In a chart, a mark shows that there was news on a day. The mouse on the mark opens a list of the day's articles.
// This is called some moments after the mouse has left the mark, and closes the list unless the mouse is on it.
void InfoLandMine::timerCallback()
{
    // The mouse may also have come back to the mark.
    const auto* markUnderMouse = findMark (getMouseXYRelative());
    const bool isOnMark = markUnderMouse != nullptr && markUnderMouse->time == dayOfOpenList;
    const bool isOnList = articleList != nullptr && articleList->getLocalBounds().contains (articleList->getMouseXYRelative());

    // If the list stays open, the timer goes on, and this is soon called again.
    if (! isOnMark && ! isOnList)
        closeList();
}

// In a chart, a mark shows that there was news on a day. The mouse has come over this mark, so a list of the day's
// articles opens below it.
void InfoLandMine::showList (const Mark& mark)
{
    // The list of another day may be open.
    closeList();
    dayOfOpenList = mark.time;
    articleList = std::make_unique<HintInfo> (news[mark.time]);
    articleList->onChosen = [this] (const NewsItem& chosen) { openArticle (chosen); };

    // The list may reach beyond the chart, but not beyond the window. If it is too long, the user can scroll it.
    auto* window = getTopLevelComponent();
    const auto cornerBelowMark = window->getLocalPoint (this, mark.area.getBottomLeft());
    const int width = std::min (articleList->getWidth(), window->getWidth());
    const int left = std::min (cornerBelowMark.x, window->getWidth() - width);
    const int height = std::min (articleList->getHeight(), window->getHeight() - cornerBelowMark.y);
    articleList->setBounds (left, cornerBelowMark.y, width, height);
    window->addAndMakeVisible (*articleList);

    // The mark looks different while its list is open.
    repaint();
}

// The user has clicked an article in the list of a day's news, which lies over the chart. The list closes, and the
// article opens.
void InfoLandMine::openArticle (const NewsItem& article)
{
    // Closing the list deletes it, so this waits until the list has handled the click.
    // The chart may be gone by then, but the article opens all the same.
    juce::MessageManager::callAsync ([article, alive = SafePointer<InfoLandMine> (this)]
    {
        if (alive != nullptr)
            alive->closeList();
        runCallback (getFeatureWindows().showArticle, article.link, article.isAnnouncement());
    });
}

void InfoLandMine::closeList()
{
    stopTimer();
    articleList = nullptr;
    dayOfOpenList = noDay;
    repaint();
}
