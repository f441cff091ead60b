// The window 画线设置 while the free-hand brush is open: its colour and width. The strokes follow while the user tries.
#pragma once

class Brush;

void showBrushSettings (Brush& brush);                   // modal
