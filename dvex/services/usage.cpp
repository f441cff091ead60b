// Usage records: kept as they come, oldest ones dropped.
#include <dvex/usage.h>

#include "runtime/Files.h"
#include "services/Service.h"

// Appends usage records to a file of limited size, and returns the answer to the program. If the file can't be written, the request fails.
static std::string appendToUsageFile (const std::string& records)
{
    constexpr size_t sizeLimit = 5'000'000;              // bytes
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
