#include <dvex/bxzj.h>
#include <dvex/qzxg.h>

#include "QZ_Common/DataFeeds.h"

JsonFeed& poolStampFeed()
{
    static JsonFeed feed { qzxg::subscribe, qzxg::unsubscribe };
    return feed;
}

JsonFeed& northboundStampFeed()
{
    static JsonFeed feed { bxzj::subscribeUpdate, bxzj::unsubscribeUpdate };
    return feed;
}
