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

// Asks the server for the news of the security. Only the answer to the latest request counts.
void InfoLandMine::reload()
{
    const int requestNumber = newsRequest.startNew();
    retry.cancel();
    if (codeOfNews.isEmpty())
        return;
    const auto onAnswer = [requestNumber] (InfoLandMine& self, const std::string&, const v1::NewsOfDays& answer)
    {
        if (self.newsRequest.isLatest (requestNumber))
            self.newsArrived (answer);
    };
    v1::QZdata_getNews (codeOfNews.toStdString(), toMessageThread (*this, onAnswer));
}

// The server has answered. An empty answer may be a failure, or the first news may still come: the request is repeated later.
void InfoLandMine::newsArrived (const v1::NewsOfDays& newsOfDays)
{
    if (newsOfDays.empty())
        return retry.schedule();
    retry.resetPause();
    news.clear();
    for (const auto& [milliseconds, articles] : newsOfDays)
    {
        const auto timeOfBar = (int64_t) (milliseconds / 1000);                  // the bar of a day has the same time, in seconds
        for (const auto& [title, link] : articles)
            news[timeOfBar].push_back ({ juce::String (title), juce::String (link) });
    }
    refresh();
}

// Marks the days on show that have news of the security. Closes the open list of a day's news if this day has no mark any more.
void InfoLandMine::refresh()
{
    const bool canHaveNews = data.getPeriod() == dayBars && ! data.getSecurity().isIndex();
    if (canHaveNews)
    {
        loadNews (data.getCode());
        placeMarks();
    }
    else
        marks.clear();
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

// Puts a flame over the bar of each day that has news.
void InfoLandMine::placeMarks()
{
    marks.clear();
    const auto flame = getEmbeddedImage (flamePicture).getBounds();
    for (int bar = data.getFirstIndex(); bar <= data.getLastIndex(); ++bar)
    {
        const auto time = data.getBarTime (bar);
        if (! news.contains (time))
            continue;
        const int centreOfBar = (int) view.getSlots().getCentre (bar - data.getFirstIndex());
        marks.push_back ({ time, flame.withCentre ({ centreOfBar, getHeight() / 2 }) });
    }
}

void InfoLandMine::resized() { refresh(); }

const InfoLandMine::Mark* InfoLandMine::findMark (juce::Point<int> position) const
{
    const auto found = std::ranges::find_if (marks, [position] (const Mark& mark) { return mark.area.expanded (1).contains (position); });
    return found != marks.end() ? &*found : nullptr;
}

bool InfoLandMine::hitTest (int x, int y) { return findMark ({ x, y }) != nullptr; }

// Draws a flame for each day with news. The flame whose list of articles is open is lit.
void InfoLandMine::paint (juce::Graphics& g)
{
    const auto flame = getEmbeddedImage (flamePicture), lit = getEmbeddedImage (litFlamePicture);
    for (const auto& mark : marks)
        g.drawImageAt (mark.time == dayOfOpenList ? lit : flame, mark.area.getX(), mark.area.getY());
}

// When the mouse comes over a mark, the list of its articles opens.
void InfoLandMine::mouseMove (const juce::MouseEvent& event)
{
    const auto* mark = findMark (event.getPosition());
    if (mark == nullptr)
        return;
    stopTimer();                                         // the timer would close the open list
    if (mark->time != dayOfOpenList)
        showList (*mark);
}

void InfoLandMine::mouseExit (const juce::MouseEvent&) { startTimer (closeDelay); }

// Closes the list of a day's news some moments after the mouse went away, unless the mouse is now on the list or on the mark of the day.
void InfoLandMine::timerCallback()
{
    const auto* markUnderMouse = findMark (getMouseXYRelative());
    const bool isOnMark = markUnderMouse != nullptr && markUnderMouse->time == dayOfOpenList;
    const bool isOnList = articleList != nullptr && articleList->getLocalBounds().contains (articleList->getMouseXYRelative());
    if (! isOnMark && ! isOnList)
        closeList();
}

// Opens the list of a day's articles below the mark of the day. If the window has no room for the whole list, the user can scroll it.
void InfoLandMine::showList (const Mark& mark)
{
    closeList();
    dayOfOpenList = mark.time;
    articleList = std::make_unique<HintInfo> (news[mark.time]);
    articleList->onChosen = [this] (const NewsItem& chosen) { openArticle (chosen); };

    auto* window = getTopLevelComponent();
    const auto corner = window->getLocalPoint (this, mark.area.getBottomLeft());
    const int width = std::min (articleList->getWidth(), window->getWidth());
    const int left = std::min (corner.x, window->getWidth() - width);
    const int height = std::min (articleList->getHeight(), window->getHeight() - corner.y);
    articleList->setBounds (left, corner.y, width, height);
    window->addAndMakeVisible (*articleList);
    repaint();
}

// The user has clicked an article in the open list. As soon as the list has handled the click, the list closes and the article opens.
void InfoLandMine::openArticle (const NewsItem& article)
{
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
