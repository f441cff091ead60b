// Lessons and introductions: texts with charts of this market. A paragraph is written p`…${value}…`, where a value may be a link.
const written = tag => (texts, ...values) => make (tag, {}, ...texts.flatMap ((text, i) => [text, values[i] ?? '']))
const p = written ('p'), h2 = written ('h2')
const lead = (...words) => { const text = p (...words); text.className = 'lead'; return text }
const share = ({ code, name }) => make ('a', { onclick: opens (() => client.toKPage (code)) }, name)
const minutesOf = ({ code, name }) => make ('a', { onclick: opens (() => client.toTimePage (code)) }, name)
const page = (title, file) => make ('a', { onclick: opens (() => client.toPage (file, '')) }, title)
const picture = (figure, ...words) => { figure.append (make ('figcaption', {}, ...words)); return figure }
const exercise = (question, ...answer) => make ('details', {}, make ('summary', {}, '练习：' + question), ...answer)

// The name of its page, the title, the question that it answers, and the stage that it belongs to.
const lessons = [
    ['screen', '认识行情界面', '打开一只股票，先看哪几个数', '入门'],
    ['minutes', '看懂分时图', '一天之内，谁占上风', '入门'],
    ['watchlist', '自选股管理', '几千只股票，怎样只看该看的', '入门'],
    ['averages', '均线的用法', '趋势什么样，均线迟到多少', '进阶'],
    ['volume', '量价关系', '上涨有没有人跟', '进阶'],
    ['sectors', '板块轮动', '今天的第一名，明天在哪里', '进阶'],
    ['money', '主力资金怎么看', '净流入是怎么算出来的', '实战'],
    ['conditions', '条件选股', '加几个条件，就能选出好股票吗', '实战'],
    ['risk', '止损与仓位', '先算会亏多少，再想能赚多少', '实战'] ]
const stages = { 入门: '会找、会看、会记', 进阶: '从一张图里读出事实', 实战: '带着怀疑用工具' }

// How far the user has come in each lesson: the number of a step, or 'read'. latest: the one that he was at.
const reader = client.getUserId?.() || 'visitor', progress = {}
try { Object.assign (progress, JSON.parse (client.getTextWithKey?.(reader, 'lessons'))) } catch (error) {}
function noteProgress (name, state)
{
    if (progress[name] == 'read' && progress.latest == name || progress[name] == state)
        return
    Object.assign (progress, { [name]: progress[name] == 'read' ? 'read' : state, latest: name })
    client.addTextWithKey?.(reader, 'lessons', JSON.stringify (progress))
}
const stateOf = name => progress[name] == 'read' ? '已读' : progress[name] ? '读到一半' : ''
const openLesson = name => go ('/lesson/' + name)
const watch = (name, text = '看短片') => make ('a', { onclick: opens (() => openWindow (lessons.find (([id]) => id == name)[1], '/lesson/' + name, { film: 1 })) }, text)

// All lessons by their stages. own: the one on show.
function lessonList (own)
{
    const entry = ([name, title]) => make ('a', { class: 'row' + (name == own ? ' own' : ''), onclick: opens (() => name != own && openLesson (name)) }, make ('span', {}, title), make ('small', {}, stateOf (name)))
    return make ('nav', {}, Object.keys (stages).flatMap (stage => [make ('b', {}, stage), ...lessons.filter (lesson => lesson[3] == stage).map (entry)]))
}

// The lessons as cards, and first the one at which the reader stopped.
function lessonCards()
{
    const latest = lessons.find (([name]) => name == progress.latest && progress[name] != 'read') || progress.latest && lessons.find (([name]) => progress[name] != 'read'), done = lessons.filter (([name]) => progress[name] == 'read').length
    const card = ([name, title, question]) => make ('div', { class: 'card open', onclick: opens (() => openLesson (name)) }, make ('div', { class: 'row' }, make ('b', { class: 'strong' }, title), make ('small', { class: 'faint' }, stateOf (name))),
        make ('div', {}, question), make ('div', { class: 'row' }, make ('a', { onclick: opens (() => openLesson (name)) }, '阅读'), watch (name)))
    return make ('div', { class: 'lessons' }, latest ? make ('p', {}, progress[latest[0]] ? '继续：' : '接着读：', make ('a', { onclick: opens (() => openLesson (latest[0])) }, latest[1]), make ('span', { class: 'faint' }, `　已读${done}课，共${lessons.length}课`)) : null,
        Object.entries (stages).map (([stage, aim]) => make ('section', {}, make ('header', {}, stage, make ('small', {}, aim)), make ('div', { class: 'cards' }, lessons.filter (lesson => lesson[3] == stage).map (card)))))
}

// A step is a heading with its paragraphs and pictures. Where there is room, steps stand side by side.
function steps (nodes)
{
    const parts = []
    for (const node of nodes)
    {
        if (! parts.length || node.matches ('h2, details'))
            parts.push ([])
        parts.at (-1).push (node)
    }
    return parts.map (part => make ('section', {}, part))
}
const isWide = matchMedia ('(min-width: 1000px)')        // as in lesson.css
const example = (share, settings) => dayChart (share, { height: isWide.matches ? 210 : 140, ...settings })

// questions: the figures that a lesson needs, as arguments of figures(). write gets their answers and returns its parts. With ?film in the
// address they are played as a film.
async function lesson (name, questions, write)
{
    const place = lessons.findIndex (([id]) => id == name), [, title, question] = lessons[place], next = lessons[(place + 1) % lessons.length]
    const answers = await Promise.all (questions.map (([kind, fields]) => figures (kind, fields)))
    const isLacking = answers.some (answer => answer.examples && ! answer.examples.length), scenes = () => textScenes (write (...answers).flat())
    if (query.get ('film') && ! isLacking)
        return show (film (title, scenes()))

    const parts = isLacking ? [p`这一课用最近的走势讲解，而这段时间没有一只股票符合它的规则。过些日子再来，或者先读别的课。`] : write (...answers).flat()
    const end = make ('p', {}, '下一课：', make ('a', { onclick: opens (() => openLesson (next[0])) }, next[1]), make ('span', { class: 'faint' }, '　' + next[2]))
    const texts = steps ([...parts, end, make ('p', { class: 'faint' }, '行情是模拟的，例子按规则选取，只用来讲解，不构成投资建议。')])
    if (isWide.matches && ! isLacking)
        texts[0].append (film (title, scenes(), { waits: true }))
    show (make ('div', { class: 'lesson course' }, lessonList (name), make ('main', {}, make ('h1', {}, title, make ('small', {}, question)),
        make ('div', { class: 'row faint where' }, `第${place + 1}课，共${lessons.length}课`, isWide.matches || isLacking ? null : watch (name), make ('a', { onclick: opens (() => go ('/live_lesson')) }, '全部课程')), make ('div', { class: 'steps' }, texts))))
    if (! isLacking)
        followReader (name, texts, end)
}

// Leads back to the step at which the reader stopped, and keeps the one that he comes to.
function followReader (name, texts, end)
{
    const former = progress[name], isBack = performance.navigation.type == 2
    setTimeout (() =>                                    // the charts have their height
    {
        if (former > 0 && ! isBack)
            texts[Math.min (former, texts.length - 1)].scrollIntoView()
        const isAtEnd = () => end.getBoundingClientRect().bottom <= innerHeight + 4
        if (isAtEnd())                                   // all of it is in sight: nobody scrolls
            noteProgress (name, 'read')
        addEventListener ('scroll', () => noteProgress (name, isAtEnd() ? 'read' : Math.max (0, texts.findLastIndex (text => text.getBoundingClientRect().top < innerHeight / 3))))
    }, 150)
}

// What became of a month's picks. changes: in percent after 20 trading days, sorted.
const shareOf = (changes, accept) => 100 * changes.filter (accept).length / changes.length
function outcomes ({ changes }, height, fill)
{
    const first = -20, width = 5, counts = Array (10).fill (0)
    changes.forEach (change => ++counts[Math.max (0, Math.min (9, Math.floor ((change - first) / width) + 1))])
    return distribution (counts, { first, width, of: '20个交易日后的涨跌分布', unit: '只次', height, fill })
}

const middle = changes => changes[Math.floor (changes.length / 2)]
const verdict = better => better > 53 ? '这个月里它有些用，换一个月未必如此。' : better < 47 ? '这个月里照着它做，还不如拿着指数。' : '和抛硬币差不多：涨跌主要来自大盘，不是来自信号。'
const recordFacts = ({ changes, index, better }) => keyFigures ([{ title: '入选', text: changes.length + '只次' }, { title: '20日后上涨的', text: fixed (shareOf (changes, change => change > 0), 0) + '%' },
    { title: '居中的涨跌', text: percent (middle (changes)), tone: middle (changes) }, { title: '同期上证指数', text: percent (index), tone: index }, { title: '跑赢指数的', text: fixed (better, 0) + '%' }])

// How much must be gained after a loss.
const recovery = () => barList ([10, 20, 30, 40, 50].map (loss => ({ name: `亏${loss}%`, value: 100 * loss / (100 - loss), text: `要涨${fixed (100 * loss / (100 - loss), 0)}%`, tone: 'link' })))
