// What the numbers in the library's records mean, as far as the exchange looks at them.
#pragma once

namespace market
{
namespace securityTypes { constexpr int share = 9, bShare = 10; }                            // v1::ObjInfo::type
namespace blockKinds    { constexpr int theme = 2, region = 3, industry = 4; }               // v1::stBlock::kind

// Fields that Exchange::fieldValues is asked for.
namespace fieldIds
{
constexpr int price = 33, previousClose = 34, highest = 37, change = 199, limitUp = 216, change5Days = 222;
constexpr int pe = 258, pb = 259, totalValue = 261;
}
} // namespace market
