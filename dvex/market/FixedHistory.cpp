#include "FixedHistory.h"

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <fstream>

#include "Calendar.h"
#include "Parts.h"

namespace market
{
namespace
{
// Divides a line at its commas.
std::vector<std::string_view> fieldsOf (std::string_view line)
{
    std::vector<std::string_view> fields;
    while (! line.empty() && (line.back() == '\r' || line.back() == ' '))
        line.remove_suffix (1);
    for (;;)
    {
        const auto comma = line.find (',');
        fields.push_back (line.substr (0, comma));
        if (comma == std::string_view::npos)
            return fields;
        line.remove_prefix (comma + 1);
    }
}

// Reads the numbers of a line, which stand behind its day or time. false: there are more or fewer fields, or one isn't such a number.
bool readNumbers (const std::vector<std::string_view>& fields, std::initializer_list<double*> values)
{
    if (fields.size() != values.size() + 1)
        return false;
    size_t i = 1;
    for (auto* value : values)
    {
        const auto field = fields[i++];
        const auto [end, error] = std::from_chars (field.data(), field.data() + field.size(), *value);
        if (error != std::errc() || end != field.data() + field.size() || ! (*value >= 0 && *value < 1e13))
            return false;
    }
    return true;
}

// Reads a line such as "2024-05-10,10.1,10.4,10.0,10.2,51300,523260". false: it isn't a trading day with prices that can be.
bool readDay (std::string_view line, FixedBar& bar)
{
    const auto fields = fieldsOf (line);
    bar.time = parseTime (std::string (fields[0]));
    const bool isDay = bar.time != 0 && bar.time == beijingMidnight (bar.time);
    return isDay && readNumbers (fields, { &bar.open, &bar.high, &bar.low, &bar.close, &bar.volume, &bar.amount })
        && bar.low > 0 && bar.low <= std::min (bar.open, bar.close) && bar.high >= std::max (bar.open, bar.close) && bar.high < 1e5
        && isTradingDay (bar.time);
}

// Reads a line such as "10:31,10.2,1300,13260": close, volume and amount of a minute. false: it isn't one.
bool readMinute (int64_t day, std::string_view line, FixedBar& bar)
{
    const auto fields = fieldsOf (line);
    if (fields[0].size() != std::string_view ("10:31").size())
        return false;
    bar.time = parseTime (dateText (day) + " " + std::string (fields[0]) + ":00");
    return bar.time != 0 && readNumbers (fields, { &bar.close, &bar.volume, &bar.amount }) && bar.close > 0 && bar.close < 1e5;
}

struct File
{
    std::string code;
    int64_t day = 0;                      // the day whose minutes the file holds; 0: it holds days
    std::vector<FixedBar> bars;
    std::string complaint;                // for the log
};

// Reads all days or minutes of a file. Returns the numbers of lines that can't be read, as a text for the log: "3, 7, 12".
std::string readLines (std::istream& file, File& result)
{
    std::string line, unreadable;
    int unreadableLines = 0;
    for (int number = 1; std::getline (file, line); ++number)
    {
        if (number == 1 && line.starts_with ("\xef\xbb\xbf"))                    // spreadsheets begin their files with this mark
            line.erase (0, 3);
        FixedBar bar;
        const bool isReadable = result.day == 0 ? readDay (line, bar) : readMinute (result.day, line, bar);
        if (isReadable && (result.bars.empty() || bar.time > result.bars.back().time))
        {
            result.bars.push_back (bar);
            continue;
        }
        const bool isHeading = number == 1 && line.find_first_of ("0123456789") != 0;
        if (line.empty() || isHeading)
            continue;
        constexpr int mostNamed = 10;
        ++unreadableLines;
        if (unreadableLines <= mostNamed)
            unreadable += (unreadable.empty() ? "" : ", ") + std::to_string (number);
        else if (unreadableLines == mostNamed + 1)
            unreadable += " and more";
    }
    return unreadable;
}

// Reads "sh600000.csv", which holds the days of a security, or "sh600000-20240510.csv", the minutes of one day.
File readFile (const std::filesystem::path& path)
{
    File result;
    const auto name = path.stem().string();
    const auto dash = name.find ('-');
    result.code = name.substr (0, dash);
    for (auto& c : result.code)
        c = c >= 'a' && c <= 'z' ? static_cast<char> (c - 'a' + 'A') : c;
    if (dash != std::string::npos)
        result.day = parseTime (name.substr (dash + 1));
    if (dash != std::string::npos && result.day == 0)
    {
        result.complaint = "the name holds no date, file skipped";
        return result;
    }
    std::ifstream file (path);
    const auto unreadable = readLines (file, result);
    if (! file.is_open() || file.bad())
    {
        result.bars.clear();
        result.complaint = "can't be read, file skipped";
    }
    else if (result.bars.empty())
        result.complaint = "no line can be read, file skipped";
    else if (! unreadable.empty())
        result.complaint = "unreadable, out of order or on no trading day since 2010, skipped: line " + unreadable;
    return result;
}
} // namespace

// Reads all files of a folder. What is wrong with them goes to the log.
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
        if (day == 0)                                    // the file holds days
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
