#include "Listings.h"

#include <algorithm>
#include <optional>
#include <unordered_map>

#include "runtime/Text.h"

namespace market
{
namespace
{
// By the first letter of their reading: the characters in names of this exchange and of the program's functions.
// Characters that are missing have no initial, so new names may need more of them.
struct Letter { char letter; const char* characters; };

constexpr Letter letters[] = {
    { 'A', "奥安澳阿" },
    { 'B', "保冰别包北半博变备宝币报播板柏波泵版玻白百箔胞舶表边邦部靶" },
    { 'C', "产传储充出创厂厨参场城处存宠川床彩成抽持操春晨材村楚池测磁程穿舱船茨菜诚超车辰采长" },
    { 'D', "东代低动叠地多大导带店德戴打断氮点独电短端第蛋达迪道鼎" },
    { 'E', "尔恩耳" },
    { 'F', "丰付份仿伏分发复孚富封峰帆幅废房方服氟福粉纺肥费辅钒防非风飞" },
    { 'G', "个光公冈冠功古告固国工广感改杠果格桂概港甘硅管肝股谷购贵轨钙钢钴革高" },
    { 'H', "互化华合和回宏弘徽恒慧换核毫汇汉沪河浩海湖环禾红航货辉黄黑" },
    { 'J', "交京件价佳具军减加及吉嘉圾坚基境家居巨建技据捷教旧景晶机江津济激疆碱窖竞精级经结绩聚胶节觉角解计进酒金锦镓间降集驾鸡" },
    { 'K', "凯刻口可块客康开抗控昆矿科空跨" },
    { 'L', "六冷列利力垃孪岭料旅朗林氯流理璃疗磷离立类粮络绿缆老联脸蓝赁路轮辽量铝链锂陵隆零雷露龙" },
    { 'M', "免名墨媒孟密明模母民漫煤牧码米绵美苗茂茅蒙贸迈钼铭闽面默" },
    { 'N', "内农南宁念拟泥纳能诺逆钠镍" },
    { 'O', "欧" },
    { 'P', "品啤培屏平排普浦片票配频鹏" },
    { 'Q', "企全切券区启器圈奇庆强期权气氢汽泉秦青驱齐" },
    { 'R', "乳人仁壤容日染柔润热然燃瑞肉荣融让软" },
    { 'S', "三上世丝兽刷势双售商四塑声实射尚属山市式思扫收数晟松森水深生申盛石示社税算素肃色苏视设识送速陕顺食饰驶" },
    { 'T', "体台同团图土天态托投拓提泰涂炭特碳童糖统胎腾退通钛铁铜调" },
    { 'W', "万五伟务卫味外威微文无武污沃温湾物维网钨" },
    { 'X', "下乡休信修先兴型夏学小序形心性息戏新旭星显械橡消烯现祥稀箱系纤线细翔芯蓄虚血西讯选销闲险雄雪行" },
    { 'Y', "一与业云亚仪优元养医印压原员因圆夜央娱婴宇宜岩异影易月有永油浴液渝游源炎烟牙用疫盈益盐眼移粤缘耀育药营裕要语跃运远银阳院雅音页预饮" },
    { 'Z', "专中众作兆再制助卓周在增妆子字宙展州座志折指振支政整智桩植正殖治泽洲浙涨猪珠直知种租筑紫纸组织综置职自舟装证诊质资走转造重钟钻铸藏" },
};

// The first character of these words is read differently there.
struct Word { std::string_view word; char initial; };
constexpr Word wordsReadDifferently[] = { { "重庆", 'C' }, { "重组", 'C' } };

constexpr size_t bytesOfChineseCharacter = 3;            // in UTF-8

const std::unordered_map<std::string_view, char>& knownInitials()
{
    static const auto initials = []
    {
        std::unordered_map<std::string_view, char> table;
        for (const auto& [letter, characters] : letters)
            for (std::string_view rest = characters; ! rest.empty(); rest.remove_prefix (bytesOfChineseCharacter))
                table.emplace (rest.substr (0, bytesOfChineseCharacter), letter);
        return table;
    }();
    return initials;
}

// The initial of a text's first character: the first letter of its reading. Digits and capitals stand for themselves. None: the character is unknown.
std::optional<char> firstInitialOf (std::string_view text)
{
    const char first = text[0];
    if ((first >= '0' && first <= '9') || (first >= 'A' && first <= 'Z'))
        return first;
    for (const auto& [word, initial] : wordsReadDifferently)
        if (text.starts_with (word))
            return initial;
    const auto known = knownInitials().find (text.substr (0, bytesOfChineseCharacter));
    return known != knownInitials().end() ? std::optional (known->second) : std::nullopt;
}

std::string_view withoutFirstCharacter (std::string_view text)
{
    const auto isInsideCharacter = [] (char byte) { return (byte & 0xc0) == 0x80; };             // in UTF-8
    return { std::find_if_not (text.begin() + 1, text.end(), isInsideCharacter), text.end() };
}
} // namespace

// One letter for each character, the first one of its reading: "PFYX" for 浦发银行. Digits and Latin letters stay, anything else is left out.
std::string initialsOfText (std::string_view text)
{
    std::string initials;
    const auto capitals = runtime::upperCase (text);
    for (std::string_view rest = capitals; ! rest.empty(); rest = withoutFirstCharacter (rest))
        if (const auto initial = firstInitialOf (rest))
            initials += *initial;
    return initials;
}

} // namespace market
