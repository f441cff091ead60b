"""From start to end: signing in, what is kept, a second copy, and leaving."""
import json
import os
import signal
import time
import unittest

from program_case import LOGIN, MAIN, MENU, PATIENCE, ProgramCase

DARK_TITLE, LIGHT_TITLE, LIGHT_MAIN = "252B34", "E6E6E6", "F0F0F0"


class Account(ProgramCase):
    width, height = 1920, 1080

    def setUp(self):
        self.open_program()

    def tearDown(self):
        self.desktop.stop_program()
        if self.program.poll() is None:                  # the first of two copies
            self.program.kill()
            self.program.wait()
        super().tearDown()

    def expect_end(self, process):
        self.assertEqual(process.wait(PATIENCE), 0)

    def title_colour(self, title):
        left, top, width, _ = self.desktop.window(title)
        return self.desktop.colour(left + width // 2, top + 5)

    def accept_notice(self):
        """重新登录. An early click may have been meant for something else, and is no answer."""
        self.expect_keys("提醒")
        self.expect(lambda: time.sleep(1.5) or not self.desktop.window("提醒") or self.desktop.click_in("提醒", 135, 266), "no click counts")

    # --- tests

    def test_settings_outlive_the_program(self):
        self.expect_equal(lambda: self.title_colour(LOGIN), DARK_TITLE)
        self.enter_as_visitor()
        width = self.desktop.window(MAIN)[2]
        self.desktop.click_in(MAIN, width - 121, 15)     # the shirt, then the white one of two skins
        self.choose(width - 80, 75)
        self.expect_equal(lambda: self.title_colour(MAIN), LIGHT_MAIN)

        self.desktop.click_in(MAIN, width - 15, 15)
        self.assertGreater(self.expect_keys("退出登录")[3], 300, "its buttons are out of sight")
        self.desktop.key("Return")
        self.expect_end(self.program)

        self.open_program(keep=True)
        self.expect_equal(lambda: self.title_colour(LOGIN), LIGHT_TITLE)
        self.desktop.key("Escape")
        self.expect_end(self.program)

    def test_signing_in_needs_no_mouse(self):
        password = self.account("demo16")["password"]
        self.desktop.key("Tab", "Tab", "Tab", "Return")
        self.expect_keys("找回密码")
        self.desktop.key("Escape")
        self.expect_keys(LOGIN)                          # and the cursor is back in the first field
        self.sign_in("demo16")
        self.expect_window(MAIN)
        self.program.send_signal(signal.SIGTERM)         # as the end of a desktop session
        self.expect_end(self.program)

        users = self.desktop.run_folder / "UserCustom/set.xml"
        self.assertIn("demo16", users.read_text())
        self.assertNotIn(password, users.read_text())
        self.assertEqual(users.stat().st_mode & 0o777, 0o600)

        self.open_program(keep=True)                     # he is remembered, and the password is all that is missing
        self.desktop.type(password)
        self.desktop.key("Return")
        self.expect_window(MAIN)

    def test_another_way_to_sign_in_lies_over_the_login(self):
        x, y, *_ = self.desktop.window(LOGIN)
        self.desktop.key("shift+Tab", "shift+Tab", "shift+Tab", "Return")        # past the links to the last tab
        self.expect_keys("微信登录")
        self.expect(lambda: self.desktop.colour(x + 560, y + 60) != "FFFFFF", "the login covers it")
        self.desktop.key("Escape")
        self.expect_keys(LOGIN)
        self.desktop.key("Return")                       # its button has the keyboard, not the first tab
        self.expect_keys("微信登录")

    def test_not_all_that_is_told_of_an_account_is_a_sign_in(self):
        self.sign_in("demo16")
        self.expect_home()
        push = {"nodePath": "/sso", "nodeContent": "手机客户端"}
        self.desktop.ctl("push", "sso", json.dumps({"code": 1102, "data": push}))
        self.desktop.ctl("notice", "公告", "标题", "内容")
        self.expect_window("公告")                       # what came before has been heard, too
        self.assertIsNone(self.desktop.window("提醒"))
        self.desktop.ctl("push", "sso", json.dumps({"code": 1101, "data": push}))
        self.expect_window("提醒")

    def test_a_page_closes_with_its_right(self):
        self.sign_in("demo16")
        self.expect_home()
        self.expect(lambda: self.registered("ztzb"), "the home page follows limit-ups")
        self.desktop.type("615")                         # 热点星空
        self.desktop.key("Return")
        self.expect_equal(lambda: self.registered("ztzb"), [], "another page")
        self.desktop.ctl("right", "10139=listed")
        self.expect(lambda: self.registered("ztzb"), "the page is still open")

    def test_another_user_signs_in_over_an_open_dialog(self):
        self.sign_in("demo16")
        self.expect_home()
        self.desktop.ctl("elsewhere", "group", "自选股", "SH600036")
        self.expect(lambda: "SH600036" in self.registered("IFullQuoteStock"), "the home page lists it")
        for entry in (304, 248):                         # 报价, 自选股四股同列; 四股同列 then has the same shares
            self.desktop.click_in(MAIN, 223, 15)
            self.choose(278, entry)
            self.expect_equal(lambda: self.registered("IMinStock"), ["SH600036"])
        self.desktop.click_in(MAIN, 178, 15)             # 系统, 系统设置
        self.choose(212, 104)
        self.expect_keys("系统设置")
        self.desktop.ctl("elsewhere", "login")
        self.accept_notice()
        self.expect_keys(LOGIN)
        self.desktop.click_in(LOGIN, 400, 170)           # the name, right above the dialog
        self.desktop.key("ctrl+a")
        self.sign_in("demo32")
        self.expect_gone("系统设置")
        self.expect_keys(MAIN)
        self.assertIn("demo32", (self.desktop.run_folder / "UserCustom/set.xml").read_text())
        self.expect(lambda: "SH600036" not in self.registered("IMinStock"), "the former user's shares are on show")

        self.desktop.click_in(MAIN, self.width - 170, 15)                        # his name
        self.expect_keys("个人中心")
        self.desktop.click_in(MAIN, self.width - 15, 15)
        self.expect_keys("退出登录")
        self.desktop.click_in("退出登录", 309, 213)      # 切换账户
        self.expect_keys(LOGIN)
        self.enter_as_visitor()
        time.sleep(1)
        self.assertTrue(self.desktop.takes_keys(MAIN), "the closed window invites him to register")

        self.desktop.type("600519")
        self.desktop.key("Return")
        self.expect_equal(lambda: self.registered("IMinStock"), ["SH600519"])
        self.desktop.click_in(MAIN, self.width - 230, 15)                        # 游客
        self.expect_keys("个人中心")
        self.desktop.click_in(MAIN, self.width - 179, 15)                        # 登录
        self.expect_keys(LOGIN)
        self.desktop.type(self.account("demo32")["password"])
        self.desktop.key("Return")
        self.expect_gone(LOGIN)
        time.sleep(1)
        self.assertTrue(self.desktop.takes_keys(MAIN), "the window behind comes to the front")
        self.assertEqual(self.registered("IMinStock"), ["SH600519"], "his chart closed")

    def test_no_login_closed_at_once_comes_back_dead(self):
        self.sign_in("demo16")
        self.expect_home()
        self.desktop.key("ctrl+f")
        self.expect_keys("公式管理")
        self.desktop.ctl("elsewhere", "login")
        self.accept_notice()
        self.expect_keys(LOGIN)
        self.desktop.xdotool("key", "Escape", "sleep", 0.03, "key", "Escape")
        time.sleep(2)
        if self.desktop.window(LOGIN):                   # the login is offered twice, and the second key can come too early
            self.desktop.key("Escape")
        self.expect_gone(LOGIN)

    def test_no_window_hides_the_login(self):
        self.sign_in("demo16")
        self.expect_home()
        self.desktop.click(490, 15)                      # 工具, 意见反馈
        self.choose(527, 162)
        left, top, _, height = self.expect_keys("意见反馈")
        self.desktop.ctl("elsewhere", "login")
        self.accept_notice()
        login = self.expect_keys(LOGIN)
        main = self.minimise()
        self.expect_gone(LOGIN)
        self.desktop.restore(main)
        self.expect_keys(LOGIN)
        for _ in range(2):                               # the second click finds the keyboard there
            self.desktop.click(left + 30, top + height - 30)
            self.expect_keys("意见反馈")
        self.expect_equal(lambda: self.desktop.colour(login[0] + 560, login[1] + 60), "FFFFFF", "the login lies over it")
        self.desktop.click_in(LOGIN, 400, 225)
        self.desktop.type(self.account("demo16")["password"])
        self.desktop.key("Return")
        self.expect_gone(LOGIN)

    def test_a_click_beside_a_dialog_brings_no_other_window_forward(self):
        self.sign_in("demo16")
        self.expect_home()
        self.desktop.click(139, 50)                      # 成长
        self.expect_keys("成长课堂")
        self.desktop.click(60, self.height - 100)
        self.expect_keys(MAIN)
        self.desktop.key("ctrl+f")
        x, y, *_ = self.expect_keys("公式管理")
        self.desktop.click(x + 170, y + 246)             # 交易系统
        self.desktop.click(x + 60, y + 642)              # 新建
        self.expect_keys("新建公式组")
        self.desktop.click(x + 60, y + 642)
        time.sleep(1)
        self.assertEqual(self.desktop.colour(x + 100, y + 500), "FFFFFF", "公式管理 is still in sight")

        self.desktop.request_close(self.desktop.find("^公式管理$")[0])
        time.sleep(1)
        self.expect_keys("新建公式组")
        self.desktop.key("Escape")
        time.sleep(1)
        self.expect_keys("公式管理")                     # the request isn't kept for later

    def test_a_question_stays_when_the_window_below_is_minimised(self):
        self.sign_in("demo16")
        self.expect_home()
        self.desktop.click(139, 50)                      # 成长
        self.expect_keys("成长课堂")
        self.desktop.ctl("elsewhere", "login")
        self.expect_keys("提醒")
        self.minimise("成长课堂")
        time.sleep(1)
        self.expect_keys("提醒")

    def test_what_came_while_all_was_minimised_is_in_front_afterwards(self):
        self.sign_in("demo16")
        self.expect_home()
        main = self.minimise()
        self.desktop.ctl("elsewhere", "login")
        x, y, *_ = self.expect_keys("提醒")
        self.desktop.restore(main)
        self.expect_window(MAIN)
        time.sleep(1)
        self.assertEqual(self.desktop.colour(x + 20, y + 60), "FFFFFF", "it lies over the main window")

    def test_signing_in_again_brings_the_main_window_back(self):
        self.sign_in("demo16")
        self.expect_home()
        self.desktop.type("600519")
        self.desktop.key("Return")
        self.expect_equal(lambda: self.registered("IMinStock"), ["SH600519"])
        self.minimise()
        self.desktop.ctl("elsewhere", "login")
        self.accept_notice()
        self.expect_keys(LOGIN)
        self.desktop.key("Escape")
        time.sleep(1)
        self.expect_keys(LOGIN)                          # it is offered twice
        self.desktop.type(self.account("demo16")["password"])
        self.desktop.key("Return")
        self.expect_keys(MAIN)
        time.sleep(1)
        self.assertEqual(self.registered("IMinStock"), ["SH600519"], "his chart closed")

    def test_what_is_meant_for_something_else_answers_no_notice(self):
        self.sign_in("demo16")
        self.expect_home()
        self.desktop.ctl("elsewhere", "login")
        self.expect_keys("提醒")
        time.sleep(1.5)                                  # it would take an answer by now
        self.desktop.key("a")                            # but he is typing
        os.kill(self.program.pid, signal.SIGSTOP)        # a busy moment, in which he goes on
        time.sleep(1.5)
        self.desktop.click_in("提醒", 135, 266)
        self.desktop.key("Tab", "Return")
        os.kill(self.program.pid, signal.SIGCONT)
        time.sleep(2)
        self.assertTrue(self.desktop.window("提醒"), "it is answered")

        def is_answered():                               # once the program has had a quiet second, however busy it is
            self.desktop.key("Tab", "Return")
            return self.desktop.wait_for(lambda: not self.desktop.window("提醒"), 3)
        self.expect(is_answered, "keys don't answer it")

    def test_a_declined_notice_leaves_a_running_login_alone(self):
        self.sign_in("demo16")
        self.expect_home()
        self.desktop.click_in(MAIN, self.desktop.window(MAIN)[2] - 15, 15)
        self.expect_keys("退出登录")
        self.desktop.click_in("退出登录", 309, 213)      # 切换账户
        self.expect_keys(LOGIN)
        self.desktop.ctl("next", "dvex::QZdata_postLogin", "delay=8000")
        self.sign_in("demo32")
        self.desktop.ctl("elsewhere", "login")
        self.expect_keys("提醒")
        self.desktop.key("Escape")
        self.expect_gone(LOGIN)
        self.assertIn("demo32", (self.desktop.run_folder / "UserCustom/set.xml").read_text())

    def test_leaving_by_the_menu_needs_no_further_event(self):
        self.enter_as_visitor()
        self.desktop.click_in(MAIN, 178, 15)             # 系统, its last entry
        self.choose(211, 304)
        self.expect_keys("退出登录")
        self.expect_gone(MENU)
        self.desktop.key("Return")
        self.expect_end(self.program)

    def test_a_second_copy_asks_first(self):
        self.enter_as_visitor()
        second = self.desktop.start_program()
        self.expect_keys("提示")
        self.desktop.key("Escape")
        self.expect_end(second)
        self.assertIsNone(self.program.poll(), "the first copy stays")

        second = self.desktop.start_program()
        self.expect_keys("提示")
        self.desktop.key("Return")
        self.expect_end(self.program)
        self.expect_window(LOGIN)


if __name__ == "__main__":
    unittest.main()
