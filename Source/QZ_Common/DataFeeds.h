// The subscriptions that several folders listen to.
#pragma once

#include <string>

#include "QZ_Common/DataFeed.h"

using JsonFeed = DataFeed<std::string, std::string>;

JsonFeed& poolStampFeed();                               // qzxg: /celue/<node>, the pool of this node has a newer version
JsonFeed& northboundStampFeed();                         // bxzj: /celue/beixiang, with day and minute
JsonFeed& rotationFeed();                                // ldqk: /ldqk/zijin_bs, there are newer results
