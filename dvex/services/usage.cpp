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

// The program reports which pages its users have opened. This adds the records to a file.
void dvex::QZdata_postAccRecords (const std::vector<AccessRecord>& records, JsonCallback callback)
{
    json::Array list;
    for (const auto& record : records)
        list.add (json::Object { { "page", record.page }, { "userId", record.userId }, { "time", record.time } });

    // The file is written later, on another thread. The log of all requests only gets the number of the records.
    service::answer ("dvex::QZdata_postAccRecords", service::ForLog { std::to_string (records.size()) + " records" }, std::move (callback),
                     [text = list.text()] (service::Library&) { return appendToUsageFile (text); });
}

// The program reports how it is used. This adds its records to a file, as they are.
void dvex::QZdata_postUsage (const std::string& text, JsonCallback callback)
{
    service::answer ("dvex::QZdata_postUsage", service::ForLog { std::to_string (text.size()) + " bytes" }, std::move (callback), [text] (auto&)
    {
        // The message says that the records have the wrong format.
        return json::parse (text).IsArray() ? appendToUsageFile (text) : service::refusal (400, "使用记录格式错误");
    });
}
