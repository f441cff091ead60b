#!/usr/bin/env python3
"""How long a user waits at the start: until he can sign in, and from there to the main window.

  startup.py [RUN-FOLDER] [--runs 5]

Prints the median and the slowest of the runs. The first start after a build reads everything from the disk and is left out.
"""
import argparse
import statistics
import sys
import tempfile
import time
from pathlib import Path

sys.path.insert(0, str(Path(__file__).resolve().parents[1] / "tests/desktop"))
from desktop import Desktop, TOP

LOGIN, MAIN = "塔恩维克", "塔恩维克（v1.6.6）"
VISITOR_LINK = (545, 445)


def main():
    parser = argparse.ArgumentParser()
    parser.add_argument("program", nargs="?", default=TOP / "build/Tarnwick")
    parser.add_argument("--runs", type=int, default=5)
    options = parser.parse_args()

    times = {"start to login dialog": [], "login to main window": []}
    with tempfile.TemporaryDirectory(prefix="tarnwick-bench-") as folder:
        desktop = Desktop(folder)

        def seconds_until(title, action):
            begin = time.perf_counter()
            action()
            while not desktop.window(title):
                if time.perf_counter() - begin > 60:
                    sys.exit(f"no window {title}")
            return time.perf_counter() - begin

        try:
            desktop.start(options.program)
            for run in range(options.runs + 1):
                desktop.stop_program()
                to_login = seconds_until(LOGIN, desktop.start_program)
                time.sleep(1)
                to_main = seconds_until(MAIN, lambda: desktop.click_in(LOGIN, *VISITOR_LINK))
                if run > 0:
                    for figures, figure in zip(times.values(), (to_login, to_main)):
                        figures.append(figure)
        finally:
            desktop.stop()

    for name, figures in times.items():
        print(f"{name:24}{statistics.median(figures) * 1000:6.0f} ms   slowest {max(figures) * 1000:.0f} ms")


main()
