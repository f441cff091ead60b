// The window 画线设置: one row per tool, beside it the style that all its objects share, or the text of the chosen note. The chart
// follows while the user tries.
#pragma once

class CLine_Manager;

void showLineSettings (CLine_Manager& drawings);         // modal
bool askToDeleteAllLines();
