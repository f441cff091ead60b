#include "FixedHistory.h"

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <fstream>
#include <ranges>

#include "Calendar.h"
#include "Parts.h"
#include "runtime/Text.h"

namespace market
{
namespace
{
// What stands between the commas of a line. Blanks behind the last field and the line end of Windows are left out.
std::vector<std::string_view> fieldsOf (std::string_view line)
{
    std::vector<std::string_view> fields;
    line = line.substr (0, line.find_last_not_of ("\r ") + 1);
    while (true)
    {
        const auto comma = line.find (',');
        fields.push_back (line.substr (0, comma));
        if (comma == std::string_view::npos)
            return fields;
        line.remove_prefix (comma + 1);
    }
}

constexpr double impossiblePrice = 1e5, hugeNumber = 1e13;

// Reads the numbers that follow the first field of a line. Returns false if there are too many or too few, or if one is unreadable, negative or huge.
bool readNumbers (const std::vector<std::string_view>& fields, std::initializer_list<double*> values)
{
    if (fields.size() != values.size() + 1)
        return false;
    auto field = fields.begin();
    for (double* value : values)
    {
        ++field;
        const char* endOfField = field->data() + field->size();
        const auto [end, error] = std::from_chars (field->data(), endOfField, *value);
        const bool isReadable = error == std::errc() && end == endOfField;
        if (! isReadable || ! (*value >= 0 && *value < hugeNumber))
            return false;
    }
    return true;
}

// Reads a day such as "2024-05-10,10.1,10.4,10.0,10.2,51300,523260". Returns false if it can't be read, or if its prices contradict each other.
bool readDay (std::string_view line, FixedBar& bar)
{
    const auto fields = fieldsOf (line);
    bar.time = parseTime (std::string (fields[0]));
    if (! isTradingDay (bar.time) || ! readNumbers (fields, { &bar.open, &bar.high, &bar.low, &bar.close, &bar.volume, &bar.amount }))
        return false;
    const auto [lower, higher] = std::minmax (bar.open, bar.close);
    return bar.low > 0 && bar.low <= lower && higher <= bar.high && bar.high < impossiblePrice;
}

// Reads a line such as "10:31,10.2,1300,13260": close, volume and amount of a minute. Returns false if it can't be read.
bool readMinute (int64_t day, std::string_view line, FixedBar& bar)
{
    const auto fields = fieldsOf (line);
    bar.time = parseTime (dateText (day) + " " + std::string (fields[0]) + ":00");
    return bar.time != 0 && readNumbers (fields, { &bar.close, &bar.volume, &bar.amount }) && bar.close > 0 && bar.close < impossiblePrice;
}

struct File
{
    std::string code {};
    bool holdsMinutes = false;            // of one day; else it holds days
    int64_t day = 0;
    std::vector<FixedBar> bars {};
    std::vector<int> unreadableLines {};
    std::string complaint {};             // for the log
};

constexpr std::string_view byteOrderMark = "\xef\xbb\xbf";
bool startsWithDigit (std::string_view text) { return text.find_first_of ("0123456789") == 0; }

// Reads all lines of a file with prices. Returns false if the file can't be read.
bool readLines (const std::filesystem::path& path, File& file)
{
    std::ifstream stream (path);
    std::string line;
    for (int number = 1; std::getline (stream, line); ++number)
    {
        if (number == 1 && line.starts_with (byteOrderMark))
            line.erase (0, byteOrderMark.size());
        FixedBar bar;
        const bool isReadable = file.holdsMinutes ? readMinute (file.day, line, bar) : readDay (line, bar);
        const bool isInOrder = file.bars.empty() || bar.time > file.bars.back().time;
        const bool isHeading = number == 1 && ! startsWithDigit (line);
        if (isReadable && isInOrder)
            file.bars.push_back (bar);
        else if (! line.empty() && ! isHeading)
            file.unreadableLines.push_back (number);
    }
    return stream.is_open() && ! stream.bad();
}

// Numbers as a text: "3, 7, 12". Only the first ten are named.
std::string listOf (const std::vector<int>& numbers)
{
    constexpr size_t mostNamed = 10;
    std::string text;
    for (const int number : numbers | std::views::take (mostNamed))
        text += (text.empty() ? "" : ", ") + std::to_string (number);
    return numbers.size() > mostNamed ? text + " and more" : text;
}

File skippedFile (const std::filesystem::path& path, const char* reason) { return { .complaint = path.string() + ": " + reason + ", file skipped" }; }

// Reads "sh600000.csv", which holds the days of a security, or "sh600000-20240510.csv", the minutes of one day.
File readFile (const std::filesystem::path& path)
{
    File file;
    const auto name = path.stem().string();
    const auto dash = name.find ('-');
    file.code = runtime::upperCase (name.substr (0, dash));
    file.holdsMinutes = dash != std::string::npos;
    file.day = file.holdsMinutes ? parseTime (name.substr (dash + 1)) : 0;
    if (file.holdsMinutes && file.day == 0)
        return skippedFile (path, "the name holds no date");
    if (! readLines (path, file))
        return skippedFile (path, "can't be read");
    if (file.bars.empty())
        return skippedFile (path, "no line can be read");
    if (! file.unreadableLines.empty())
        file.complaint = path.string() + ": unreadable, out of order or on no trading day since 2010, skipped: line " + listOf (file.unreadableLines);
    return file;
}

// Lists the files with prices in a folder, ordered by name.
std::vector<std::filesystem::path> findFiles (const std::string& folder)
{
    std::vector<std::filesystem::path> paths;
    std::error_code error;
    for (std::filesystem::directory_iterator file (folder, error), end; ! error && file != end; file.increment (error))
        if (file->path().extension() == ".csv")
            paths.push_back (file->path());
    std::sort (paths.begin(), paths.end());
    return paths;
}
} // namespace

// Reads the prices in a folder's files. What is wrong with a file goes to the log.
FixedHistory::FixedHistory (const std::string& folder, const std::function<void (const std::string&)>& log)
{
    const auto paths = findFiles (folder);
    std::vector<File> files (paths.size());
    parallelFor (paths.size(), [&] (size_t i) { files[i] = readFile (paths[i]); });
    for (auto& file : files)
    {
        if (! file.complaint.empty())
            log (file.complaint);
        if (file.bars.empty())
            continue;
        if (file.holdsMinutes)
            minutes.push_back ({ file.code, file.day, std::move (file.bars) });
        else
            days[file.code] = std::move (file.bars);
    }
}

const std::vector<FixedBar>* FixedHistory::fixedBarsOf (std::string_view code) const
{
    const auto found = days.find (code);
    return found == days.end() ? nullptr : &found->second;
}

} // namespace market
