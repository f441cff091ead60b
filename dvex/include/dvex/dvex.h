// The market data library: the one source of market data and account services. Where a name is abbreviated Chinese, an English one stands
// beside it for callers: `northboundFunds` is `bxzj`.
#pragma once

#include <dvex/lifecycle.h>
#include <dvex/lookups.h>
#include <dvex/objects.h>
#include <dvex/records.h>
#include <dvex/status.h>

// One header per request family
#include <dvex/account.h>
#include <dvex/assistance.h>
#include <dvex/bxzj.h>
#include <dvex/calendar.h>
#include <dvex/cwkz.h>
#include <dvex/filter.h>
#include <dvex/hisdyna.h>
#include <dvex/http.h>
#include <dvex/jgcc.h>
#include <dvex/ldqk.h>
#include <dvex/lrcl.h>
#include <dvex/moneyflow.h>
#include <dvex/news.h>
#include <dvex/pzgx.h>
#include <dvex/qzxg.h>
#include <dvex/series.h>
#include <dvex/sso.h>
#include <dvex/ssxw.h>
#include <dvex/statistics.h>
#include <dvex/tkhd.h>
#include <dvex/usage.h>
#include <dvex/xxzx.h>
#include <dvex/yhqx.h>
#include <dvex/yjsd.h>
#include <dvex/yxhd.h>
#include <dvex/zbjkc.h>
#include <dvex/ztzb.h>
#include <dvex/zxg.h>
