#!/usr/bin/env python3
"""Makes the recording that the live server offers as a file: candles that grow while captions explain them, and a tick each second.
Pages draw their films themselves, by dvex/www/shared/film_player.js.
Needs ImageMagick, fonts-wqy-microhei, gstreamer1.0-tools and gstreamer1.0-plugins-good."""
import random
import subprocess
import tempfile
from pathlib import Path

FONT = "/usr/share/fonts/truetype/wqy/wqy-microhei.ttc"
FOLDER = Path(__file__).resolve().parents[2] / "dvex/www/shared/films"
WIDTH, HEIGHT, RATE, CANDLES = 640, 360, 2, 40

FILMS = {                                                # name: title, captions, seconds
    "lesson": ("盘中热点梳理", ["先看指数：量能决定高度", "再看板块：谁领涨，谁跟涨", "龙头不倒，板块不散", "缩量回踩均线，是机会不是风险", "控制仓位，永远留一手", "下节课：如何看懂资金流向"], 90),
}


def drawing(title, caption, count, prices, share):
    parts = [f"fill #2c3140 rectangle 0,{y},{WIDTH},{y}" for y in range(60, 320, 52)]
    for i in range(count):
        first, last = (300 - 220 * price for price in prices[i:i + 2])
        x, colour = 14 + i * 15.4, "#e83f3f" if last <= first else "#2fb36a"
        parts.append(f"fill {colour} rectangle {x + 4:.0f},{min(first, last) - 9:.0f},{x + 4:.0f},{max(first, last) + 9:.0f}")
        parts.append(f"fill {colour} rectangle {x:.0f},{min(first, last):.0f},{x + 8:.0f},{max(first, last) + 1:.0f}")
    parts.append(f"fill #169dff rectangle 0,{HEIGHT - 3},{WIDTH * share:.0f},{HEIGHT}")
    return ["-draw", " ".join(parts), "-fill", "#f0f0f0", "-pointsize", "22", "-annotate", "+16+34", title,
            "-fill", "#ffc65c", "-pointsize", "18", "-annotate", f"+16+{HEIGHT - 16}", caption]


def make(name, title, captions, seconds):
    random.seed(name)
    prices = [0.4]
    while len(prices) <= CANDLES:
        prices.append(min(0.95, max(0.05, prices[-1] + random.gauss(0.012, 0.06))))
    frames = seconds * RATE
    with tempfile.TemporaryDirectory() as folder:
        for i in range(frames):
            picture = drawing(title, captions[i * len(captions) // frames], 1 + i * (CANDLES - 1) // frames, prices, i / frames)
            subprocess.run(["convert", "-size", f"{WIDTH}x{HEIGHT}", "xc:#14171f", "-font", FONT, *picture, f"{folder}/{i:04}.png"], check=True)
        subprocess.run(["gst-launch-1.0", "-q", "webmmux", "name=mux", "!", "filesink", f"location={FOLDER / name}.webm",
                        "multifilesrc", f"location={folder}/%04d.png", f"caps=image/png,framerate={RATE}/1", "!", "pngdec", "!", "videoconvert", "!",
                        "vp8enc", "target-bitrate=60000", "deadline=1", f"keyframe-max-dist={10 * RATE}", "!", "queue", "!", "mux.",
                        "audiotestsrc", "wave=ticks", "freq=330", "volume=0.15", f"num-buffers={seconds * 48000 // 1024}", "!", "audio/x-raw,rate=48000,channels=1",
                        "!", "audioconvert", "!", "opusenc", "bitrate=12000", "!", "queue", "!", "mux."], check=True)


if __name__ == "__main__":
    FOLDER.mkdir(exist_ok=True)
    for film, content in FILMS.items():
        make(film, *content)
