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

// Adds the members of a JSON object to the record.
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

// The server counts how often a page is opened, and how long it is looked at. The opening is recorded now, the time by submitPageView.
void CBuriedPoint::startPageView (const juce::StringArray& path)
{
    page = path.joinIntoString ("-");
    startTime = getNow();

    const bool isOpeningCounted = std::ranges::none_of (uncountedPages, [&] (const auto& name) { return name == page; });
    auto* accesses = CBuriedPointMgr::getInstance();
    if (isOpeningCounted && accesses != nullptr)
        accesses->addRecord (page);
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

// Begins to measure the time that the user spends on a page.
void QZBuriedMgr::enterPage (const juce::String& page)
{
    const bool isOnTop = ! pages.empty() && pages.back().name == page;
    if (page.isEmpty() || isOnTop)
        return;
    pages.push_back ({ page, { { "kind", pageRecord }, { "page", page }, { "start", (juce::int64) getNow() } } });
}

// The page's usage record gets the present time as its end, and is stored until it can be sent.
void QZBuriedMgr::closePage (const juce::String& page)
{
    auto* openPage = find (page);
    if (openPage == nullptr)
        return;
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

// Stores a usage record that a web page has written. Texts that are too long for a record are ignored.
void QZBuriedMgr::writeRecordText (const juce::String& json)
{
    juce::NamedValueSet record;
    if (json.getNumBytesAsUTF8() <= recordTextLimit)
        setFields (record, json);
    if (! record.isEmpty())
        enqueue (std::move (record));
}

// Adds the record to a file, which has a record on each line. So the records aren't lost when the program ends.
void QZBuriedMgr::enqueue (juce::NamedValueSet record)
{
    if (! isUsageCollected())
        return;
    record.set ("user", CUserMgr::getInstance()->getUserId());
    writeInBackground ([file = getQueueFile(), line = juce::JSON::toString (makeObject (record), true).toStdString() + "\n"]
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

// Reads the records that wait to be sent. If there are too many, because the server can't be reached, the oldest are deleted.
static juce::StringArray readRecords()
{
    finishBackgroundWriting();                           // else a record could be half written
    juce::StringArray records;
    getQueueFile().readLines (records);
    records.removeEmptyStrings();

    const int numTooMany = records.size() - recordLimit;
    if (numTooMany > 0)
    {
        records.removeRange (0, numTooMany);
        deleteOldestRecords (numTooMany);
    }
    return records;
}

// Sends the records that wait in the file. When the server has taken them, they are deleted from the file.
void QZBuriedMgr::timerCallback()
{
    if (isSending)
        return;
    const auto records = readRecords();
    if (records.isEmpty())
        return;

    isSending = true;
    const auto json = "[" + records.joinIntoString (",") + "]";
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
