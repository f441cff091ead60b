// Marketing: what the menu bar, the home pop-up, the exit dialog and the permission page advertise to each user level.
#include <dvex/yxhd.h>

#include "services/Service.h"

namespace
{
constexpr const char* levelNames[] { "1", "2", "3", "4", "5", "6", "66" };
const std::string pages = "https://web.tarnwick.test/", pictures = "https://static.tarnwick.test/";

json::Value picture (const std::string& file, const std::string& page)
{
    return json::Object { { "image", pictures + file }, { "link", pages + page } };
}
}

// The entry that the menu bar shows to each user level. Level 66 has none.
void yxhd::QZdata_getDaoHang (const std::string& channel, JsonCallback callback)
{
    service::answer ("yxhd::QZdata_getDaoHang", { channel }, std::move (callback), [] (service::Library&)
    {
        json::Object answer;
        for (const std::string level : levelNames)
            answer.add (level, json::Object { { "name", level == "66" ? "" : "会员中心" }, { "link", pages + "function" } });
        return answer.text();
    });
}

// The pictures that the pop-up of the home page shows in turn, for each user level.
void yxhd::QZdata_getLunBoTu (const std::string& channel, JsonCallback callback)
{
    service::answer ("yxhd::QZdata_getLunBoTu", { channel }, std::move (callback), [] (service::Library&)
    {
        json::Object answer;
        for (const std::string level : levelNames)
            answer.add (level, json::Object { { "1", picture ("carousel/signals.png", "function?code=10141") },
                                              { "2", picture ("carousel/funds.png", "function?code=10147") },
                                              { "3", picture ("carousel/lessons.png", "live_lesson") } });
        return answer.text();
    });
}

// The picture that the exit dialog shows to each user level.
void yxhd::QZdata_getTuiChu (const std::string& channel, JsonCallback callback)
{
    service::answer ("yxhd::QZdata_getTuiChu", { channel }, std::move (callback), [] (service::Library&)
    {
        json::Object answer;
        for (const std::string level : levelNames)
            answer.add (level, json::Object { { "1", picture ("exit/goodbye.png", "dailySpecial") } });
        return answer.text();
    });
}

// Where the permission page sends a user who wants to buy one of the paid levels.
void yxhd::QZdata_getFuFei (JsonCallback callback)
{
    service::answer ("yxhd::QZdata_getFuFei", {}, std::move (callback), [] (service::Library&)
    {
        json::Object answer;
        for (const std::string tier : { "3", "4", "5" })
            answer.add (tier, json::Object { { "link", pages + "function?tier=" + tier } });
        return answer.text();
    });
}
