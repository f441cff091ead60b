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

constexpr double impossiblePrice = 1e5, impossibleNumber = 1e13;

// Reads the numbers that follow the first field of a line. Returns false if there are more or fewer of them than `values`, or if one can't be read.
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
        const bool isNumber = error == std::errc() && end == endOfField;
        if (! isNumber || ! (*value >= 0 && *value < impossibleNumber))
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
    std::string code;
    int64_t day = 0;                      // the day whose minutes the file holds; 0: it holds days
    std::vector<FixedBar> bars;
    std::string complaint;                // for the log
};

// Reads all days or minutes of a file. Returns the numbers of the lines that can't be read, without a heading and empty lines.
std::vector<int> readLines (std::istream& stream, File& file)
{
    std::vector<int> unreadable;
    std::string line;
    for (int number = 1; std::getline (stream, line); ++number)
    {
        constexpr std::string_view markOfSpreadsheets = "\xef\xbb\xbf";         // at the beginning of their files
        if (number == 1 && line.starts_with (markOfSpreadsheets))
            line.erase (0, markOfSpreadsheets.size());
        FixedBar bar;
        const bool holdsDays = file.day == 0, isReadable = holdsDays ? readDay (line, bar) : readMinute (file.day, line, bar);
        const bool isInOrder = file.bars.empty() || bar.time > file.bars.back().time;
        const bool isHeading = number == 1 && line.find_first_of ("0123456789") != 0;
        if (isReadable && isInOrder)
            file.bars.push_back (bar);
        else if (! line.empty() && ! isHeading)
            unreadable.push_back (number);
    }
    return unreadable;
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

// Reads "sh600000.csv", which holds the days of a security, or "sh600000-20240510.csv", the minutes of one day.
File readFile (const std::filesystem::path& path)
{
    File result;
    const auto name = path.stem().string();
    const auto dash = name.find ('-');
    const bool holdsMinutes = dash != std::string::npos;
    result.code = runtime::upperCase (name.substr (0, dash));
    if (holdsMinutes)
        result.day = parseTime (name.substr (dash + 1));
    if (holdsMinutes && result.day == 0)
    {
        result.complaint = "the name holds no date, file skipped";
        return result;
    }
    std::ifstream stream (path);
    const auto unreadable = readLines (stream, result);
    if (! stream.is_open() || stream.bad())
    {
        result.bars.clear();
        result.complaint = "can't be read, file skipped";
    }
    else if (result.bars.empty())
        result.complaint = "no line can be read, file skipped";
    else if (! unreadable.empty())
        result.complaint = "unreadable, out of order or on no trading day since 2010, skipped: line " + listOf (unreadable);
    return result;
}
} // namespace

// Reads a folder's files with days and minutes that the exchange shows instead of made-up ones. What is wrong with them goes to the log.
FixedHistory::FixedHistory (const std::string& folder, const std::function<void (const std::string&)>& log)
{
    std::error_code error;
    std::vector<std::filesystem::path> paths;
    for (std::filesystem::directory_iterator i (folder, error), end; ! error && i != end; i.increment (error))
        if (i->path().extension() == ".csv")
            paths.push_back (i->path());
    std::sort (paths.begin(), paths.end());
    std::vector<File> files (paths.size());
    parallelFor (paths.size(), [&] (size_t i) { files[i] = readFile (paths[i]); });
    for (size_t i = 0; i < files.size(); ++i)
    {
        auto& [code, day, bars, complaint] = files[i];
        if (! complaint.empty())
            log (paths[i].string() + ": " + complaint);
        if (bars.empty())
            continue;
        const bool holdsDays = day == 0;                 // else the minutes of this day
        if (holdsDays)
            days[code] = std::move (bars);
        else
            minutes.push_back ({ code, day, std::move (bars) });
    }
}

const std::vector<FixedBar>* FixedHistory::fixedBarsOf (std::string_view code) const
{
    const auto found = days.find (code);
    return found == days.end() ? nullptr : &found->second;
}

} // namespace market
