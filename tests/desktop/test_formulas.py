"""A formula of the user's own, from the first key to the chart of the next day."""
import json
import os
import signal
import tempfile
import time
import unittest

from desktop import Desktop, TOP

LOGIN, MAIN, MANAGER, EDITOR = "塔恩维克", "塔恩维克（v1.6.6）", "公式管理", "公式编辑器-新建"
QUICK = "[ctl]\non=1\n[net]\ndelay=1-5\n"
VISITOR_LINK = (545, 445)                                # in the login window
FIRST_CATEGORY, NEW, PREVIEW = (60, 94), (71, 654), (728, 654)                   # in the manager
SOURCE, OK = (530, 450), (618, 654)                      # in the editor


class Formulas(unittest.TestCase):
    def setUp(self):
        folder = tempfile.TemporaryDirectory(prefix="tarnwick-formulas")
        self.addCleanup(folder.cleanup)
        self.desktop = Desktop(folder.name)
        self.addCleanup(self.desktop.stop)

    def expect_window(self, title):
        self.assertTrue(self.desktop.wait_for(lambda: self.desktop.window(title), 30), f"no window {title}: {self.desktop.windows()}")
        time.sleep(1)                                    # until it has the keyboard

    def open_program(self, **options):
        self.desktop.start(program=os.environ.get("TARNWICK_FOLDER", TOP / "build/Tarnwick"), size="1280x768", settings=QUICK, **options)
        self.expect_window(LOGIN)
        self.desktop.click_in(LOGIN, *VISITOR_LINK)
        self.expect_window(MAIN)

    def indicators(self):
        """Those over the candles, as the chart has kept them."""
        for file in self.desktop.run_folder.glob("UserCustom/**/customArchive.json"):
            try:
                chart = json.loads(file.read_text(encoding="utf-8")).get("k_chart")
            except ValueError:
                continue                                 # it is being written
            if chart:
                return chart["MainChart"]
        return []

    def test_a_new_formula_outlives_a_killed_program(self):
        self.open_program()
        self.desktop.key("ctrl+f")
        self.expect_window(MANAGER)
        self.desktop.click_in(MANAGER, *FIRST_CATEGORY)
        self.desktop.click_in(MANAGER, *NEW)
        self.expect_window("新建公式组")
        self.desktop.type("我的")
        self.desktop.key("Return")
        self.expect_window("提示")
        self.desktop.key("Return")                       # 添加
        self.expect_window(EDITOR)
        self.desktop.type("测试")
        self.desktop.click_in(EDITOR, *SOURCE)
        time.sleep(0.5)
        self.desktop.type("A:MA(C,7);")
        time.sleep(0.5)
        self.desktop.click_in(EDITOR, *OK)
        self.assertTrue(self.desktop.wait_for(lambda: not self.desktop.window(EDITOR)), "it wasn't saved")
        time.sleep(1)
        self.desktop.click_in(MANAGER, *PREVIEW)         # it is marked
        self.assertTrue(self.desktop.wait_for(lambda: self.indicators() == ["测试"]), self.indicators())

        os.kill(self.desktop.state["program"][0], signal.SIGKILL)
        time.sleep(1)
        self.open_program(keep=True)
        self.desktop.key("ctrl+f")
        self.expect_window(MANAGER)
        self.desktop.type("测试")
        self.desktop.key("Return")
        time.sleep(1)
        self.desktop.click_in(MANAGER, *PREVIEW)
        time.sleep(2)
        self.desktop.key("Escape")
        self.assertTrue(self.desktop.wait_for(lambda: not self.desktop.window(MANAGER)))
        self.desktop.key("alt+4")                        # the chart keeps its arrangement anew
        time.sleep(2)
        self.assertEqual(self.indicators(), ["测试"])


if __name__ == "__main__":
    unittest.main()
