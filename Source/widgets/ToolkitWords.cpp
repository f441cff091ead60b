#include "widgets/ToolkitWords.h"

// "what the toolkit says" = "what the user reads". FLNM stands for a file.
constexpr const char* words = R"words(
"OK" = "确定"
"Cancel" = "取消"
"Yes" = "是"
"No" = "否"

"Cut" = "剪切"
"Copy" = "复制"
"Paste" = "粘贴"
"Delete" = "删除"
"Select All" = "全选"
"Undo" = "撤销"
"Redo" = "重做"
"(no choices)" = "（无选项）"

"Open" = "打开"
"Save" = "保存"
"Choose" = "选择"
"file:" = "文件名："
"Go up to parent directory" = "上一级文件夹"
"Home folder" = "主文件夹"
"Desktop" = "桌面"
"Documents" = "文档"
"Music" = "音乐"
"Pictures" = "图片"
"New Folder" = "新建文件夹"
"Please enter the name for the folder" = "请输入文件夹名称"
"Create Folder" = "新建"
"Couldn't create the folder!" = "无法新建文件夹！"
"File already exists" = "文件已存在"
"There's already a file called: FLNM" = "已有同名文件：FLNM"
"Are you sure you want to overwrite it?" = "确定要替换它吗？"
"Overwrite" = "替换"

"red" = "红"
"green" = "绿"
"blue" = "蓝"
"alpha" = "不透明"
)words";

void translateToolkit() { juce::LocalisedStrings::setCurrentMappings (new juce::LocalisedStrings (juce::String::fromUTF8 (words), false)); }
