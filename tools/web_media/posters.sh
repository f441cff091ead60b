#!/bin/sh
# Draws the advertising pictures of the simulated marketing server, 200 x 300 points. Needs ImageMagick and
# fonts-wqy-microhei.
cd "$(dirname "$0")/../../dvex/www" || exit 1
font=/usr/share/fonts/truetype/wqy/wqy-microhei.ttc

# poster <file> <upper colour> <lower colour> <headline> <line> <line> <drawing>
poster()
{
    mkdir -p "$(dirname "$1")"
    convert -size 200x300 "gradient:$2-$3" -fill none -strokewidth 2 -draw "$7" \
        -stroke none -font "$font" -gravity north \
        -fill white -pointsize 30 -annotate +0+34 "$4" \
        -fill '#dfe6f5' -pointsize 14 -annotate +0+84 "$5" -annotate +0+106 "$6" \
        -fill '#ffffff28' -draw 'roundrectangle 46,252 153,279 13,13' \
        -fill white -pointsize 14 -annotate +0+257 '点击了解' \
        -strip -colors 128 "PNG8:$1"
}

host=static.tarnwick.test
candles='stroke #ff5068 fill #ff5068 rectangle 34,196 44,224 rectangle 82,172 92,206 rectangle 106,158 116,186 rectangle 154,138 164,170 line 39,188 39,232 line 87,164 87,214 line 111,150 111,190 line 159,130 159,178 stroke #20d486 fill #20d486 rectangle 58,190 68,212 rectangle 130,160 140,180 line 63,184 63,220 line 135,152 135,188'
bars='stroke none fill #ffc65c rectangle 32,206 48,236 rectangle 58,192 74,236 rectangle 84,198 100,236 rectangle 110,172 126,236 rectangle 136,156 152,236 stroke white fill none path "M 30,190 L 66,174 L 92,180 L 118,154 L 160,136"'
lesson='stroke white fill none roundrectangle 44,144 156,216 6,6 line 100,216 100,232 line 76,234 124,234 stroke none fill white path "M 90,162 L 90,198 L 120,180 Z"'
moon='stroke none fill #ffe9b0 path "M 116,146 A 44,44 0 1 0 142,206 A 36,36 0 1 1 116,146 Z" fill white circle 146,150 147,151 circle 58,158 59,159 circle 160,182 161,183'

poster "$host/carousel/signals.png" '#274a8f' '#101c38' '特色指标' '六个信号 扫描全市场' '每日收盘后自动更新' "$candles"
poster "$host/carousel/funds.png"   '#8a3b2d' '#2b1212' '资金揭秘' '高管 席位 主力' '三路资金同时看' "$bars"
poster "$host/carousel/lessons.png" '#1d6b64' '#0c2523' '精品讲堂' '图文与短片 随时看' '从入门到实战' "$lesson"
poster "$host/exit/goodbye.png"     '#3b3170' '#14102c' '明天见' '收盘后看看每日特刊' '为下一个交易日做准备' "$moon"

# The cover of the live lessons: a chart wall behind a desk. The program writes the lesson's title on its left side.
mkdir -p "$host/live"
wall='stroke #3a5a94 fill none line 0,90 640,90 line 0,160 640,160 line 0,230 640,230 line 213,20 213,290 line 426,20 426,290'
rise='stroke #ffc65c line 250,236 300,214 line 300,214 340,224 line 340,224 392,170 line 392,170 430,186 line 430,186 480,120 line 480,120 520,138 line 520,138 610,62'
desk='stroke none fill #0a1224 path "M 0,360 L 0,322 Q 320,276 640,322 L 640,360 Z" fill #ff5068 rectangle 300,244 314,274 rectangle 380,214 394,262 rectangle 470,170 484,236 rectangle 560,110 574,190 fill #20d486 rectangle 340,236 354,262 rectangle 430,206 444,240 rectangle 516,160 530,200'
convert -size 640x360 'gradient:#27478a-#0e1930' -strokewidth 1 -draw "$wall" -strokewidth 3 -draw "$rise" -strokewidth 1 -draw "$desk" \
    -strip -colors 128 "PNG8:$host/live/cover.png"
