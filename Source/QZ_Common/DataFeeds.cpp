#include "QZ_Common/DataFeeds.h"

#include <dvex/bxzj.h>
#include <dvex/ldqk.h>
#include <dvex/qzxg.h>

JsonFeed& poolUpdateFeed()
{
    static JsonFeed feed { sharePools::subscribe, sharePools::unsubscribe };
    return feed;
}

JsonFeed& northboundUpdateFeed()
{
    static JsonFeed feed { northboundFunds::subscribeUpdate, northboundFunds::unsubscribeUpdate };
    return feed;
}

JsonFeed& rotationFeed()
{
    static JsonFeed feed { fundRotation::subscribeUpdate, fundRotation::unsubscribeUpdate };
    return feed;
}
