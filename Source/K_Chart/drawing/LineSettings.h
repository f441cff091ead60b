// The window 画线设置, in which the user changes the style of his drawings.
#pragma once

class CLine_Manager;

void showLineSettings (CLine_Manager& drawings);         // modal
bool askToDeleteAllLines();
