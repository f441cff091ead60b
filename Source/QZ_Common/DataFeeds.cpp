#include "QZ_Common/DataFeeds.h"

#include <dvex/bxzj.h>
#include <dvex/ldqk.h>
#include <dvex/qzxg.h>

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

JsonFeed& rotationFeed()
{
    static JsonFeed feed { ldqk::subscribeUpdate, ldqk::unsubscribeUpdate };
    return feed;
}
