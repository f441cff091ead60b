// Marketing: what the menu bar, the home pop-up, the exit dialog and the permission page advertise to each user level.
#include <dvex/yxhd.h>

#include "services/Service.h"

namespace
{
constexpr const char* levelNames[] { "1", "2", "3", "4", "5", "6", "66" };
const std::string pages = "https://web.tarnwick.test/", pictures = "https://static.tarnwick.test/";

// A picture that opens a page when it is clicked.
json::Value picture (const std::string& file, const std::string& page)
{
    return json::Object { { "image", pictures + file }, { "link", pages + page } };
}

// An answer that shows the same pictures to all users, whatever their level of membership.
std::string showToAllUsers (const std::vector<json::Value>& shownPictures)
{
    json::Object answer;
    for (const auto* level : levelNames)
        answer.add (level, service::keyedByNumber (shownPictures));
    return answer.text();
}
}

// The menu bar of the program has a link that advertises a web page. Answers with the link for each group of users, such
// as visitors, or those who have paid for a certain edition.
void marketing::QZdata_getDaoHang (const std::string& channel, JsonCallback callback)
{
    service::answer ("yxhd::QZdata_getDaoHang", service::ForLog { channel }, std::move (callback), [] (service::Library&)
    {
        json::Object answer;
        for (const std::string level : levelNames)
        {
            // The link is called "member centre". Users with the highest paid edition, level "66", get an
            // empty name, and so they see no link.
            const bool hasHighestEdition = level == "66";
            const auto* name = hasHighestEdition ? "" : "会员中心";
            answer.add (level, json::Object { { "name", name }, { "link", pages + "function" } });
        }
        return answer.text();
    });
}

// A pop-up on the home page of the program shows pictures in turn, which advertise other pages. Answers with these
// pictures, and with the page that each opens when the user clicks it.
void marketing::QZdata_getLunBoTu (const std::string& channel, JsonCallback callback)
{
    service::answer ("yxhd::QZdata_getLunBoTu", service::ForLog { channel }, std::move (callback), [] (service::Library&)
    {
        return showToAllUsers ({ picture ("carousel/signals.png", "function?code=10141"), picture ("carousel/funds.png", "function?code=10147"),
                                 picture ("carousel/lessons.png", "live_lesson") });
    });
}

// The picture that the exit dialog shows.
void marketing::QZdata_getTuiChu (const std::string& channel, JsonCallback callback)
{
    service::answer ("yxhd::QZdata_getTuiChu", service::ForLog { channel }, std::move (callback),
                     [] (service::Library&) { return showToAllUsers ({ picture ("exit/goodbye.png", "dailySpecial") }); });
}

// Where the permission page sends a user who wants to buy one of the paid levels: 3, 4 and 5.
void marketing::QZdata_getFuFei (JsonCallback callback)
{
    service::answer ("yxhd::QZdata_getFuFei", {}, std::move (callback), [] (service::Library&)
    {
        json::Object answer;
        for (const std::string level : { "3", "4", "5" })
            answer.add (level, json::Object { { "link", pages + "function?tier=" + level } });
        return answer.text();
    });
}
