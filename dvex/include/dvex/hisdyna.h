// Quotes of a past trading day. `date` is "2024-05-10"; rows descend by the field.
#pragma once

#include <dvex/status.h>

namespace hisdyna
{
void getDynaWithBlockId (const std::string& blockId, const std::string& date, int fieldId, JsonCallback callback);             // sectors of a list
void getStockDynaWithBlockId (const std::string& blockId, const std::string& date, int fieldId, JsonCallback callback,
                              unsigned first, unsigned count);                   // members of a sector; `first` counts from 1
}
namespace pastQuotes = hisdyna;
