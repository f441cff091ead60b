"""Windows beside the main one: where they open, what stays on top, and who gets the keys."""
import itertools
import os
import re
import signal
import subprocess
import time
import unittest
from pathlib import Path

from program_case import LOGIN, MAIN, MENU, ProgramCase

WIDTH, HEIGHT = ProgramCase.width, ProgramCase.height
SERVICE, SIGN_IN, RISK = (WIDTH - 415, 15), (WIDTH - 180, 15), (60, HEIGHT - 13)   # in the title row, in the status bar
LESSONS = (WIDTH - 53, HEIGHT - 210)                     # 历史解盘课>>
STATUS_BAR = 46
FIELD = (WIDTH - 298, HEIGHT - 24, 38, 18)               # what is typed into the search field, without the caret, which blinks


class Windows(ProgramCase):
    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        cls.open_program()
        cls.desktop.key("shift+Tab", "shift+Tab", "shift+Tab", "Return")
        cls.expect_keys("微信登录")                      # one that is older than the main window
        cls.desktop.key("Escape")
        cls.expect_keys(LOGIN)
        cls.enter_as_visitor()

    def tearDown(self):
        super().tearDown()
        self.desktop.key("Escape", "Escape")

    def open(self, place, title):
        self.desktop.click(*place)
        return self.expect_keys(title)

    def close(self, title):
        self.desktop.key("Escape")
        self.expect_gone(title)

    def use_main_window(self):
        """Until it has answered."""
        self.desktop.click(300, HEIGHT - 150)
        self.expect_keys(MAIN)

    def type_into_search(self, text):
        before = self.desktop.picture(*FIELD)
        self.desktop.type(text)
        self.expect(lambda: self.desktop.picture(*FIELD) != before, "the search field")

    def test_they_open_in_the_middle(self):
        for place, title in ((SERVICE, "服务"), (RISK, "风险提示")):
            for _ in range(10):
                x, y, width, height = self.open(place, title)
                self.assertAlmostEqual(x + width / 2, WIDTH / 2, delta=2)
                self.assertAlmostEqual(y + height / 2, HEIGHT / 2, delta=2)
                self.close(title)

    def test_one_that_was_maximised_by_the_desktop_finds_back_to_its_own_size(self):
        title = "回看历史"
        place = self.open(LESSONS, title)
        window = lambda: self.desktop.find(f"^{title}$")[-1:]
        maximised = window()
        self.desktop.maximise(*maximised)
        self.expect(lambda: self.desktop.window(title) != place, "it isn't maximised")
        time.sleep(0.5)                                  # the program hears of it a little later
        self.desktop.click(WIDTH - 105, 15)              # its pin: the toolkit makes another window for it
        self.expect(lambda: window() not in ([], maximised), "it is still pinned")
        self.expect_keys(title)
        self.desktop.maximise(*window(), False)
        self.expect_equal(lambda: self.desktop.window(title), place, "unpinned")
        self.desktop.maximise(*window())
        self.expect(lambda: self.desktop.window(title) != place, "it isn't maximised")
        self.close(title)
        self.open(LESSONS, title)
        self.expect_equal(lambda: self.desktop.window(title), place)

    def test_they_have_the_keyboard_over_a_page(self):
        self.desktop.click(448, 15)                      # 资讯, 快讯
        self.choose(460, 45)
        time.sleep(3)                                    # a page that has just loaded may want the keyboard
        for place, title in ((SERVICE, "服务"), (SIGN_IN, LOGIN)):
            for _ in range(8):
                self.open(place, title)
                self.close(title)

    def test_another_page_comes_where_the_user_has_moved_the_window(self):
        x, y, *_ = self.open(RISK, "风险提示")
        self.desktop.drag(x + 200, y + 15, x + 300, y - 35)
        self.expect_equal(lambda: self.desktop.window("风险提示")[:2], (x + 100, y - 50))
        self.use_main_window()
        self.open(RISK, "风险提示")
        self.assertEqual(self.desktop.window("风险提示")[:2], (x + 100, y - 50))

    def test_those_on_top_stay_there(self):
        x, y, width, _ = self.open(RISK, "风险提示")
        bar = (x + 200, y + 4, width - 300, 20)
        self.expect(lambda: len(set(self.desktop.picture(*bar))) < 4, "its title bar")
        before = self.desktop.picture(*bar)
        self.use_main_window()
        self.type_into_search("6")                       # by then it has drawn all that it shows
        self.assertEqual(self.desktop.picture(*bar), before)
        self.desktop.key("Escape")
        self.desktop.click(x + width - 15, y + 15)

    def test_one_that_only_stays_on_top_gets_no_keys_of_others(self):
        self.open(RISK, "风险提示")
        self.use_main_window()
        self.desktop.key("ctrl+f")
        self.expect_keys("公式管理")
        self.close("公式管理")
        self.expect_keys(MAIN)
        main = self.minimise()
        self.expect_gone("风险提示")
        self.desktop.restore(main)
        self.expect_window("风险提示")
        time.sleep(0.5)                                  # they come one by one
        self.assertTrue(self.desktop.takes_keys(MAIN))
        self.desktop.request_close(self.desktop.find("^风险提示$")[0])
        self.expect_gone("风险提示")

    def test_others_go_and_come_with_the_main_window(self):
        self.open(SIGN_IN, LOGIN)
        main = self.minimise()
        self.expect_gone(LOGIN)
        self.desktop.restore(main)
        self.expect_keys(LOGIN)
        self.close(LOGIN)

    def test_the_main_window_is_maximised_by_the_desktop_too(self):
        full = self.desktop.window(MAIN)
        button = (WIDTH - 56, 3, 24, 24)                 # which makes it smaller again
        before = self.desktop.picture(*button)
        main = self.desktop.find(f"^{re.escape(MAIN)}$")[-1]
        self.desktop.maximise(main, False)
        x, y, width, _ = self.expect(lambda: (place := self.desktop.place_of(main)) != full and place, "a smaller window")
        time.sleep(0.5)                                  # the program hears of it a little later
        self.desktop.drag(x + width // 2 + 100, y + 15, x + width // 2 + 60, y + 45)
        self.expect_equal(lambda: self.desktop.place_of(main)[:2], (x - 40, y + 30), "moved by its title row")
        self.desktop.maximise(main)
        self.expect_equal(lambda: self.desktop.place_of(main), full)
        self.expect(lambda: self.desktop.picture(*button) == before, "the program has heard of it")
        for size in ((1280, 768), full[2:]):
            left, top, *_ = self.desktop.place_of(main)
            self.desktop.click(left + 740, top + 15, times=2)
            self.expect_equal(lambda: self.desktop.place_of(main)[2:], size, "by a double click")

    def test_the_main_window_gets_the_size_that_its_user_wants_if_not_too_small(self):
        main = self.desktop.find(f"^{re.escape(MAIN)}$")[-1]
        self.desktop.maximise(main, False)
        for wanted, size in (((1400, 800), (1400, 800)), ((800, 600), (1280, 768))):
            self.desktop.xdotool("windowsize", main, *wanted)
            self.expect_equal(lambda: self.desktop.place_of(main)[2:], size)
        x, y, width, height = self.desktop.place_of(main)
        self.desktop.drag(x + 1, y + 200, x - 59, y + 200)
        self.expect_equal(lambda: self.desktop.place_of(main), (x - 60, y, width + 60, height), "its left edge follows the mouse")
        x, width = x - 60, width + 60
        right, bottom = x + width - 2, y + height - 2
        self.desktop.drag(right, bottom, right + 40, bottom + 30)
        time.sleep(0.5)
        self.program.send_signal(signal.SIGSTOP)
        self.desktop.click(right + 40, bottom + 30)      # over before the program hears of it
        self.program.send_signal(signal.SIGCONT)
        time.sleep(0.5)
        self.desktop.move(x + 700, y + 300)              # which has no part in it any more
        time.sleep(0.5)
        self.expect_equal(lambda: self.desktop.place_of(main)[2:], (width + 40, height + 30))
        self.desktop.maximise(main)
        self.expect_equal(lambda: self.desktop.place_of(main)[2:], (WIDTH, HEIGHT))

    def test_a_menu_goes_with_the_minimising(self):
        self.desktop.click(300, HEIGHT - 150, button=3)
        self.expect_window(MENU)
        main = self.minimise()
        self.expect_gone(MENU)
        self.desktop.restore(main)
        self.expect_keys(MAIN)

    def test_another_program_closes_the_menu_and_leaves_no_key_down(self):
        other = subprocess.Popen(["xev", "-name", "other"], env=self.desktop.environment(), stdout=subprocess.DEVNULL)
        self.addCleanup(other.wait)
        self.addCleanup(other.kill)
        self.expect_window("other")
        self.use_main_window()
        self.desktop.click(178, 15)                      # 系统; the mouse stays outside the menu
        self.expect_window(MENU)
        self.desktop.key("alt+Tab")
        self.expect_keys("other")
        self.expect_gone(MENU)
        self.assertTrue(self.desktop.takes_keys("other"))
        self.use_main_window()
        for title in ("other", MAIN):
            self.desktop.key("alt+Tab")
            self.expect_keys(title)
        self.type_into_search("6")                       # Alt is up, though it was released elsewhere

    def test_a_dialog_that_comes_over_a_menu_closes_it(self):
        self.desktop.click(178, 15)                      # 系统
        self.expect_window(MENU)
        self.desktop.request_close(self.desktop.find(f"^{re.escape(MAIN)}$")[-1])
        self.expect_keys("退出登录")
        self.expect_gone(MENU)
        self.close("退出登录")

    def test_menus_that_close_in_the_same_busy_moment_leave_the_program_running(self):
        self.desktop.click(WIDTH - 121, 15)              # the shirt
        self.expect_window(MENU)
        os.kill(self.program.pid, signal.SIGSTOP)
        self.desktop.click(178, 15)                      # 系统, 系统设置
        self.desktop.key("Down", "Down", "Down", "Return")
        time.sleep(0.3)
        os.kill(self.program.pid, signal.SIGCONT)
        self.expect_keys("系统设置")
        self.close("系统设置")
        self.expect_keys(MAIN)

    def test_a_menu_beside_the_login_leaves_the_keys_where_they_were(self):
        self.open(SIGN_IN, LOGIN)
        self.use_main_window()
        self.desktop.click(300, HEIGHT - 150, button=3)
        self.expect_window(MENU)
        self.close(MENU)
        time.sleep(0.5)                                  # the window manager may still move them
        self.type_into_search("6")
        self.desktop.key("Escape")
        self.desktop.click_in(LOGIN, 400, 225)
        self.expect_keys(LOGIN)

    def test_what_is_opened_beside_the_login_can_be_seen_and_used(self):
        self.open(SIGN_IN, LOGIN)
        self.desktop.click(490, 15)                      # 工具, 意见反馈
        self.choose(527, 162)
        self.expect_keys("意见反馈")
        time.sleep(1)                                    # by then the login lies over it
        self.assertTrue(self.desktop.takes_keys("意见反馈"))
        self.close("意见反馈")
        self.expect_keys(LOGIN)

        login = self.desktop.window(LOGIN)
        x, y, width, height = self.open(SERVICE, "服务")
        self.assertTrue(login[0] < x and login[1] < y and x + width < login[0] + login[2] and y + height < login[1] + login[3],
                        "it fits into the login")
        time.sleep(1)
        title = self.desktop.picture(x + 60, y + 4, width - 100, 20)
        self.close("服务")
        self.assertTrue(self.desktop.picture(x + 60, y + 4, width - 100, 20) != title, "the login covered it")
        self.expect_keys(LOGIN)
        self.close(LOGIN)

    def test_a_dialog_outlives_the_minimising(self):
        self.desktop.key("ctrl+f")
        x, y, width, _ = self.expect_keys("公式管理")
        self.desktop.type("ma")                          # into its search field
        typed = (x + width - 200, y + 55, 60, 22)
        before = self.desktop.picture(*typed)
        main = self.minimise()
        self.expect_gone("公式管理")
        self.desktop.restore(main)
        self.expect_keys("公式管理")
        self.desktop.type("c")
        self.expect(lambda: self.desktop.picture(*typed) != before, "the cursor is back")
        self.desktop.key("Escape")                       # the matches
        self.close("公式管理")

    def test_a_still_dialog_outlives_the_minimising(self):
        self.desktop.key("ctrl+f")
        self.expect_keys("公式管理")
        self.desktop.key("Tab")                          # off the field, whose cursor blinks
        time.sleep(4)                                    # the toolkit forgets the picture of a window that stands still
        main = self.minimise()
        self.expect_gone("公式管理")
        time.sleep(1)
        self.desktop.restore(main)
        self.expect_keys("公式管理")
        self.close("公式管理")

    def test_escape_closes_the_window_in_front_alone(self):
        self.open(SIGN_IN, LOGIN)
        self.desktop.click_in(LOGIN, 290, 445)
        x, y, *_ = self.expect_keys("账号注册")
        typed = (x + 115, y + 125, 100, 28)              # into its second field
        self.desktop.key("Tab")
        self.desktop.click_in("账号注册", 261, 299)
        self.expect_keys("用户协议")
        for moment in (signal.SIGCONT, signal.SIGSTOP):  # the second time, the program is busy
            self.program.send_signal(moment)
            main = self.minimise()                       # nor does that change which one is in front
            self.expect_gone("用户协议")
            self.desktop.restore(main)
            self.expect_window("用户协议")
            self.program.send_signal(signal.SIGCONT)
            self.expect_keys("用户协议")
        for title, below in (("用户协议", "账号注册"), ("账号注册", LOGIN), (LOGIN, MAIN)):
            self.expect_keys(title)
            self.close(title)
            self.expect_keys(below)
            if below == "账号注册":
                self.desktop.type("1")
                time.sleep(0.3)
                self.assertGreater(len(set(self.desktop.picture(*typed))), 6, "the cursor is where it was")

    def test_a_notice_takes_neither_keys_nor_clicks(self):
        last_digit = (WIDTH - 266, HEIGHT - 24, 6, 18)
        self.desktop.type("600000")
        self.expect(lambda: len(set(self.desktop.picture(*last_digit))) > 6, "all digits")
        typed = self.desktop.picture(*FIELD)
        self.desktop.key("Escape")
        self.desktop.type("600")
        self.desktop.ctl("notice", "公告", "标题", "内容")

        def slid_in():
            place = self.desktop.window("公告")
            return place and place[1] + place[3] == HEIGHT - STATUS_BAR and place
        x, y, width, _ = self.expect(slid_in, "the notice")
        self.desktop.type("000")
        self.expect(lambda: self.desktop.picture(*FIELD) == typed, "the keys went to the field")
        self.desktop.key("Escape")

        self.open(SERVICE, "服务")                       # it can be closed while a dialog waits
        self.desktop.click(x + width - 15, y + 15)
        self.expect_gone("公告")
        self.close("服务")

        self.minimise()
        self.desktop.ctl("notice", "公告", "标题", "内容")
        self.expect(lambda: self.desktop.window(MAIN) or self.desktop.click(x + 235, y + 155) or time.sleep(1), "its link leads out of sight")
        self.expect(lambda: len(set(self.desktop.picture(10, HEIGHT - 120, 400, 60))) > 20, "its page isn't there")

    def test_a_page_takes_what_is_typed_into_it(self):
        self.desktop.click(490, 15)                      # 工具
        self.choose(527, 162)
        x, y, *_ = self.expect_keys("意见反馈")
        text = (x + 18, y + 75, 200, 24)
        self.expect(lambda: len(set(self.desktop.picture(*text))) > 20, "the page with its hint")
        edge = (x + 9, y + 150, 2, 10)                   # blue while the keys are for this field
        self.expect(lambda: max(self.desktop.picture(*edge)) > 128, "no cursor in its first field")
        chosen = self.desktop.picture(*edge)
        self.expect(lambda: self.desktop.key("Tab") or self.desktop.picture(*edge) != chosen, "no keyboard without a click")
        self.desktop.click(x + 200, y + 120)
        self.expect_equal(lambda: self.desktop.picture(*edge), chosen)
        self.desktop.key("Tab", "Tab", "Tab")            # past the last button
        self.expect(lambda: self.desktop.picture(*edge) != chosen, "the next field")
        self.expect(lambda: self.desktop.key("Tab") or time.sleep(0.5) or self.desktop.picture(*edge) == chosen, "the first field again")
        self.desktop.move(x + 200, y + 15)               # not over the page, which would get the keys of the window
        for _ in range(5):                               # a page that goes with its window must not bring that back
            self.desktop.restore(self.minimise())
            self.expect_keys("意见反馈")
        hint = (x + 60, y + 75, 140, 24)                # without the caret, which blinks
        empty = self.desktop.picture(*hint)
        self.desktop.type("Abc1")
        self.expect(lambda: self.desktop.picture(*hint) != empty, "the page didn't get it")
        self.desktop.key("ctrl+z")
        self.expect_equal(lambda: self.desktop.picture(*hint), empty, "it isn't taken back")
        self.desktop.key("ctrl+shift+z")
        self.expect(lambda: self.desktop.picture(*hint) != empty, "it doesn't come back")
        self.use_main_window()                           # with the mouse over the page then
        self.desktop.move(x + 200, y + 120)
        time.sleep(0.7)                                  # the caret goes
        typed = self.desktop.picture(*text)
        self.type_into_search("6")
        self.assertEqual(self.desktop.picture(*text), typed)
        self.desktop.key("Escape")
        self.desktop.click(490, 15)                      # chosen again, it is still there
        self.choose(527, 162)
        self.expect_keys("意见反馈")
        self.desktop.click(x + 905, y + 15)
        self.expect_keys("提示")                         # before the text is lost
        self.desktop.click(x + 200, y + 120)
        self.expect_keys("意见反馈")
        self.desktop.key("Escape")                       # leads back to the question
        self.expect_keys("提示")
        self.desktop.key("Return")
        self.expect_gone("意见反馈")
        self.expect_keys(MAIN)


class Lessons(ProgramCase):
    """A window beside the main one, which doesn't belong to it."""
    window, film = "成长课堂", "认识行情界面"

    def setUp(self):
        self.open_program()
        self.addCleanup(self.desktop.stop_program)
        self.sign_in("demo128")
        self.expect_home()

    def open_window(self):
        self.desktop.click(140, 50)
        self.expect_keys(self.window)

    def play_film(self):
        self.expect(lambda: self.desktop.window(self.film) or self.desktop.click_in(self.window, 293, 137) or time.sleep(1), "no film")     # 看短片
        self.expect_keys(self.film)

    def close_and_expect(self, title, next_title):
        self.desktop.key("Escape")
        self.expect_gone(title)
        time.sleep(0.5)                                  # the window manager may have thought of another one first
        self.expect_keys(next_title)

    def test_the_window_that_was_used_last_comes_back_to_the_front(self):
        self.desktop.click(*LESSONS)
        self.expect_keys("回看历史")
        self.open_window()
        self.desktop.click(100, HEIGHT - 150)
        self.expect_keys(MAIN)
        self.desktop.click(*RISK)
        self.expect_keys("风险提示")
        windows = self.desktop.windows()
        self.assertGreater(windows.index("风险提示"), windows.index("回看历史"), "it can't be seen below the pinned one")
        self.close_and_expect("风险提示", MAIN)
        self.desktop.request_close(self.desktop.find("^回看历史$")[-1])
        self.expect_gone("回看历史")
        self.expect_keys(MAIN)
        self.desktop.restore(self.minimise())
        time.sleep(1)                                    # they come one by one
        self.expect_keys(MAIN)
        self.desktop.restore(self.desktop.find(self.window)[-1])
        self.desktop.click_in(self.window, 500, 400)     # into its page
        self.desktop.restore(self.minimise())
        time.sleep(1)
        self.expect_keys(self.window)
        alone = self.minimise(self.window)               # by a key of the desktop or its taskbar
        time.sleep(1)
        self.assertIsNone(self.desktop.window(self.window), "it came back by itself")
        self.desktop.restore(alone)
        self.expect_keys(self.window)
        self.open_window()
        self.play_film()                                 # by a click into a page
        self.close_and_expect(self.film, self.window)
        self.play_film()
        self.desktop.click(100, HEIGHT - 150)
        self.expect_keys(MAIN)
        self.desktop.key("ctrl+f")
        self.expect_keys("公式管理")
        self.close_and_expect("公式管理", MAIN)

    def test_a_film_fills_the_screen_over_its_pinned_window_until_escape(self):
        recorded, full_screen = "回看历史", "QZ_Browser"
        page = self.desktop.run_folder / "market/www/live.tarnwick.test/videos.html"
        page.write_text(Path(__file__).with_name("films.html").read_text())
        self.desktop.click(*LESSONS)
        self.expect_keys(recorded)
        left, top, *_ = self.desktop.window(recorded)
        colour = lambda x, y: self.desktop.colour(left + x, top + y)

        lessons, other, chosen = itertools.cycle((60, 110)), "102040", "204080"   # in turn, and how one looks that is on show
        more_clicks = itertools.cycle((1, 2))

        def press_button(*more):
            self.desktop.move(left + 300, top + 300)     # which brings the buttons in sight
            self.desktop.xdotool("sleep", 1, "mousemove", left + 42, top + 196, "sleep", 1, "mousedown", 1, "sleep", 0.1,
                                 "mousemove", left + 43, top + 196, "mouseup", 1, *more)   # no hand holds it quite still

        # On a busy machine, the page takes its time to go to the full screen and back. A click meanwhile would stop the film, not choose another.
        def shows_film(): return colour(800, 60) == other and colour(100, 230) == "12121A"        # below the lessons
        def fills_screen(): return self.desktop.colour(10, 10) == "12121A"

        def button_works():                              # by the second click at the latest: the first one may come before the page is back
            press_button()
            return self.desktop.wait_for(lambda: self.desktop.takes_keys(full_screen), 10)

        def play():
            lesson = next(lessons)
            self.expect(lambda: colour(250, lesson) == other, "no lessons")
            self.desktop.click(left + 60, top + lesson)
            self.expect(lambda: colour(250, lesson) == chosen, "the click did nothing")
            self.expect(shows_film, "no film")

        def fill_screen():
            play()
            press_button("sleep", 0.1, "click", "--repeat", next(more_clicks), "--delay", 130, 1)    # by a double or triple click
            self.expect(fills_screen, "it stays small")
            self.expect_keys(full_screen)

        def signal_page(signal, host=None):
            host = host or self.desktop.xdotool("getactivewindow", "getwindowpid")
            subprocess.run(["pkill", signal, "-P", host, "WebKitWebProc"], check=True)
            return host

        play()
        self.expect(lambda: self.desktop.picture(left + 24, top + 586, 1, 1)[2] > 200, "it doesn't play")
        self.desktop.glide(left + 300, top + 300, left + 300, top + 567)         # to the time line
        self.desktop.drag(left + 300, top + 567, left + 700, top + 567)          # past its end
        time.sleep(1)
        self.desktop.click(left + 400, top + 567)
        self.expect(lambda: max(self.desktop.picture(left + 394, top + 560, 30, 1)) > 200, "the knob stays at the end")
        fill_screen()
        signal_page("-KILL")                             # the page breaks down
        self.expect_keys(recorded)
        fill_screen()
        for _ in range(2):                               # the second time, the film has only just come
            hanging = signal_page("-STOP")
            self.desktop.key("Escape")
            self.expect_keys(recorded)
            signal_page("-CONT", hanging)
            self.expect(shows_film, "the film is lost")
            self.expect(button_works, "the film's button does nothing")
        self.expect(fills_screen, "it stays small")
        self.desktop.key("Escape")
        self.expect_keys(recorded)
        state = ["xprop", "-id", self.desktop.find(f"^{recorded}$")[-1], "_NET_WM_STATE"]
        self.expect(lambda: b"_ABOVE" in subprocess.run(state, env=self.desktop.environment(), capture_output=True).stdout, "it is no longer pinned")

        fill_screen()
        film = self.desktop.xdotool("getactivewindow")
        for desktop, seconds in ((1, 1), (0, 0.2), (1, 0.5)):    # past it, on the way to another virtual desktop
            self.desktop.xdotool("set_desktop", desktop)
            time.sleep(seconds)
        state[2] = film
        self.assertNotIn(b"ATTENTION", subprocess.run(state, env=self.desktop.environment(), capture_output=True).stdout, "it wants to come along")
        self.desktop.xdotool("set_desktop", 0)
        window = self.minimise(recorded)
        self.desktop.key("Escape")
        self.expect_gone(full_screen)
        shown = self.registered("IMinStock")
        self.desktop.click(left + 300, top + 450)        # a sector that the window has covered
        self.expect(lambda: self.registered("IMinStock") != shown, "the minimised window took the click")
        self.desktop.restore(window)
        self.expect_keys(recorded)
        self.expect(shows_film, "the film stands still, with its buttons over it")
        fill_screen()
        time.sleep(0.5)                                  # a film that has only just come takes this for the rest of a double click
        self.desktop.restore(self.desktop.find(re.escape(MAIN))[-1])             # over the film
        self.expect_keys(MAIN)
        for action, place in (("opened again", LESSONS), ("unpinned", (left + 815, top + 15))):
            self.desktop.click(*place)
            time.sleep(2)
            self.expect(shows_film, f"{action}, it has no film any more")


if __name__ == "__main__":
    unittest.main()
