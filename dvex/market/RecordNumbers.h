// What the numbers in the library's records mean, as far as the exchange looks at them.
#pragma once

namespace market
{
namespace securityTypes { constexpr int index = 0, sector = 1, share = 9, bShare = 10; }     // v1::ObjInfo::type
namespace searchKinds   { constexpr int index = 0, share = 1, sector = 9900; }               // v1::ObjInfo::kind
namespace blockKinds    { constexpr int theme = 2, region = 3, industry = 4; }               // v1::stBlock::kind

// Fields that Exchange::fieldValues is asked for.
namespace fieldIds
{
constexpr int price = 33, samePrice = 40, previousClose = 34, opening = 36, highest = 37, lowest = 38, volume = 42, amount = 43;
constexpr int lastVolume = 195, soldVolume = 196, boughtVolume = 197, changeInYuan = 198, change = 199, speed = 200, amplitude = 201;
constexpr int averagePrice = 202, orderRatio = 203, volumeRatio = 205, rising = 213, falling = 214, limitUp = 216, limitDown = 217;
constexpr int change3Days = 220, change5Days = 222, change1Minute = 230, change5Minutes = 231, turnover = 256;
constexpr int pe = 258, pb = 259, circulatingValue = 260, totalValue = 261;
constexpr int mainForceNet = 289, sameMainForceNet = 1000, mainForceNet3Days = 1001, mainForceNet5Days = 1002, mainForceNet10Days = 1003;
}
} // namespace market
