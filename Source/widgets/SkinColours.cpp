#include "widgets/SkinColours.h"

namespace
{
constexpr uint32_t transparent = 0;

constexpr SkinColour colours[] = {
    // Window, menus, pages
    { 0xa0000000, 0xff252b34, 0xffe6e6e6 }, // title bar of dialogs; keyword tip fill
    { 0xa0000001, 0xfff0f0f0, 0xff333333 }, // title-bar text
    { 0xa0000002, 0xff1d1f23, 0xffffffff }, // background of panels, lists and charts
    { 0xa0000003, 0xff111111, 0xffdcdcdc }, // separator lines between parts of a page
    { 0xa0000005, 0xffcccccc, 0xffcccccc }, // disabled button fill
    { 0xa0000007, 0xff1c1f28, 0xff999999 }, // outline of menus and bubbles
    { 0xa0000008, 0xff252b34, 0xfff0f0f0 }, // menu fill
    { 0xa0000009, 0xff169dff, 0xff0078ff }, // menu entry under the mouse
    { 0xa000000a, 0xffcacaca, 0xff333333 }, // menu text
    { 0xa000000b, 0xffffffff, 0xffffffff }, // menu text under the mouse
    { 0xa000000c, 0xffa0a7b9, 0xff8a8a8a }, // menu text, inactive
    { 0xa000000d, 0xff3a486d, 0xffc8c8c8 }, // window border
    { 0xa000000f, 0xffff2d4b, 0xffff2242 }, // rising value
    { 0xa0000010, 0xff01d56a, 0xff379637 }, // falling value
    { 0xa0000011, 0xffffffff, 0xff333333 }, // unchanged value
    { 0xa1011400, 0xff111111, 0xffc8c8c8 }, // main window behind the bars (one-pixel gaps)
    { 0xa1011500, 0xff111111, 0xffdedede }, // page containers: gaps and separators between panels

    // Buttons
    { 0x0a000010, 0xff2289e7, 0xff2289e7 }, // fill
    { 0x0a000011, 0xff1b6eb9, 0xff1b6eb9 }, // fill under the mouse: 0x0a000010 blended 20 % to black
    { 0x0a000012, 0xff1861a5, 0xff1861a5 }, // fill when on: 0x0a000010 darker by 0.4
    { 0x0a000013, 0xffffffff, 0xffffffff }, // text
    { 0x0a000014, 0xffffffff, 0xffffffff }, // text under the mouse
    { 0x0a000015, 0xffffffff, 0xffffffff }, // text when on
    { 0x0a000016, 0xffffffff, 0xffffffff }, // second text
    { 0x0a000017, 0xffffffff, 0xffffffff }, // second text under the mouse
    { 0x0a000018, 0x00000000, 0x00000000 }, // frame
    { 0x0a000019, 0x00000000, 0x00000000 }, // frame when on
    { 0x0a00001a, 0xff999999, 0xff999999 }, // disabled fill, when set on the button
    { 0x0a00001b, 0xffffffff, 0xffffffff }, // disabled text, when set on the button
    { 0x01000103, 0xffffffff, 0xffffffff }, // text-on colour of text buttons
    { 0xa1015000, 0x00000000, 0x00000000 }, // "学指标" and number buttons: fill
    { 0xa1015001, 0xffff6600, 0xffff6600 }, // the same, on
    { 0xa1015002, 0xffff6600, 0xffff6600 }, // the same, under the mouse
    { 0xa1015003, 0xffff6600, 0xffff6600 }, // text
    { 0xa1015004, 0xffffffff, 0xffffffff }, // text under the mouse
    { 0xa1015005, 0xffffffff, 0xffffffff }, // text when on
    { 0xa1015006, 0xffff6600, 0xffff6600 }, // frame

    // Menu bar, navigation, page tabs, sidebar
    { 0xa1000200, 0xff17191e, 0xfff0f0f0 }, // menu bar
    { 0xa1000201, 0xff169dff, 0xff0078ff }, // login and register button
    { 0xa1000202, 0xff127ecc, 0xff0060cc }, // the same under the mouse
    { 0xa1000204, 0xffffffff, 0xffffffff }, // its text
    { 0xa1000205, 0xffffffff, 0xffffffff }, // its text under the mouse
    { 0xa1000207, 0xfff0f0f0, 0xff333333 }, // user name
    { 0xa1000208, 0xff169dff, 0xff0078ff }, // user name under the mouse
    { 0xa1011800, 0xff20242f, 0xfffafafa }, // navigation bar and its buttons
    { 0xa1011801, 0xfff0f0f0, 0xff333333 }, // navigation text
    { 0xa1011802, 0xff169dff, 0xff0078ff }, // the same under the mouse
    { 0xa1011803, 0xffff9c27, 0xffd95b00 }, // text of highlighted entries
    { 0xa1011804, 0xffffc27a, 0xffb34a00 }, // the same under the mouse
    { 0xa1010300, 0xff252b34, 0xffdedede }, // caption strip over a list
    { 0xa1010301, 0xff20242f, 0xffe6e6e6 }, // page tab and the rest of its bar
    { 0xa1010302, 0xff1d1f23, 0xffffffff }, // page tab, selected
    { 0xa1010303, 0xff2b3340, 0xfff5f5f5 }, // page tab under the mouse
    { 0xa1010304, 0xffc8cedb, 0xff505050 }, // tab caption; caption strip text
    { 0xa1010305, 0xffffffff, 0xff0078ff }, // tab caption under the mouse
    { 0xa1010306, 0xff169dff, 0xff0078ff }, // tab caption, selected
    { 0xa1010500, 0xff17191e, 0xffdcdcdc }, // sidebar
    { 0xa1010501, 0xffffffff, 0xffffffff }, // sidebar text, on
    { 0xa1010502, 0xff169dff, 0xff0078ff }, // sidebar text under the mouse
    { 0xa1010503, 0xffc8cedb, 0xff505050 }, // sidebar text
    { 0xa1010504, 0xff20242f, 0xfff0f0f0 }, // sidebar entry and filler
    { 0xa1010506, 0xff1478c8, 0xff0078ff }, // sidebar entry, on

    // Tab bars of panels
    { 0xa1010c00, 0xff202731, 0xffdedede }, // bar; title-button row of charts; group-name tip
    { 0xa1010c01, 0xffffffff, 0xffffffff }, // text when on; group headings
    { 0xa1010c02, 0xff0078ff, 0xff0078ff }, // text under the mouse
    { 0xa1010c03, 0xffffffff, 0xff505050 }, // text
    { 0xa1010c04, 0xff202731, 0xffdedede }, // tab
    { 0xa1010c05, 0xff252b34, 0xffdedede }, // tab under the mouse
    { 0xa1010c06, 0xff169dff, 0xff0078ff }, // tab, on

    // Lists and tables
    { 0xa1010100, 0xff1d1f23, 0xffffffff }, // row
    { 0xa1010102, 0xff111111, 0xffdcdcdc }, // line under the header
    { 0xa1010105, 0xff169dff, 0xff0078ff }, // header text and linked cell under the mouse
    { 0xa1010106, 0xff252b34, 0xfff0f0f0 }, // header
    { 0xa1010107, 0xff151618, 0xffdcdcdc }, // grid line, line under a row; gap of the double sector list
    { 0xa1010108, 0xff1c1f28, 0xffffffff }, // outline
    { 0xa1010109, 0xff15354b, 0xffe6e6e6 }, // selected row
    { 0xa101010a, 0xff169dff, 0xff0078ff }, // line under the row under the mouse
    { 0xa1010200, 0xfff0f0f0, 0xff505050 }, // ordinary cells, header titles, news rows
    { 0xa1010201, 0xffffffff, 0xff333333 }, // code and name
    { 0xa1010202, 0xffffe400, 0xff0078ff }, // amounts, expected values
    { 0xa1010203, 0xff5ab4ff, 0xff0078ff }, // code and name of watch-list members
    { 0xa1010a00, 0xffffff00, 0xff505050 }, // link
    { 0xa1010a01, 0xffffffff, 0xff0078ff }, // link under the mouse
    { 0xa1010b00, 0xfffafafa, 0xfffafafa }, // tip strip fill (its text is 333333)
    { 0xa1010e00, 0xff252b34, 0xffdedede }, // title of a ranking list
    { 0xa1010e01, 0xfff0f0f0, 0xff333333 }, // its text
    { 0xa1010e02, 0xffa9b0c4, 0xff505050 }, // its period label and box
    { 0xa1010f00, 0xff1d1f23, 0xffffffff }, // sector picker
    { 0xa1010f01, 0xff3a486d, 0xffadadad }, // its border
    { 0xa1010f02, 0xff169dff, 0xff0078ff }, // entry under the mouse; chosen letter; found entry
    { 0xa1010f03, 0xfff0f0f0, 0xff505050 }, // text
    { 0xa1010f04, 0xffffffff, 0xffffffff }, // text under the mouse or on
    { 0xa1010600, 0xff111111, 0xffdcdcdc }, // multi-stock grid, gaps
    { 0xa1010601, 0xffff9c27, 0xffff6600 }, // frame of the chosen cell
    { 0xa1011700, 0xff5ab4ff, 0xff0078ff }, // kind tag of a news row
    { 0xa3000901, 0xff169dff, 0xff169dff }, // line under a list row under the mouse
    { 0xa3000800, 0xffffffff, 0xff333333 }, // compact list: text
    { 0xa3000801, 0xff169dff, 0xff0078ff }, // watch-list member
    { 0xa3000802, 0xff15354b, 0xffe6e6e6 }, // selected row, watch list
    { 0xa3000803, 0xff15354b, 0xffe6e6e6 }, // selected row, recent
    { 0xa3000804, 0xff1c1f28, 0xffdcdcdc }, // frame
    { 0xa3000805, 0xff111111, 0xffdcdcdc }, // line under a row
    { 0xa3001000, 0xff252b34, 0xff252b34 }, // limit-up table header (own look, same in both)
    { 0xa3001001, 0xfff0f0f0, 0xfff0f0f0 }, // its text

    // Status bar, keyboard wizard
    { 0xa1010400, 0xff20242f, 0xffe6e6e6 }, // status bar
    { 0xa1010401, 0xffffffff, 0xff333333 }, // index name
    { 0xa1010402, 0xfff0f0f0, 0xff505050 }, // clock
    { 0xa1010403, 0xff000000, 0xffffffff }, // search field
    { 0xa1010404, 0xffffffff, 0xff808080 }, // its text, hint and caret
    { 0xa1011100, 0xff1d1f23, 0xffffffff }, // keyboard wizard
    { 0xa1011101, 0xff3a486d, 0xffadadad }, // outline
    { 0xa1011102, 0xff252b34, 0xfff0f0f0 }, // title row
    { 0xa1011103, 0xfff0f0f0, 0xff000000 }, // title text

    // Minute chart
    { 0xa2000100, 0xffff2d4b, 0xffff2242 }, // rise, positive sticks
    { 0xa2000101, 0xff01d56a, 0xff379637 }, // fall, negative sticks
    { 0xa2000102, 0xffdddddd, 0xff505050 }, // middle mark (previous close, 0 %)
    { 0xa2000103, 0xff65adff, 0xff333333 }, // price line
    { 0xa2000104, 0xffffe400, 0xff0078ff }, // values in the legend, lines without a colour
    { 0xa2000105, 0xfff0f0f0, 0xff505050 }, // time and indicator-axis labels
    { 0xa2000106, 0xffffffff, 0xff333333 }, // sub-pane title
    { 0xa2000107, 0xfff0f0f0, 0xff505050 }, // legend labels
    { 0xa2000108, 0xffffffff, 0xff505050 }, // cross-hair
    { 0xa2000109, 0xff000000, 0xffdcdcdc }, // frame and grid
    { 0xa200010a, 0xffffffff, 0xff0078ff }, // hover labels, tip labels and time
    { 0xa200010b, 0xffffffff, 0xff505050 }, // volume and amount in the tip
    { 0xa200010c, 0xff1c2234, 0xffffffff }, // hover label and tip fill
    { 0xa200010d, 0xff3a4053, 0xff0078ff }, // their border
    { 0xa200010f, 0xff00fafa, 0xff00fafa }, // first overlaid security
    { 0xa2000110, 0xffff00ff, 0xffff00ff }, // second
    { 0xa2000111, 0xff0064fa, 0xff0064fa }, // third
    { 0xa2000112, 0xffffffff, 0xff333333 }, // first indicator line
    { 0xa2000113, 0xffffe400, 0xff0079d5 }, // second
    { 0xa2000114, 0xffff00ff, 0xff800080 }, // third
    { 0xa2000115, 0xffffa726, 0xffffa726 }, // after-hours volume

    // K-line chart
    { 0xa2000200, 0xffff2d4b, 0xffff2242 }, // rising candle
    { 0xa2000201, 0xff01d56a, 0xff379637 }, // falling candle
    { 0xa2000202, 0xffffffff, 0xff333333 }, // highest and lowest price label
    { 0xa2000203, 0xffffa726, 0xffffa726 }, // after-hours volume, rising bar
    { 0xa2000204, 0xff5aa0f0, 0xff5aa0f0 }, // after-hours volume, falling bar
    { 0xa2000205, 0xffff2d4b, 0xffff2242 }, // up value
    { 0xa2000206, 0xff01d56a, 0xff379637 }, // down value
    { 0xa2000207, 0xffdddddd, 0xff505050 }, // flat value
    { 0xa2000208, 0xff000000, 0xffdcdcdc }, // pane outline and grid
    { 0xa2000209, 0xff999999, 0xff999999 }, // time-axis tick
    { 0xa200020a, 0xfff0f0f0, 0xff505050 }, // axis text
    { 0xa200020b, 0xffffffff, 0xff333333 }, // legend caption
    { 0xa200020c, 0xfff0f0f0, 0xff505050 }, // legend sub-caption
    { 0xa200020d, 0xffffffff, 0xff505050 }, // cross-hair
    { 0xa200020e, 0xffffffff, 0xff0078ff }, // titles of the bar window, cursor labels
    { 0xa200020f, 0xffffffff, 0xff505050 }, // neutral values there
    { 0xa2000210, 0xff1c2234, 0xffffffff }, // bar window and cursor label fill
    { 0xa2000211, 0xff3a4053, 0xff0078ff }, // their border
    { 0xa2000212, 0xff00fafa, 0xff008b9a }, // first overlaid security
    { 0xa2000213, 0xffff5cff, 0xffb000b0 }, // second
    { 0xa2000214, 0xff4d94ff, 0xff0064fa }, // third
    { 0xa2000215, 0xffffffff, 0xff333333 }, // indicator line 1
    { 0xa2000216, 0xffffe400, 0xff0079d5 }, // 2
    { 0xa2000217, 0xffff5cff, 0xff800080 }, // 3
    { 0xa2000218, 0xff35d07f, 0xff2e7d32 }, // 4
    { 0xa2000219, 0xff65adff, 0xffc05a00 }, // 5
    { 0xa200021a, 0xffff9c27, 0xffc2185b }, // 6
    { 0xa200021b, 0xff00e5e5, 0xff00838f }, // 7
    { 0xa200021c, 0xffc08cff, 0xff5e35b1 }, // 8
    { 0xa200021d, 0xffff8a8a, 0xff8d6e63 }, // 9
    { 0xa200021e, 0xffffffff, 0xff333333 }, // drag rectangle
    { 0xa200021f, 0xff0000ff, 0xff0000ff }, // range band
    { 0xa2000220, 0xffffffff, 0xff000000 }, // selection marks
    { 0xa2000221, 0xff169dff, 0xff0078ff }, // outline of the active pane's axis
    { 0xa2000222, 0xffffff00, 0xffff0000 }, // handles of drawn lines
    { 0xa2000300, 0x00000000, 0x00000000 }, // title button fill
    { 0xa2000301, 0x00000000, 0x00000000 }, // the same under the mouse or down
    { 0xa2000302, 0xfffafafa, 0xff505050 }, // its text
    { 0xa2000303, 0xff169dff, 0xff0078ff }, // its text, highlighted
    { 0xa2000304, 0xff169dff, 0xff0078ff }, // watch-list button
    { 0xa2000305, 0xff127ecc, 0xff0060cc }, // the same under the mouse or down
    { 0xa2000306, 0xffffffff, 0xffffffff }, // its text
    { 0xa2000307, 0xffffffff, 0xffffffff }, // the same under the mouse or down
    { 0xa2000308, 0xff000000, 0xff0078ff }, // frame of title buttons
    { 0xa2000400, 0xff252b34, 0xff0078ff }, // drawing palette: title band
    { 0xa2000401, 0xffffffff, 0xffffffff }, // title text
    { 0xa2000402, 0xff1c2234, 0xffffffff }, // body (the light value is fixed)
    { 0xa2000403, 0xff3a4053, 0xff0078ff }, // border
    { 0xa2000500, 0xff3a486d, 0xff0078ff }, // bubble outline
    { 0xa2000501, 0xff3a486d, 0xfffafafa }, // bubble
    { 0xa2000502, 0xfffafafa, 0xff0078ff }, // bubble text
    { 0xa2000600, 0xff252b34, 0xffdedede }, // indicator tab
    { 0xa2000602, 0xff169dff, 0xff0078ff }, // the same, on
    { 0xa2000603, 0xfff0f0f0, 0xff333333 }, // its text
    { 0xa2000604, 0xff169dff, 0xff0078ff }, // text under the mouse
    { 0xa2000605, 0xfffafafa, 0xffffffff }, // text, on
    { 0xa2000607, 0x00000000, 0x00000000 }, // indicator entry fill
    { 0xa2000608, 0x00000000, 0x00000000 }, // the same under the mouse
    { 0xa2000609, 0x00000000, 0x00000000 }, // the same, on
    { 0xa200060a, 0xfff0f0f0, 0xff333333 }, // entry text
    { 0xa200060b, 0xff169dff, 0xff0078ff }, // the same under the mouse or down
    { 0xa200060c, 0xff169dff, 0xff0078ff }, // entry text, on
    { 0xa200060d, 0xff169dff, 0xff0078ff }, // frame, on
    { 0xa200060e, 0xff000000, 0xffdcdcdc }, // line over the indicator bar
    { 0xa2000700, 0xff1c2234, 0xfff5faff }, // news hint window
    { 0xa2000701, 0xff169dff, 0xff0078ff }, // row under the mouse
    { 0xa2000702, 0xffffffff, 0xff505050 }, // row text
    { 0xa2000703, 0xffffffff, 0xffffffff }, // the same under the mouse
    { 0xa2000704, 0xff282d39, 0xff0078ff }, // border
    { 0xa2000901, 0xffffffff, 0xff333333 }, // legend label
    { 0xa2000902, 0xff169dff, 0xff0078ff }, // the same under the mouse

    // Single-stock panels
    { 0xa3000200, 0xffffe400, 0xff0078ff }, // amounts and market values
    { 0xa3000201, 0xffc8cedb, 0xff505050 }, // labels; values without a sign
    { 0xa3000202, 0xff1c1f28, 0xffdcdcdc }, // frame
    { 0xa3000300, 0xff1c1f28, 0xffdcdcdc }, // title row: frame
    { 0xa3000302, 0xffffffff, 0xff333333 }, // name and code
    { 0xa3000303, 0xff6b1f2c, 0xffffd5da }, // glow when rising
    { 0xa3000304, 0xff0d4f30, 0xffd2eeda }, // glow when falling
    { 0xa3000305, 0xff3a4053, 0xffe6e6e6 }, // glow when unchanged
    { 0xa3000500, 0xff252b34, 0xffdedede }, // title bar of the full pages
    { 0xa3000501, 0xfff0f0f0, 0xff333333 }, // title
    { 0xa3000502, 0xff17191e, 0xffffffff }, // column header
    { 0xa3000503, 0xfff0f0f0, 0xff505050 }, // column header text
    { 0xa3000504, 0xfff0f0f0, 0xff505050 }, // secondary text
    { 0xa3000505, 0xff1c1f28, 0xffdcdcdc }, // page frame
    { 0xa3000506, 0xff1c1f28, 0xffdcdcdc }, // line under a row
    { 0xa3000507, 0x99000000, 0xff999999 }, // line under the column header
    { 0xa3000508, 0x99000000, 0xff999999 }, // column separators
    { 0xa3000601, 0xffffe400, 0xff0078ff }, // number of trades
    { 0xa3000602, 0xfff0f0f0, 0xff505050 }, // time
    { 0xa3000603, 0xff1c1f28, 0xffdcdcdc }, // frame of the tick list
    { 0xa3000604, 0xff111111, 0xff282d39 }, // its dashed separators
    { 0xa3000700, 0xff1c1f28, 0xffdcdcdc }, // frame of the price-volume list
    { 0xa3000701, 0xffffffff, 0xff333333 }, // volume
    { 0xa3000702, 0xffff2d4b, 0xffff4141 }, // price up, buy bar
    { 0xa3000703, 0xff00ffff, 0xff379637 }, // price down, sell bar
    { 0xa4000001, 0xffc8cedb, 0xff505050 }, // financial summary: labels
    { 0xa4000002, 0xffffffff, 0xff333333 }, // values
    { 0xa4000003, 0xff1c1f28, 0xffdcdcdc }, // frame

    // Northbound, formula windows, selection pages, hot-spot chart
    { 0xa4000100, 0xff111111, 0xffdcdcdc }, // quota panel: lines
    { 0xa4000101, 0xffd8203c, 0xffff5a70 }, // rise
    { 0xa4000102, 0xff0a8a4a, 0xff5dbb63 }, // fall
    { 0xa4000103, 0xffffffff, 0xff333333 }, // flat
    { 0xa4000104, 0xffffffff, 0xff222222 }, // date and counts
    { 0xa4000105, 0xff5a6274, 0xffc8c8c8 }, // flat segment of the bar
    { 0xa4000108, 0xffffffff, 0xff333333 }, // title
    { 0xa5000000, 0xffa9b0c4, 0xffe6e6e6 }, // table header of the formula windows. The dark value is fixed: code tells the skins apart by it
    { 0xa5000001, 0xffa9b0c4, 0xffe6e6e6 }, // parameter table header
    { 0xa5000002, 0xff8f97ab, 0xffcccccc }, // line under it
    { 0xa5000003, 0xff1d1f23, 0xff333333 }, // its titles
    { 0xa5000004, 0xff8f97ab, 0xffcccccc }, // its separators
    { 0xa5000005, 0xff2289e7, 0xff0078ff }, // formula window button
    { 0xa5000006, 0xffcccccc, 0xffcccccc }, // the same, disabled
    { 0xa5000007, 0xff757575, 0xff757575 }, // cancel button
    { 0xa5000008, 0xffffffff, 0xffffffff }, // button text
    { 0xa5000009, 0xffffffff, 0xffffffff }, // cancel text
    { 0xa500000a, 0xff666666, 0xff666666 }, // disabled text
    { 0xa500000b, 0xfffafafa, 0xffffffff }, // keyword tip body (its text is 333333)
    { 0xa500000c, 0xff3a486d, 0xffadadad }, // keyword tip frame
    { 0xa500000d, 0xfff0f0f0, 0xff333333 }, // keyword tip title
    { 0xa5000100, 0xffffffff, 0xff505050 }, // hot-spot chart: parent block
    { 0xa5000101, 0xfff0f0f0, 0xff505050 }, // selected block, labels
    { 0xa5000102, 0xffffffff, 0xff505050 }, // axis texts
    { 0xa5000103, 0xff111111, 0xff111111 }, // axis and zero lines
    { 0xa5000106, 0xffff2d4b, 0xffff2d4b }, // strength at or above 0
    { 0xa5000107, 0xff01d56a, 0xff01d56a }, // strength below 0
    { 0xa5000108, 0xffff2d4b, 0xffff2d4b }, // bubble above 0
    { 0xa5000109, 0xff01d56a, 0xff01d56a }, // bubble at or below 0
    { 0xa500010a, 0xff000000, 0xff000000 }, // name label
    { 0xa500010b, 0xffffffff, 0xffffffff }, // its text
    { 0xa5000200, 0xff169dff, 0xff169dff }, // accent caption; selected tree row
    { 0xa5000201, 0xfff5f5f5, 0xff505050 }, // tree row text
    { 0xa5000202, 0xff252b34, 0xffe0e0e0 }, // group row of a tree
    { 0xa5000203, 0xffffffff, 0xff505050 }, // choice captions, links, text
    { 0xa5000204, 0xfff0f0f0, 0xff505050 }, // option labels
    { 0xa5000205, 0xff3a4053, 0xffdcdcdc }, // panel outline
    { 0xa5000206, 0xff252b34, 0xffffffff }, // dialogs and call-outs of the selection pages
    { 0xa5000207, 0xff3a486d, 0xff0078ff }, // their outline
    { 0xa5000208, 0xffffffff, 0xff333333 }, // their titles
    { 0xa5000209, 0xffa9b0c4, 0xff707070 }, // explanations
    { 0xa500020a, 0xff17191e, 0xfff5f5f5 }, // fields and lists in them

    // Controls of the toolkit
    { juce::Label::textColourId, 0xff333333, 0xff333333 }, // labels without a colour stand on white dialogs
    { juce::TextEditor::backgroundColourId, 0xffffffff, 0xffffffff },
    { juce::TextEditor::textColourId, 0xff333333, 0xff333333 },
    { juce::TextEditor::outlineColourId, 0xffcccccc, 0xffcccccc },
    { juce::TextEditor::focusedOutlineColourId, 0xff1f76c4, 0xff1f76c4 },
    { juce::TextEditor::highlightColourId, 0xffadd8e6, 0xffadd8e6 },
    { juce::TextEditor::highlightedTextColourId, 0xff333333, 0xff333333 },
    { juce::TextEditor::shadowColourId, transparent, transparent },
    { juce::CaretComponent::caretColourId, 0xff333333, 0xff333333 },
    { juce::ComboBox::backgroundColourId, 0xffffffff, 0xffffffff },
    { juce::ComboBox::textColourId, 0xff333333, 0xff333333 },
    { juce::ComboBox::outlineColourId, 0xffcccccc, 0xffcccccc },
    { juce::ComboBox::arrowColourId, 0xff666666, 0xff666666 },
    { juce::ComboBox::buttonColourId, 0xffffffff, 0xffffffff },
    { juce::ScrollBar::thumbColourId, 0xff4d556d, 0xff9c9fa9 },
    { juce::ScrollBar::trackColourId, transparent, transparent },
    { juce::ScrollBar::backgroundColourId, transparent, transparent },
    { juce::ListBox::backgroundColourId, transparent, transparent },
    { juce::ListBox::outlineColourId, transparent, transparent },
    { juce::TreeView::backgroundColourId, transparent, transparent },
    { juce::TreeView::selectedItemBackgroundColourId, 0xff15354b, 0xffe6e6e6 },
    { juce::TooltipWindow::backgroundColourId, 0xff3a486d, 0xffffffff },
    { juce::TooltipWindow::textColourId, 0xfffafafa, 0xff333333 },
    { juce::TooltipWindow::outlineColourId, 0xff3a486d, 0xff0078ff },
    { juce::ProgressBar::backgroundColourId, 0xffbbbbbb, 0xffbbbbbb },
    { juce::ProgressBar::foregroundColourId, 0xff169dff, 0xff169dff },
    { juce::PopupMenu::backgroundColourId, 0xff252b34, 0xfff0f0f0 },
    { juce::PopupMenu::textColourId, 0xffcacaca, 0xff333333 },
    { juce::PopupMenu::headerTextColourId, 0xffcacaca, 0xff333333 },
    { juce::PopupMenu::highlightedBackgroundColourId, 0xff169dff, 0xff0078ff },
    { juce::PopupMenu::highlightedTextColourId, 0xffffffff, 0xffffffff },
    { juce::ResizableWindow::backgroundColourId, 0xff1d1f23, 0xffffffff },
    { juce::TextButton::buttonColourId, 0xff2289e7, 0xff2289e7 },
    { juce::TextButton::buttonOnColourId, 0xff1861a5, 0xff1861a5 },
    { juce::TextButton::textColourOffId, 0xffffffff, 0xffffffff },
    { juce::ToggleButton::textColourId, 0xfff0f0f0, 0xff505050 },
    { juce::ToggleButton::tickColourId, 0xff169dff, 0xff0078ff },
    { juce::ToggleButton::tickDisabledColourId, 0xff999999, 0xff999999 },
    { juce::HyperlinkButton::textColourId, 0xff169dff, 0xff0078ff },
    { juce::GroupComponent::textColourId, 0xfff0f0f0, 0xff505050 },
    { juce::GroupComponent::outlineColourId, 0xff3a4053, 0xffdcdcdc },
};
}

std::span<const SkinColour> getSkinColours() { return colours; }
