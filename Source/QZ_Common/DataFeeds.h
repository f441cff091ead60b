// The subscriptions that several folders listen to.
#pragma once

#include "QZ_Common/DataFeed.h"

JsonFeed& poolUpdateFeed();                              // qzxg: /celue/<node>, the pool of this node has a newer version
JsonFeed& northboundUpdateFeed();                        // bxzj: /celue/beixiang, with day and minute
JsonFeed& rotationFeed();                                // ldqk: /ldqk/zijin_bs, there are newer results
