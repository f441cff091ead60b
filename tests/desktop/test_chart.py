"""The K-line chart as its user leaves it and finds it again."""
import json
import os
import signal
import tempfile
import time
import unittest

from desktop import Desktop, TOP

WIDTH, HEIGHT = 1600, 900
WEEKS, MONTHS = 6, 7


class Chart(unittest.TestCase):
    def setUp(self):
        folder = tempfile.TemporaryDirectory(prefix="tarnwick-chart")
        self.addCleanup(folder.cleanup)
        self.desktop = Desktop(folder.name)
        self.addCleanup(self.desktop.stop)

    def open_chart(self, **options):
        self.desktop.start(program=os.environ.get("TARNWICK_FOLDER", TOP / "build/Tarnwick"), size=f"{WIDTH}x{HEIGHT}", **options)
        self.assertTrue(self.desktop.wait_for(lambda: "塔恩维克" in self.desktop.windows()), "no login window")
        time.sleep(1)
        self.desktop.click(WIDTH // 2 + 229, HEIGHT // 2 + 200)                  # 游客登录
        self.assertTrue(self.desktop.wait_for(lambda: any("v1" in title for title in self.desktop.windows())), "no main window")
        time.sleep(2)
        self.desktop.type("600000")
        time.sleep(0.5)
        self.desktop.key("Return")
        time.sleep(1.5)
        self.desktop.key("F5")                                                   # from the minutes to the bars
        time.sleep(1.5)

    def saved(self, key):
        for file in self.desktop.run_folder.glob("UserCustom/**/customArchive.json"):
            try:
                chart = json.loads(file.read_text(encoding="utf-8")).get("k_chart")
            except ValueError:
                continue                                                         # it is being written
            if chart:
                return chart[key]
        return None

    def expect_saved(self, key, value):
        self.assertTrue(self.desktop.wait_for(lambda: self.saved(key) == value, 5), f"{key}: {self.saved(key)}")

    def test_a_killed_program_finds_the_chart_as_it_was(self):
        self.open_chart()
        self.desktop.key("F8")
        self.expect_saved("Period", WEEKS)
        self.desktop.key("alt+4")
        self.expect_saved("SubChart", ["VOL", "MACD", "DMA"])

        os.kill(self.desktop.state["program"][0], signal.SIGKILL)
        time.sleep(1)
        self.open_chart(keep=True)
        self.desktop.key("F8")
        self.expect_saved("Period", MONTHS)
        self.assertEqual(self.saved("SubChart"), ["VOL", "MACD", "DMA"])
        self.assertTrue(self.desktop.program_runs())


if __name__ == "__main__":
    unittest.main()
