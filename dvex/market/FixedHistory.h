// Bars from files, in place of made-up ones: `<code>.csv` holds all days of a security, `<code>-<yyyymmdd>.csv` the minutes of one day.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace market
{
// Of a minute's prices only the close is given.
struct FixedBar { int64_t time = 0; double open = 0, high = 0, low = 0, close = 0, volume = 0, amount = 0; };

class FixedHistory
{
public:
    FixedHistory (const std::string& folder, const std::function<void (const std::string&)>& log);

    bool empty() const { return days.empty() && minutes.empty(); }
    const std::vector<FixedBar>* fixedBarsOf (std::string_view code) const;               // null: none given
    const std::map<std::string, std::vector<FixedBar>, std::less<>>& allDays() const { return days; }

    struct MinuteFile { std::string code; int64_t day = 0; std::vector<FixedBar> minutes; };
    const std::vector<MinuteFile>& minuteFiles() const { return minutes; }

private:
    std::map<std::string, std::vector<FixedBar>, std::less<>> days;
    std::vector<MinuteFile> minutes;
};

} // namespace market
