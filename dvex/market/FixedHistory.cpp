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

bool readDay (std::string_view line, FixedBar& bar)
{
    const auto fields = fieldsOf (line);
    bar.time = parseTime (std::string (fields[0]));
    return bar.time != 0 && bar.time == beijingMidnight (bar.time)
        && readNumbers (fields, { &bar.open, &bar.high, &bar.low, &bar.close, &bar.volume, &bar.amount })
        && bar.low > 0 && bar.low <= std::min (bar.open, bar.close) && bar.high >= std::max (bar.open, bar.close) && bar.high < 1e5
        && isTradingDay (bar.time);
}

bool readMinute (int64_t day, std::string_view line, FixedBar& bar)
{
    const auto fields = fieldsOf (line);
    if (fields[0].size() != 5)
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

File readFile (const std::filesystem::path& path)
{
    File result;
    auto& [code, day, bars, complaint] = result;
    code = path.stem().string();
    if (const auto dash = code.find ('-'); dash != std::string::npos)
    {
        day = parseTime (code.substr (dash + 1));
        code.resize (dash);
        if (day == 0)
        {
            complaint = "the name holds no date, file skipped";
            return result;
        }
    }
    for (auto& c : code)
        c = c >= 'a' && c <= 'z' ? static_cast<char> (c - 32) : c;

    std::ifstream file (path);
    std::string line, unreadable;
    int numUnreadable = 0;
    for (int number = 1; std::getline (file, line); ++number)
    {
        if (number == 1 && line.starts_with ("\xef\xbb\xbf"))                    // spreadsheets begin their files with this mark
            line.erase (0, 3);
        FixedBar bar;
        const bool good = day == 0 ? readDay (line, bar) : readMinute (day, line, bar);
        if (good && (bars.empty() || bar.time > bars.back().time))
            bars.push_back (bar);
        else if (! line.empty() && ! (number == 1 && line.find_first_of ("0123456789") != 0))       // the first line may be a heading
        {
            constexpr int namedLines = 10;
            if (++numUnreadable <= namedLines)
                unreadable += (unreadable.empty() ? "" : ", ") + std::to_string (number);
            else if (numUnreadable == namedLines + 1)
                unreadable += " and more";
        }
    }
    if (! file.is_open() || file.bad())
    {
        bars.clear();
        complaint = "can't be read, file skipped";
    }
    else if (bars.empty())
        complaint = "no line can be read, file skipped";
    else if (! unreadable.empty())
        complaint = "unreadable, out of order or on no trading day since 2010, skipped: line " + unreadable;
    return result;
}
} // namespace

FixedHistory::FixedHistory (const std::string& folder, const std::function<void (const std::string&)>& log)
{
    std::error_code error;
    std::vector<std::filesystem::path> paths;
    for (std::filesystem::directory_iterator i (folder, error), end; ! error && i != end; i.increment (error))
        if (i->path().extension() == ".csv")
            paths.push_back (i->path());
    std::sort (paths.begin(), paths.end());

    std::vector<File> files (paths.size());
    inParts (paths.size(), [&] (size_t, size_t first, size_t last)
    {
        for (size_t i = first; i < last; ++i)
            files[i] = readFile (paths[i]);
    }, paths.size() > 20);

    for (size_t i = 0; i < files.size(); ++i)
    {
        auto& [code, day, bars, complaint] = files[i];
        if (! complaint.empty())
            log (paths[i].string() + ": " + complaint);
        if (bars.empty())
            continue;
        if (day == 0)
            days[code] = std::move (bars);
        else
            minutes.push_back ({ code, day, std::move (bars) });
    }
}

const std::vector<FixedBar>* FixedHistory::daysOf (std::string_view code) const
{
    const auto found = days.find (code);
    return found == days.end() ? nullptr : &found->second;
}

} // namespace market
