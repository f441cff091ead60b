// Notices of the message centre. They are sent by hand, with dvexctl.
#include <dvex/xxzx.h>

#include "services/Command.h"
#include "services/Service.h"

namespace
{
service::Feed messages { "xxzx" };

// The id of the newest article that a notice of this type can open: an announcement for 公告, or else an article on sectors.
std::string newestArticleFor (const service::Library& library, const std::string& noticeType)
{
    const auto subject = noticeType == "公告" ? market::Subject::announcement : market::Subject::sectors;
    const auto newest = library.articles.latest (subject, 0, 1).articles;
    return newest.empty() ? std::string() : newest[0].id;
}

// dvexctl notice 公告 标题 内容: to whoever listens, whatever his level.
const service::Command notice { "notice", "<type> <title> <content> [<id>]", "a notice for the present user; types: 热点聚焦, 公告, 补充协议, 直播", 3,
                                [] (service::Library& library, const runtime::Arguments& words) -> json::Value
{
    const bool hasId = words.size() > 3 && ! words[3].empty();
    const auto id = hasId ? words[3] : newestArticleFor (library, words[0]);
    const auto content = json::Object { { "id", id }, { "type", words[0] }, { "title", words[1] }, { "content", words[2] } }.text();
    messages.pushToAllSubscribers (service::nodeMessage ("/message/3", content));
    return json::Object { { "sent", true }, { "id", id } };
} };
}

void xxzx::subscribe (int type, JsonCallback callback) { messages.subscribe ({ std::to_string (type) }, std::move (callback)); }
void xxzx::unsubscribe (int type) { messages.unsubscribe ({ std::to_string (type) }); }
