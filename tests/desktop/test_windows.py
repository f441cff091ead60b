"""Windows beside the main one: where they open, what stays on top, and who gets the keys."""
import os
import subprocess
import tempfile
import time
import unittest

from desktop import Desktop, TOP

WIDTH, HEIGHT = 1600, 900
MAIN = "塔恩维克（v1.6.6）"
SERVICE, LOGIN, RISK = (WIDTH - 415, 15), (WIDTH - 180, 15), (60, HEIGHT - 13)   # in the title row, in the status bar


class Windows(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.folder = tempfile.TemporaryDirectory(prefix="tarnwick-windows")
        cls.addClassCleanup(cls.folder.cleanup)
        cls.desktop = Desktop(cls.folder.name)
        cls.addClassCleanup(cls.desktop.stop)
        cls.desktop.start(program=os.environ.get("TARNWICK_FOLDER", TOP / "build/Tarnwick"), size=f"{WIDTH}x{HEIGHT}")
        assert cls.desktop.wait_for(lambda: "塔恩维克" in cls.desktop.windows()), "no login window"
        time.sleep(1)
        cls.desktop.click(WIDTH // 2 + 229, HEIGHT // 2 + 200)                   # 游客登录
        assert cls.desktop.wait_for(lambda: MAIN in cls.desktop.windows()), "no main window"
        time.sleep(2)

    def tearDown(self):
        self.desktop.key("Escape", "Escape")

    def open(self, place, title):
        self.desktop.click(*place)
        self.assertTrue(self.desktop.wait_for(lambda: self.desktop.window(title), 10), title)
        time.sleep(0.3)                                                          # the window manager puts it into its frame
        return self.desktop.wait_for(lambda: self.desktop.window(title), 5)

    def close(self, title):
        self.desktop.key("Escape")
        self.assertTrue(self.desktop.wait_for(lambda: not self.desktop.window(title), 10), title)

    def picture(self, x, y, width, height):
        return subprocess.run(["import", "-window", "root", "-crop", f"{width}x{height}+{x}+{y}", "-depth", "8", "rgb:-"],
                              env=self.desktop.environment(), check=True, capture_output=True).stdout

    def test_they_open_in_the_middle(self):
        for place, title in ((SERVICE, "服务"), (RISK, "风险提示")):
            for _ in range(10):
                x, y, width, height = self.open(place, title)
                self.assertAlmostEqual(x + width / 2, WIDTH / 2, delta=2)
                self.assertAlmostEqual(y + height / 2, HEIGHT / 2, delta=2)
                self.close(title)

    def test_they_have_the_keyboard_over_a_page(self):
        self.desktop.click(448, 15)                                              # 资讯, 快讯
        time.sleep(0.7)
        self.desktop.click(460, 45)
        time.sleep(3)
        for place, title in ((SERVICE, "服务"), (LOGIN, "塔恩维克")):
            for _ in range(8):
                self.open(place, title)
                self.assertTrue(self.desktop.takes_keys(title), title)
                self.close(title)

    def test_those_on_top_stay_there(self):
        x, y, width, _ = self.open(RISK, "风险提示")
        bar = (x + 200, y + 4, width - 300, 20)
        self.assertTrue(self.desktop.wait_for(lambda: len(set(self.picture(*bar))) < 4, 5), "its title bar")
        before = self.picture(*bar)
        self.desktop.click(300, HEIGHT - 150)                                    # the main window
        time.sleep(0.5)
        self.assertEqual(self.picture(*bar), before)
        self.desktop.click(x + width - 15, y + 15)

    def test_others_go_and_come_with_the_main_window(self):
        self.open(LOGIN, "塔恩维克")
        main = self.desktop.find(f"^{MAIN[:4]}（")[0]
        self.desktop.xdotool("windowminimize", main)
        self.assertTrue(self.desktop.wait_for(lambda: not self.desktop.window("塔恩维克"), 5))
        self.desktop.xdotool("windowmap", main)
        self.assertTrue(self.desktop.wait_for(lambda: self.desktop.window("塔恩维克"), 5))
        self.close("塔恩维克")

    def test_a_notice_takes_neither_keys_nor_clicks(self):
        field, last_digit = (WIDTH - 298, HEIGHT - 24, 38, 18), (WIDTH - 266, HEIGHT - 24, 6, 18)   # without the caret, which blinks
        self.desktop.type("600000")
        self.assertTrue(self.desktop.wait_for(lambda: len(set(self.picture(*last_digit))) > 6, 10), "all digits")
        typed = self.picture(*field)
        self.desktop.key("Escape")
        self.desktop.type("600")
        self.desktop.ctl("notice", "公告", "标题", "内容")
        self.assertTrue(self.desktop.wait_for(lambda: self.desktop.window("公告"), 5))
        time.sleep(1.5)                                                          # it slides in
        self.desktop.type("000")
        self.assertTrue(self.desktop.wait_for(lambda: self.picture(*field) == typed, 5), "the keys went to the field")
        self.desktop.key("Escape")

        self.open(SERVICE, "服务")                                               # it can be closed while a dialog waits
        x, y, width, _ = self.desktop.window("公告")
        self.desktop.click(x + width - 15, y + 15)
        self.assertTrue(self.desktop.wait_for(lambda: not self.desktop.window("公告"), 5))
        self.close("服务")

    def test_a_page_takes_what_is_typed_into_it(self):
        self.desktop.click(490, 15)                                              # 工具
        time.sleep(0.5)
        x, y, *_ = self.open((527, 162), "意见反馈")
        text = (x + 18, y + 78, 200, 24)
        self.assertTrue(self.desktop.wait_for(lambda: len(set(self.picture(*text))) > 20, 20), "the page with its hint")
        self.desktop.click(x + 200, y + 120)
        time.sleep(0.3)
        empty = self.picture(*text)
        self.desktop.type("Abc1")
        self.assertTrue(self.desktop.wait_for(lambda: self.picture(*text) != empty, 5), "the page got it")
        self.desktop.click(300, HEIGHT - 150)                                    # the main window, with the mouse over the page then
        time.sleep(0.3)
        self.desktop.move(x + 200, y + 120)
        time.sleep(0.7)
        typed = self.picture(*text)
        self.desktop.type("6")
        time.sleep(0.7)
        self.assertEqual(self.picture(*text), typed)
        self.desktop.key("Escape")
        self.desktop.click(x + 905, y + 15)


if __name__ == "__main__":
    unittest.main()
