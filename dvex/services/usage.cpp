// Usage records: kept as they come, oldest ones dropped.
#include <dvex/usage.h>

#include "runtime/Files.h"
#include "services/Service.h"

// Adds records of how the program is used to a file, and returns the answer to the program. If the file can't be
// written, the exception makes the request fail, so that the program knows that the records weren't kept.
static std::string appendToUsageFile (const std::string& records)
{
    // In bytes. A file that has grown beyond this is renamed, and a new one begins.
    constexpr size_t sizeLimit = 5'000'000;
    runtime::makeFolder ("market");
    if (! runtime::appendLine ("market/usage.txt", records, sizeLimit))
        throw std::runtime_error ("not kept");
    return json::Object { { "code", 200 } }.text();
}

// Keeps records of the pages that users opened.
void dvex::QZdata_postAccRecords (const std::vector<AccessRecord>& records, JsonCallback callback)
{
    json::Array list;
    for (const auto& record : records)
        list.add (json::Object { { "page", record.page }, { "userId", record.userId }, { "time", record.time } });
    service::answer ("dvex::QZdata_postAccRecords", service::ForLog { std::to_string (records.size()) + " records" }, std::move (callback),
                     [text = list.text()] (service::Library&) { return appendToUsageFile (text); });
}

// Keeps usage records as the program has written them. They must be a JSON array.
void dvex::QZdata_postUsage (const std::string& text, JsonCallback callback)
{
    service::answer ("dvex::QZdata_postUsage", service::ForLog { std::to_string (text.size()) + " bytes" }, std::move (callback), [text] (auto&)
    {
        return json::parse (text).IsArray() ? appendToUsageFile (text) : service::refusal (400, "使用记录格式错误");
    });
}
