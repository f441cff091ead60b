#include <gtest/gtest.h>

#include "constants/Blocks.h"
#include "constants/Columns.h"
#include "constants/Formulas.h"
#include "constants/Labels.h"
#include "constants/Pages.h"
#include "constants/Product.h"
#include "constants/Servers.h"

TEST (ConstantText, MeetsTheToolkitsStrings)
{
    juce::String text = ProductDisplayName, other (ProductDisplayName);
    EXPECT_EQ (text, "塔恩维克"_s);
    EXPECT_TRUE (ProductDisplayName == text && other == ProductDisplayName && ProductId == "70" && ProductId == std::string ("70"));
    EXPECT_EQ ("x" + text + ProductId, "x塔恩维克70"_s);
    EXPECT_EQ (juce::String (ProgramVersion), "1.6.6.166");
}
