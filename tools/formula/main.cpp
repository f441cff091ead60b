// formula FILE CODE PERIOD: prints the outputs of a formula over a security's bars, one bar a line.
// Run it in the program's folder: there lie the formulas that others refer to, and dvex.ini.
#include "formula/FormulaRunner.h"
#include "formula/FormulaStore.h"
#include "formula/FormulaText.h"
#include "formula/kernels/MarketTime.h"

#include <dvex/dvex.h>

#include <algorithm>
#include <condition_variable>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <mutex>
#include <optional>

namespace {

constexpr std::array<std::string_view, 9> periods { "min1", "min5", "min15", "min30", "hour", "day", "week", "month", "quarter" };
constexpr auto patience = std::chrono::seconds (10);

std::optional<std::string> readFile (const char* path)
{
    std::error_code ignored;
    std::ifstream stream (path, std::ios::binary);
    if (! stream || std::filesystem::is_directory (path, ignored))
        return {};
    return std::string ((std::istreambuf_iterator<char> (stream)), std::istreambuf_iterator<char>());
}

// Every bar of a security.
std::vector<v1::HisQuote> loadBars (const std::string& code, int period, bool adjusted)
{
    struct Answer
    {
        std::mutex mutex;
        std::condition_variable arrived;
        std::vector<v1::HisQuote> bars;
        bool done = false;
    };
    const auto answer = std::make_shared<Answer>();
    IKStock::GetAllKline ({ code, period }, [answer, adjusted] (const norvek::GluedK& data, dvex::getter_indicator status)
    {
        const std::lock_guard lock (answer->mutex);
        if (status == dvex::getter_indicator::complete || status == dvex::getter_indicator::data)
            answer->bars = adjusted ? IKStock::to_former_kline (data) : IKStock::to_none_kline (data);
        answer->done = true;
        answer->arrived.notify_all();
    });
    std::unique_lock lock (answer->mutex);
    answer->arrived.wait_for (lock, patience, [&] { return answer->done; });
    return answer->bars;
}

class Printer : public CFormulaExecuter
{
public:
    explicit Printer (bool adjustBars) : adjusted (adjustBars) {}

    std::vector<v1::HisQuote> getBarSeries (const std::string& code, int period) override
    {
        auto loaded = loadBars (code, period, adjusted);
        if (bars.empty())
            bars = loaded;
        return loaded;
    }

    SecurityRecord getSecurityInfo (const std::string& code) override
    {
        SecurityRecord record { code, code, code.starts_with ("SH") ? "SH000001" : "SZ399001", 0 };
        if (v1::ObjInfo info; v1::QZdata_GetGoodsinfo (info, code, 0))
            record.name = info.name;
        for (const auto& figures : v1::QZdata_getFin ({ code }))
            record.capital = std::isfinite (figures->CirculateEquityA) ? figures->CirculateEquityA : 0;
        return record;
    }

    int64_t getTime() override { return dvex::marketTime(); }

    void onResults (const CFormula&, const CResults& results) override
    {
        printf ("%-16s", "time");
        for (const auto& result : results)
            printf (" %14s", result.line != nullptr ? (result.line->name.empty() ? "-" : result.line->name.c_str()) : "(drawing)");
        printf ("\n");
        for (size_t i = 0; i < bars.size(); ++i)
        {
            const MarketTime time (bars[i].time);
            printf ("%04d-%02d-%02d %02d:%02d", time.year, time.month, time.day, time.second / 3600, time.second / 60 % 60);
            for (const auto& result : results)
            {
                const CDataArray& series = result.line != nullptr ? *result.line->data : result.draw->series[0];
                const double value = series.getValue (static_cast<int> (i));
                if (! (std::abs (value) < DBL_MAX))
                    printf (" %14s", "--");
                else
                    printf (" %14.4f", value);
            }
            printf ("\n");
        }
    }

    const bool adjusted;
    std::vector<v1::HisQuote> bars;
};

int runFormula (const char* file, const std::string& code, int period)
{
    const auto text = readFile (file);
    if (! text)
    {
        std::cerr << file << ": can't be read\n";
        return 1;
    }
    CFormulaMgr::getInstance()->loadFile ("Formula/sysFormula.dat");
    const auto source = readFormulaText (std::filesystem::path (file).stem().string(), *text);
    if (const auto error = source.formula->checkSource(); error.isError())
    {
        std::cerr << file << ":" << error.line + source.linesAboveSource + 1 << ":" << error.column + 1 << ": error: "
                  << getFormulaMessage (error.code) << "\n";
        return 1;
    }

    if (source.dayOnly)
        source.formula->usageFlags |= CFormula::dayOnly;

    Printer printer (periods[static_cast<size_t> (period)] == "day");           // like the chart, adjusts only day bars
    printer.run (source.formula, code, period);
    if (printer.bars.empty())
        std::cerr << code << ": no bars\n";
    else if (printer.getResultCode() != 0)
        std::cerr << file << ": " << getFormulaMessage (printer.getResultCode()) << "\n";
    return printer.bars.empty() || printer.getResultCode() != 0 ? 1 : 0;
}

}

int main (int argc, char** argv)
{
    const std::string_view periodName = argc == 4 ? argv[3] : "";
    const auto period = std::find (periods.begin(), periods.end(), periodName);
    if (period == periods.end())
    {
        std::cerr << "usage: formula FILE CODE PERIOD\nPERIOD: min1 min5 min15 min30 hour day week month quarter\n";
        return 2;
    }
    dvx_init (readFile ("dvex.ini").value_or ("") + "\n[ctl]\non=0\n");         // dvexctl stays with the program that may run here
    const int result = runFormula (argv[1], argv[2], static_cast<int> (period - periods.begin()));
    dvx_fini();
    return result;
}
