#!/usr/bin/env python3
"""Makes the pinyin table of the search (data/system/PinYin.txt) and the initials of GB2312's second level, both from the
readings of the Unicode data in ICU (uconv, Debian package icu-devtools), so that they always agree."""
import pathlib
import subprocess
import sys

ROOT = pathlib.Path(__file__).resolve().parents[2]

# Characters with several readings: here the one of company names and places counts.
COMPANY_READINGS = {
    "重": "CHONG", "长": "CHANG", "行": "HANG", "乐": "LE", "都": "DU", "厦": "XIA", "参": "CAN", "万": "WAN", "柏": "BAI",
    "单": "SHAN", "藏": "ZANG", "朝": "CHAO", "会": "HUI", "系": "XI", "率": "LU", "解": "JIE", "石": "SHI", "传": "CHUAN",
    "车": "CHE", "合": "HE", "区": "QU", "种": "ZHONG", "广": "GUANG", "贾": "JIA", "泊": "BO", "弹": "DAN", "莞": "GUAN",
    "番": "PAN", "亳": "BO", "蚌": "BENG", "曾": "ZENG", "盛": "SHENG", "沈": "SHEN", "洗": "XI", "调": "TIAO", "大": "DA",
    "薄": "BO", "给": "JI", "强": "QIANG", "还": "HUAN", "得": "DE", "地": "DI", "的": "DE", "了": "LE", "着": "ZHE",
    "尔": "ER", "什": "SHEN", "似": "SI", "奇": "QI", "说": "SHUO", "和": "HE", "中": "ZHONG", "为": "WEI", "红": "HONG",
    "空": "KONG", "血": "XUE", "色": "SE", "露": "LU", "熟": "SHU", "虹": "HONG", "卡": "KA", "咖": "KA", "壳": "KE",
    "晟": "SHENG", "匙": "CHI", "脯": "FU", "蛤": "GE", "咯": "KA", "咳": "KE", "傀": "KUI", "埔": "PU", "茄": "QIE", "炔": "QUE",
    "伺": "SI", "畜": "XU", "吁": "YU", "轧": "ZHA", "辗": "ZHAN", "椎": "ZHUI",
}
# Parts of characters, which have no reading of their own.
COMPONENTS = "丨丿丶匚刂冂亻勹亠冫冖讠卩阝廴凵艹廾扌囗彳彡犭夂饣忄丬氵宀辶彐屮纟攵灬礻肀钅疒衤虍"


def gb2312(first_row, last_row):
    for row in range(first_row, last_row + 1):
        for cell in range(1, 95):
            try:
                yield bytes((row + 160, cell + 160)).decode("gb2312")
            except UnicodeDecodeError:
                yield None


def readings(characters):
    text = "\n".join(characters)
    latin = subprocess.run(["uconv", "-x", "Han-Latin; Latin-ASCII; Upper"], input=text, capture_output=True, text=True, check=True)
    found = dict(zip(characters, latin.stdout.split("\n")))
    found.update({c: r for c, r in COMPANY_READINGS.items() if c in found})
    return found


def main():
    extra = "".join(sys.argv[1:])                        # further characters, those of security names
    characters = [c for c in gb2312(16, 87) if c]
    characters += [c for c in dict.fromkeys(extra) if c not in characters]
    table = readings(characters)

    missing = [c for c, reading in table.items() if not reading.isascii() or not reading.isalpha()]
    if missing:
        sys.exit("no reading for " + "".join(missing))

    lines = (f"{character} {reading}\n" for character, reading in table.items())
    (ROOT / "data/system/PinYin.txt").write_text("".join(lines), encoding="utf-8")

    letters = "".join("[" if c is None or c in COMPONENTS else table[c][0] for c in gb2312(56, 87))
    rows = "\n".join(f'    "{letters[i:i + 94]}"' for i in range(0, len(letters), 94))
    (ROOT / "Source/constants/PinyinInitials.h").write_text(
        "// First letters of the characters in GB2312's rows 56 to 87, in code order; \"[\" for parts without a reading.\n"
        "// Made by tools/pinyin.\n#pragma once\n\n#include \"constants/ConstantText.h\"\n\n"
        f"inline constexpr ConstantText SecondLevelInitials =\n{rows};\n", encoding="utf-8")


main()
