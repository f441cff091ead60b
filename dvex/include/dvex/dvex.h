// The market data library: the one source of market data and account services.
#pragma once

#include <dvex/lookups.h>
#include <dvex/objects.h>
#include <dvex/records.h>
#include <dvex/status.h>
