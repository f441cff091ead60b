// Names and texts of the product, and the folders beside the program.
#pragma once

#include "constants/ConstantText.h"

extern const ConstantText ProgramVersion;                                     // "1.6.6.166", from the build

inline constexpr ConstantText ProductDisplayName   = "塔恩维克";              // title of login, tool and web windows
inline constexpr ConstantText ProductWindowTitle   = "塔恩维克（v1.6.6）";    // title of the main window
inline constexpr ConstantText ProductId            = "70";                    // sent with account requests
inline constexpr ConstantText RiskNoticeText       = "温馨提示: 信息内容仅供参考，不构成操作决策依据。股市有风险，投资需谨慎。";

inline constexpr ConstantText DefaultStockCode     = "SH600000";
inline constexpr ConstantText DefaultWatchListName = "自选股";

// Relative to the run folder.
inline constexpr ConstantText SystemFolder         = "system/";
inline constexpr ConstantText PageFolder           = "Page/";
