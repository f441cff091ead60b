// The colours of the program by name, grouped by what shows them. A skin gives each its value (SkinColours.cpp); painting asks
// for it: findColour (skin::list::row). Names that end in Hover are for what lies under the mouse, those in On for what is on.
#pragma once

namespace skin
{
namespace window
{
constexpr int titleBar         = (int) 0xa0000000; // title bar of dialogs; keyword tip fill
constexpr int titleText        = (int) 0xa0000001;
constexpr int background       = (int) 0xa0000002; // background of panels, lists and charts
constexpr int separator        = (int) 0xa0000003; // separator lines between parts of a page
constexpr int disabledFill     = (int) 0xa0000005; // disabled button fill
constexpr int menuOutline      = (int) 0xa0000007; // outline of menus and bubbles
constexpr int menuFill         = (int) 0xa0000008;
constexpr int menuHover        = (int) 0xa0000009;
constexpr int menuText         = (int) 0xa000000a;
constexpr int menuTextHover    = (int) 0xa000000b;
constexpr int menuTextInactive = (int) 0xa000000c;
constexpr int border           = (int) 0xa000000d;
constexpr int rise             = (int) 0xa000000f; // rising value
constexpr int fall             = (int) 0xa0000010; // falling value
constexpr int flat             = (int) 0xa0000011; // unchanged value
constexpr int gaps             = (int) 0xa1011400; // main window behind the bars (one-pixel gaps)
constexpr int pageGaps         = (int) 0xa1011500; // page containers: gaps and separators between panels
}

namespace button
{
constexpr int fill            = (int) 0x0a000010;
constexpr int fillHover       = (int) 0x0a000011; // fill under the mouse: 20 % darker
constexpr int fillOn          = (int) 0x0a000012; // fill when on: darker still
constexpr int text            = (int) 0x0a000013;
constexpr int textHover       = (int) 0x0a000014;
constexpr int textOn          = (int) 0x0a000015;
constexpr int secondText      = (int) 0x0a000016;
constexpr int secondTextHover = (int) 0x0a000017;
constexpr int frame           = (int) 0x0a000018;
constexpr int frameOn         = (int) 0x0a000019;
constexpr int disabledFill    = (int) 0x0a00001a; // disabled fill, when set on the button
constexpr int disabledText    = (int) 0x0a00001b; // disabled text, when set on the button
constexpr int textButtonOn    = (int) 0x01000103; // text-on colour of text buttons
}

namespace learnButton
{
constexpr int fill      = (int) 0xa1015000; // 学指标, 换指标 and the extra button of the indicator strip: fill
constexpr int fillOn    = (int) 0xa1015001;
constexpr int fillHover = (int) 0xa1015002;
constexpr int text      = (int) 0xa1015003;
constexpr int textHover = (int) 0xa1015004;
constexpr int textOn    = (int) 0xa1015005;
constexpr int frame     = (int) 0xa1015006;
}

namespace menuBar
{
constexpr int background     = (int) 0xa1000200;
constexpr int loginFill      = (int) 0xa1000201;
constexpr int loginFillHover = (int) 0xa1000202;
constexpr int loginText      = (int) 0xa1000204;
constexpr int loginTextHover = (int) 0xa1000205;
constexpr int userName       = (int) 0xa1000207;
constexpr int userNameHover  = (int) 0xa1000208;
}

namespace navigation
{
constexpr int background       = (int) 0xa1011800; // navigation bar and its buttons
constexpr int text             = (int) 0xa1011801;
constexpr int textHover        = (int) 0xa1011802;
constexpr int highlighted      = (int) 0xa1011803; // text of highlighted entries
constexpr int highlightedHover = (int) 0xa1011804;
}

namespace pageTabs
{
constexpr int strip        = (int) 0xa1010300; // caption strip over a list
constexpr int tab          = (int) 0xa1010301; // page tab and the rest of its bar
constexpr int tabSelected  = (int) 0xa1010302;
constexpr int tabHover     = (int) 0xa1010303;
constexpr int text         = (int) 0xa1010304; // tab caption; caption strip text
constexpr int textHover    = (int) 0xa1010305;
constexpr int textSelected = (int) 0xa1010306;
}

namespace sidebar
{
constexpr int background = (int) 0xa1010500;
constexpr int textOn     = (int) 0xa1010501;
constexpr int textHover  = (int) 0xa1010502;
constexpr int text       = (int) 0xa1010503;
constexpr int entry      = (int) 0xa1010504; // sidebar entry and filler
constexpr int entryOn    = (int) 0xa1010506;
}

namespace tabBar
{
constexpr int background = (int) 0xa1010c00; // bar; title-button row of charts; group-name tip
constexpr int textOn     = (int) 0xa1010c01;
constexpr int textHover  = (int) 0xa1010c02;
constexpr int text       = (int) 0xa1010c03; // text; group headings
constexpr int tab        = (int) 0xa1010c04;
constexpr int tabHover   = (int) 0xa1010c05;
constexpr int tabOn      = (int) 0xa1010c06;
}

namespace list
{
constexpr int row         = (int) 0xa1010100;
constexpr int headerLine  = (int) 0xa1010102; // line under the header
constexpr int textHover   = (int) 0xa1010105; // header text and linked cell under the mouse
constexpr int header      = (int) 0xa1010106;
constexpr int grid        = (int) 0xa1010107; // grid line, line under a row; gap of the double sector list
constexpr int outline     = (int) 0xa1010108;
constexpr int selectedRow = (int) 0xa1010109;
constexpr int lineHover   = (int) 0xa101010a; // line under the row under the mouse
constexpr int text        = (int) 0xa1010200; // ordinary cells, header titles, news rows
constexpr int name        = (int) 0xa1010201; // code and name
constexpr int amount      = (int) 0xa1010202; // amounts, expected values
constexpr int myStock     = (int) 0xa1010203; // code and name of watch-list members
constexpr int newsTag     = (int) 0xa1011700; // kind tag of a news row
}

namespace link
{
constexpr int text      = (int) 0xa1010a00;
constexpr int textHover = (int) 0xa1010a01;
}

namespace tip
{
constexpr int fill = (int) 0xa1010b00; // tip strip fill (its text is 333333)
}

namespace ranking
{
constexpr int title     = (int) 0xa1010e00; // title of a ranking list
constexpr int titleText = (int) 0xa1010e01;
constexpr int period    = (int) 0xa1010e02; // period label and box of a ranking list
}

namespace sectorPicker
{
constexpr int background = (int) 0xa1010f00;
constexpr int border     = (int) 0xa1010f01;
constexpr int chosen     = (int) 0xa1010f02; // entry under the mouse; chosen letter; found entry
constexpr int text       = (int) 0xa1010f03;
constexpr int textHover  = (int) 0xa1010f04; // text under the mouse or on
}

namespace stockGrid
{
constexpr int gaps        = (int) 0xa1010600; // multi-stock grid, gaps
constexpr int chosenFrame = (int) 0xa1010601;
}

namespace narrowList
{
constexpr int text              = (int) 0xa3000800;
constexpr int myStock           = (int) 0xa3000801; // watch-list member
constexpr int selectedRow       = (int) 0xa3000802; // selected row, watch list
constexpr int selectedRecentRow = (int) 0xa3000803;
constexpr int frame             = (int) 0xa3000804;
constexpr int line              = (int) 0xa3000805; // line under a row
}

namespace limitUp
{
constexpr int header     = (int) 0xa3001000; // limit-up table header (own look, same in both skins)
constexpr int headerText = (int) 0xa3001001;
constexpr int lineHover  = (int) 0xa3000901; // line under the row under the mouse, in the list of the latest limit-ups
}

namespace statusBar
{
constexpr int background  = (int) 0xa1010400;
constexpr int indexName   = (int) 0xa1010401;
constexpr int clock       = (int) 0xa1010402;
constexpr int searchField = (int) 0xa1010403;
constexpr int searchText  = (int) 0xa1010404; // text, hint and caret
}

namespace keyboardSpirit
{
constexpr int background = (int) 0xa1011100; // the list below a search field
constexpr int outline    = (int) 0xa1011101;
constexpr int title      = (int) 0xa1011102;
constexpr int titleText  = (int) 0xa1011103;
}

namespace minute
{
constexpr int rise             = (int) 0xa2000100; // rise, positive sticks
constexpr int fall             = (int) 0xa2000101; // fall, negative sticks
constexpr int flat             = (int) 0xa2000102; // middle mark (previous close, 0 %)
constexpr int priceLine        = (int) 0xa2000103;
constexpr int legendValue      = (int) 0xa2000104; // values in the legend, lines without a colour
constexpr int axisText         = (int) 0xa2000105; // time and indicator-axis labels
constexpr int paneTitle        = (int) 0xa2000106;
constexpr int legendText       = (int) 0xa2000107; // legend labels
constexpr int crossHair        = (int) 0xa2000108;
constexpr int grid             = (int) 0xa2000109; // frame and grid
constexpr int labelText        = (int) 0xa200010a; // hover labels, tip labels and time
constexpr int tipValue         = (int) 0xa200010b; // volume and amount in the tip
constexpr int labelFill        = (int) 0xa200010c; // hover label and tip fill
constexpr int labelBorder      = (int) 0xa200010d; // their border
constexpr int overlay1         = (int) 0xa200010f; // first overlaid security
constexpr int overlay2         = (int) 0xa2000110;
constexpr int overlay3         = (int) 0xa2000111;
constexpr int line1            = (int) 0xa2000112; // first indicator line
constexpr int line2            = (int) 0xa2000113;
constexpr int line3            = (int) 0xa2000114;
constexpr int afterHoursVolume = (int) 0xa2000115; // after-hours volume
}

namespace kline
{
constexpr int risingCandle      = (int) 0xa2000200;
constexpr int fallingCandle     = (int) 0xa2000201;
constexpr int extremeText       = (int) 0xa2000202; // highest and lowest price label
constexpr int afterHoursRising  = (int) 0xa2000203; // after-hours volume, rising bar
constexpr int afterHoursFalling = (int) 0xa2000204; // after-hours volume, falling bar
constexpr int rise              = (int) 0xa2000205;
constexpr int fall              = (int) 0xa2000206;
constexpr int flat              = (int) 0xa2000207;
constexpr int grid              = (int) 0xa2000208; // pane outline and grid
constexpr int timeTick          = (int) 0xa2000209;
constexpr int axisText          = (int) 0xa200020a;
constexpr int legendCaption     = (int) 0xa200020b;
constexpr int legendSubCaption  = (int) 0xa200020c;
constexpr int crossHair         = (int) 0xa200020d;
constexpr int labelText         = (int) 0xa200020e; // titles of the bar window, cursor labels
constexpr int neutralValue      = (int) 0xa200020f; // neutral values in the bar window
constexpr int labelFill         = (int) 0xa2000210; // bar window and cursor label fill
constexpr int labelBorder       = (int) 0xa2000211; // their border
constexpr int overlay1          = (int) 0xa2000212; // first overlaid security
constexpr int overlay2          = (int) 0xa2000213;
constexpr int overlay3          = (int) 0xa2000214;
constexpr int line1             = (int) 0xa2000215; // indicator line 1; code counts from here: line1 + n
constexpr int line2             = (int) 0xa2000216;
constexpr int line3             = (int) 0xa2000217;
constexpr int line4             = (int) 0xa2000218;
constexpr int line5             = (int) 0xa2000219;
constexpr int line6             = (int) 0xa200021a;
constexpr int line7             = (int) 0xa200021b;
constexpr int line8             = (int) 0xa200021c;
constexpr int line9             = (int) 0xa200021d;
constexpr int dragFrame         = (int) 0xa200021e;
constexpr int rangeBand         = (int) 0xa200021f;
constexpr int selectionMarks    = (int) 0xa2000220;
constexpr int activeAxis        = (int) 0xa2000221; // outline of the active pane's axis
constexpr int lineHandles       = (int) 0xa2000222; // handles of drawn lines
constexpr int legendLabel       = (int) 0xa2000901;
constexpr int legendLabelHover  = (int) 0xa2000902;
}

namespace chartButton
{
constexpr int fill             = (int) 0xa2000300; // title button fill
constexpr int fillHover        = (int) 0xa2000301; // also while pressed
constexpr int text             = (int) 0xa2000302;
constexpr int textHighlighted  = (int) 0xa2000303;
constexpr int myStockFill      = (int) 0xa2000304; // watch-list button
constexpr int myStockFillHover = (int) 0xa2000305; // also while pressed
constexpr int myStockText      = (int) 0xa2000306;
constexpr int myStockTextHover = (int) 0xa2000307; // also while pressed
constexpr int frame            = (int) 0xa2000308;
}

namespace drawPalette
{
constexpr int title     = (int) 0xa2000400; // drawing palette: title band
constexpr int titleText = (int) 0xa2000401;
constexpr int body      = (int) 0xa2000402; // body; white tells the drawing tools that the skin is light
constexpr int border    = (int) 0xa2000403;
}

namespace bubble
{
constexpr int outline = (int) 0xa2000500;
constexpr int fill    = (int) 0xa2000501;
constexpr int text    = (int) 0xa2000502;
}

namespace indicatorTabs
{
constexpr int tab            = (int) 0xa2000600;
constexpr int tabOn          = (int) 0xa2000602;
constexpr int text           = (int) 0xa2000603;
constexpr int textHover      = (int) 0xa2000604;
constexpr int textOn         = (int) 0xa2000605;
constexpr int entry          = (int) 0xa2000607; // indicator entry fill
constexpr int entryHover     = (int) 0xa2000608;
constexpr int entryOn        = (int) 0xa2000609;
constexpr int entryText      = (int) 0xa200060a;
constexpr int entryTextHover = (int) 0xa200060b; // also while pressed
constexpr int entryTextOn    = (int) 0xa200060c;
constexpr int frameOn        = (int) 0xa200060d;
constexpr int topLine        = (int) 0xa200060e; // line over the indicator bar
}

namespace newsHint
{
constexpr int fill      = (int) 0xa2000700;
constexpr int rowHover  = (int) 0xa2000701;
constexpr int text      = (int) 0xa2000702;
constexpr int textHover = (int) 0xa2000703;
constexpr int border    = (int) 0xa2000704;
}

namespace stockInfo
{
constexpr int amount      = (int) 0xa3000200; // amounts and market values
constexpr int label       = (int) 0xa3000201; // labels; values without a sign
constexpr int frame       = (int) 0xa3000202;
constexpr int titleFrame  = (int) 0xa3000300;
constexpr int name        = (int) 0xa3000302; // name and code
constexpr int glowRising  = (int) 0xa3000303;
constexpr int glowFalling = (int) 0xa3000304;
constexpr int glowFlat    = (int) 0xa3000305;
}

namespace stockPage
{
constexpr int titleBar      = (int) 0xa3000500; // title bar of the full pages
constexpr int title         = (int) 0xa3000501;
constexpr int header        = (int) 0xa3000502; // column header
constexpr int headerText    = (int) 0xa3000503;
constexpr int secondaryText = (int) 0xa3000504;
constexpr int frame         = (int) 0xa3000505;
constexpr int rowLine       = (int) 0xa3000506; // line under a row
constexpr int headerLine    = (int) 0xa3000507; // line under the column header
constexpr int columnLine    = (int) 0xa3000508; // column separators
}

namespace ticks
{
constexpr int tradeCount = (int) 0xa3000601;
constexpr int time       = (int) 0xa3000602;
constexpr int frame      = (int) 0xa3000603;
constexpr int separator  = (int) 0xa3000604; // dashed
}

namespace priceVolume
{
constexpr int frame  = (int) 0xa3000700;
constexpr int volume = (int) 0xa3000701;
constexpr int buy    = (int) 0xa3000702; // price up, buy bar
constexpr int sell   = (int) 0xa3000703; // price down, sell bar
}

namespace finance
{
constexpr int label = (int) 0xa4000001; // financial summary: labels
constexpr int value = (int) 0xa4000002;
constexpr int frame = (int) 0xa4000003;
}

namespace northbound
{
constexpr int line    = (int) 0xa4000100; // quota panel: lines
constexpr int rise    = (int) 0xa4000101;
constexpr int fall    = (int) 0xa4000102;
constexpr int flat    = (int) 0xa4000103;
constexpr int text    = (int) 0xa4000104; // date and counts
constexpr int flatBar = (int) 0xa4000105; // flat segment of the bar
constexpr int title   = (int) 0xa4000108;
}

namespace formula
{
constexpr int tableHeader     = (int) 0xa5000000; // table header of the formula windows
constexpr int paramHeader     = (int) 0xa5000001; // parameter table header
constexpr int paramHeaderLine = (int) 0xa5000002; // line under it
constexpr int paramTitle      = (int) 0xa5000003; // titles of the parameter table
constexpr int paramSeparator  = (int) 0xa5000004;
constexpr int button          = (int) 0xa5000005; // formula window button
constexpr int buttonDisabled  = (int) 0xa5000006;
constexpr int cancelButton    = (int) 0xa5000007;
constexpr int buttonText      = (int) 0xa5000008;
constexpr int cancelText      = (int) 0xa5000009;
constexpr int disabledText    = (int) 0xa500000a;
constexpr int tipBody         = (int) 0xa500000b; // keyword tip body (its text is 333333)
constexpr int tipFrame        = (int) 0xa500000c;
constexpr int tipTitle        = (int) 0xa500000d;
}

namespace hotSpot
{
constexpr int parentBlock   = (int) 0xa5000100; // hot-spot chart: parent block
constexpr int selectedBlock = (int) 0xa5000101; // selected block, labels
constexpr int axisText      = (int) 0xa5000102;
constexpr int axis          = (int) 0xa5000103; // axis and zero lines
constexpr int strong        = (int) 0xa5000106; // strength at or above 0
constexpr int weak          = (int) 0xa5000107; // strength below 0
constexpr int risingBubble  = (int) 0xa5000108; // bubble above 0
constexpr int fallingBubble = (int) 0xa5000109; // bubble at or below 0
constexpr int nameFill      = (int) 0xa500010a; // name label
constexpr int nameText      = (int) 0xa500010b;
}

namespace selection
{
constexpr int accent        = (int) 0xa5000200; // accent caption; selected tree row
constexpr int treeText      = (int) 0xa5000201;
constexpr int treeGroup     = (int) 0xa5000202; // group row of a tree
constexpr int text          = (int) 0xa5000203; // choice captions, links, text
constexpr int optionText    = (int) 0xa5000204;
constexpr int outline       = (int) 0xa5000205; // panel outline
constexpr int dialog        = (int) 0xa5000206; // dialogs and call-outs of the selection pages
constexpr int dialogOutline = (int) 0xa5000207;
constexpr int dialogTitle   = (int) 0xa5000208;
constexpr int explanation   = (int) 0xa5000209;
constexpr int field         = (int) 0xa500020a; // fields and lists in these dialogs
}
}
