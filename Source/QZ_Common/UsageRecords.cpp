#include "QZ_Common/UsageRecords.h"

#include "QZ_Common/Analytics.h"
#include "QZ_Common/Files.h"
#include "QZ_Common/Json.h"
#include "QZ_Common/MessageThread.h"
#include "QZ_Common/UserManager.h"
#include "constants/Servers.h"
#include "platform/paths/Paths.h"

JUCE_IMPLEMENT_SINGLETON (CBuriedPointMgr)
JUCE_IMPLEMENT_SINGLETON (QZBuriedMgr)

namespace
{
enum RecordKind { pageRecord = 1, stockRecord = 2 };

constexpr int sendInterval = 60000, recordLimit = 1000, recordTextLimit = 16 * 1024;

// Dialogs whose opening isn't counted like that of a page.
constexpr ConstantText uncountedPages[] = { "活动-退出营销页", "注册引导-弹框浏览量" };

int64_t getNow() { return juce::Time::currentTimeMillis() / 1000; }

juce::File getQueueFile() { return platform::fileInRunFolder ("UserCustom/qz.temp"); }

// A usage record notes how the program was used, for instance how long a page was open. Web pages add more to it: they
// send a JSON object, whose members are taken over here.
void setFields (juce::NamedValueSet& record, const juce::String& json)
{
    const auto content = parseJson (json);
    if (auto* fields = content.getDynamicObject())
        for (auto& field : fields->getProperties())
            record.set (field.name, field.value);
}

void setStock (juce::NamedValueSet& record, const StockText& stock) { record.set ("code", stock.code); record.set ("name", stock.name); }

void track (const juce::String& event, const juce::NamedValueSet& properties)
{
    if (auto* analytics = Analytics::getInstance())
        analytics->track (event, properties);
}
}

bool isUsageCollected() { return getServerHost (ServerHost::analytics).isNotEmpty(); }

CBuriedPoint::CBuriedPoint (const juce::StringArray& path)
{
    if (! path.isEmpty())
        startPageView (path);
}

void CBuriedPoint::changePage (const juce::StringArray& path) { submitPageView(); startPageView (path); }

// The user has opened a page. The server counts how often that happens, and how long he looks at the page.
// The opening is recorded now, and the time by submitPageView. `path` has the titles that lead to the page.
void CBuriedPoint::startPageView (const juce::StringArray& path)
{
    page = path.joinIntoString ("-");
    startTime = getNow();

    // Some dialogs count as pages, but only the time that they are open is recorded.
    const bool isOpeningCounted = std::ranges::none_of (uncountedPages, [&] (const auto& name) { return name == page; });
    auto* recordsOfOpenings = CBuriedPointMgr::getInstance();
    if (isOpeningCounted && recordsOfOpenings != nullptr)
        recordsOfOpenings->addRecord (page);
}

void CBuriedPoint::submitPageView()
{
    if (auto* records = QZBuriedMgr::getInstance(); records != nullptr && page.isNotEmpty())
        records->recordPageView (page, startTime);
    page.clear();
}

void CBuriedPointMgr::addRecord (const juce::String& pageName)
{
    if (pageName.isNotEmpty() && isUsageCollected())
        records.push_back ({ pageName.toStdString(), CUserMgr::getInstance()->getUserId().toStdString(), getNow() });
}

// Sends the records of which pages the user has opened since the last time.
void CBuriedPointMgr::timerCallback()
{
    if (! records.empty())
        dvex::QZdata_postAccRecords (records, [] (auto&&...) {});
    records.clear();
}

QZBuriedMgr::~QZBuriedMgr()
{
    endAllVisits();                                      // which stores their records in the background
    finishBackgroundWriting();
    clearSingletonInstance();
}

void QZBuriedMgr::start()
{
    if (! isTimerRunning() && isUsageCollected())
        startTimer (sendInterval);
}

// Finds the record of an open page. If the page is open several times, this is the latest record.
QZBuriedMgr::OpenPage* QZBuriedMgr::find (const juce::String& page)
{
    const auto found = std::find_if (pages.rbegin(), pages.rend(), [&] (auto& open) { return open.name == page; });
    return found != pages.rend() ? &*found : nullptr;
}

// The user has opened a page. This begins a usage record, which will tell how long he has stayed there.
void QZBuriedMgr::enterPage (const juce::String& page)
{
    // `pages` has the records of all open pages. The page that was opened last is on top, at the end of the list.
    const bool isOnTop = ! pages.empty() && pages.back().name == page;
    if (page.isEmpty() || isOnTop)
        return;
    pages.push_back ({ page, { { "kind", pageRecord }, { "page", page }, { "start", (juce::int64) getNow() } } });
}

// The user has left a page. Its usage record, which tells how long he was there, gets the present time as its end.
// The record is then stored until it can be sent to the server.
void QZBuriedMgr::closePage (const juce::String& page)
{
    auto* openPage = find (page);
    if (openPage == nullptr)
        return;

    // The record is copied first, because openPage points into the list from which the page is removed.
    auto record = openPage->fields;
    const auto index = openPage - pages.data();
    pages.erase (pages.begin() + index);

    record.set ("end", (juce::int64) getNow());
    enqueue (std::move (record));
}

void QZBuriedMgr::leavePage()
{
    if (! pages.empty())
        closePage (juce::String (pages.back().name));
}

void QZBuriedMgr::endAllVisits()
{
    while (! pages.empty())
        leavePage();
}

void QZBuriedMgr::updatePage (const juce::String& page, const juce::String& json)
{
    if (auto* open = find (page))
        setFields (open->fields, json);
}

void QZBuriedMgr::endPage (const juce::String& page, const juce::String& json) { updatePage (page, json); closePage (page); }

// The usage records of all open pages name this share.
void QZBuriedMgr::setStockInfo (const StockText& stock)
{
    for (auto& open : pages)
        setStock (open.fields, stock);
}

// The usage record of the page names the share that it shows.
void QZBuriedMgr::setPageStockInfo (const juce::String& page, const StockText& stock)
{
    if (auto* open = find (page))
        setStock (open->fields, stock);
}

// The user has opened a share from a list or watch-list group.
void QZBuriedMgr::recordStockOpened (const juce::String& group, const StockText& stock)
{
    if (group.isNotEmpty())
        enqueue ({ { "kind", stockRecord }, { "page", group }, { "start", (juce::int64) getNow() }, { "code", stock.code }, { "name", stock.name } });
}

void QZBuriedMgr::recordPageView (const juce::String& page, int64_t startTime)
{
    enqueue ({ { "kind", pageRecord }, { "page", page }, { "start", (juce::int64) startTime }, { "end", (juce::int64) getNow() } });
}

// A web page has written a usage record, a JSON object that notes how the page was used. It is stored here.
void QZBuriedMgr::writeRecordText (const juce::String& json)
{
    juce::NamedValueSet record;

    // A text that is too long is ignored: the record stays empty.
    if (json.getNumBytesAsUTF8() <= recordTextLimit)
        setFields (record, json);
    if (! record.isEmpty())
        enqueue (std::move (record));
}

// A usage record notes how the program was used. It waits in a file until it can be sent to the server, so that it
// isn't lost when the program ends.
void QZBuriedMgr::enqueue (juce::NamedValueSet record)
{
    if (! isUsageCollected())
        return;
    record.set ("user", CUserMgr::getInstance()->getUserId());

    // The file has a record on each line.
    constexpr bool onOneLine = true;
    writeInBackground ([file = getQueueFile(), line = juce::JSON::toString (makeObject (record), onOneLine).toStdString() + "\n"]
    {
        file.getParentDirectory().createDirectory();
        file.appendData (line.data(), line.size());
    });
}

// Deletes the oldest records from the file.
static void deleteOldestRecords (int count)
{
    writeInBackground ([file = getQueueFile(), count]
    {
        juce::StringArray records;
        file.readLines (records);
        records.removeEmptyStrings();
        records.removeRange (0, count);
        replaceFile (file, records.isEmpty() ? juce::String() : records.joinIntoString ("\n") + "\n");
    });
}

// Usage records tell the server which pages the user looks at. Reads those that wait in a file to be sent.
// If there are too many, because the server can't be reached, the oldest are deleted.
static juce::StringArray readRecords()
{
    // Records are written in the background. Without this, the last one could be half written.
    finishBackgroundWriting();
    juce::StringArray records;
    getQueueFile().readLines (records);
    records.removeEmptyStrings();

    // The oldest records come first. They are removed from the result and from the file.
    const int numTooMany = records.size() - recordLimit;
    if (numTooMany > 0)
    {
        records.removeRange (0, numTooMany);
        deleteOldestRecords (numTooMany);
    }
    return records;
}

// Once a minute, this sends the usage records, which tell the server what pages the user looks at. They wait in a file.
void QZBuriedMgr::timerCallback()
{
    if (isSending)
        return;
    const auto records = readRecords();
    if (records.isEmpty())
        return;

    // Each record is a JSON object. All of them are sent as one JSON array.
    isSending = true;
    const auto json = "[" + records.joinIntoString (",") + "]";

    // Once the server has taken the records, they are deleted from the file. Newer ones may have been added by then.
    const auto takeAnswer = [this, numSent = records.size()] (auto&, const std::string& answer, const std::string&, auto status)
    {
        isSending = false;
        if (isAccepted (parseJson (answer), status))
            deleteOldestRecords (numSent);
    };
    dvex::QZdata_postUsage (json.toStdString(), toMessageThread (*this, takeAnswer));
}

void reportPageView (const juce::String& page) { track ("General_PageView", { { "page_name", page } }); }

void reportElementClick (const ElementClick& click)
{
    track ("General_ElementClick", { { "page_name", click.page }, { "first_module", click.firstModule }, { "second_module", click.secondModule },
                                     { "element_name", click.element } });
}

void trackAdClick (const AdClick& click)
{
    track ("Ad_Click", { { "ad_title", click.title }, { "ad_position", click.position }, { "ad_type", click.type },
                         { "source_page", click.sourcePage }, { "ad_position_number", click.number } });
}

void reportClick (const juce::String& event, const juce::StringArray& entrance)
{
    track ("pcClick", { { "event_name", event }, { "entrance", entrance.joinIntoString ("-") } });
}
