#include "K_Chart/indicators/IndicatorRights.h"

#include "QZ_Common/UserManager.h"
#include "constants/ConstantText.h"
#include "formula/FormulaStore.h"

namespace
{
constexpr ConstantText forUsersOnly[] { "蓝粉买点", "陆股通", "多空预警", "量能黄金", "周期拐点", "中期彩带", "抄底策略", "多空资金", "波动极限",
                                        "资金博弈", "主力资金", "资金雷达", "估值顶底", "估值方位", "北向净买", "北向持股", "小时策略", "技术策略" };
}

// Whether the user's account may use an indicator, or a combination of indicators.
FunctionRight checkIndicatorPermission (const juce::String& name)
{
    return Function_Mgr::getInstance()->checkPermission (juce::String (CFormulaMgr::getInstance()->getFormulaId (name.toStdString())));
}

// The indicator is only for users with an account, and the present user is a visitor without one.
bool needsSignIn (const juce::String& indicator)
{
    return CUserMgr::getInstance()->isVisitor()
        && std::any_of (std::begin (forUsersOnly), std::end (forUsersOnly), [&] (const auto& name) { return name == indicator; });
}

bool mayShowIndicator (const juce::String& name) { return ! needsSignIn (name) && checkIndicatorPermission (name) == FunctionRight::usable; }
