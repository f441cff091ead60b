#include "QZ_Common/DataFeeds.h"

#include <dvex/ldqk.h>

JsonFeed& rotationFeed()
{
    static JsonFeed feed { ldqk::subscribeUpdate, ldqk::unsubscribeUpdate };
    return feed;
}
