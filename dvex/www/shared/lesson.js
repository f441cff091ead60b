// Lessons and introductions: texts with charts of this market. A paragraph is written p`…${value}…`, where a value may be a link.
const written = tag => (texts, ...values) => make (tag, {}, ...texts.flatMap ((text, i) => [text, values[i] ?? '']))
const p = written ('p'), h2 = written ('h2')
const lead = (...words) => { const text = p (...words); text.className = 'lead'; return text }
const share = ({ code, name }) => make ('a', { onclick: opens (() => client.toKPage (code)) }, name)
const minutesOf = ({ code, name }) => make ('a', { onclick: opens (() => client.toTimePage (code)) }, name)
const page = (title, file) => make ('a', { onclick: opens (() => client.toPage (file, '')) }, title)
const picture = (figure, ...words) => { figure.append (make ('figcaption', {}, ...words)); return figure }
const exercise = (question, ...answer) => make ('details', {}, make ('summary', {}, '练习：' + question), ...answer)

const lessons = [
    ['minutes', '看懂分时图', '一天之内，谁占上风'],
    ['averages', '均线的用法', '趋势的样子，以及它迟到多少'],
    ['volume', '量价关系', '上涨有没有人跟'],
    ['money', '主力资金怎么看', '净流入是怎么算出来的'],
    ['sectors', '板块轮动', '今天的第一名，明天在哪里'],
    ['risk', '止损与仓位', '先算会亏多少，再想能赚多少'] ]
const watch = (title, text = '看短片') => make ('a', { onclick: () => client.toPopupWindow (title, address (location.protocol + '//' + location.host + '/xzbVideo', { type: title })) }, text)

// questions: the figures that a lesson needs, as arguments of figures(). write gets their answers and returns its parts.
async function lesson (name, questions, write)
{
    const place = lessons.findIndex (([id]) => id == name), [, title] = lessons[place], next = lessons[(place + 1) % lessons.length]
    const answers = await Promise.all (questions.map (([kind, fields]) => figures (kind, fields)))
    if (answers.some (answer => answer.examples && ! answer.examples.length))
        return show (empty ('最近一个月没有合适的例子'))
    show (make ('div', { class: 'lesson' }, make ('h1', {}, title),
        make ('div', { class: 'row faint' }, `第${place + 1}课，共${lessons.length}课`, watch (title), make ('a', { onclick: () => go ('/live_lesson') }, '全部课程')),
        ...write (...answers), make ('p', {}, '下一课：', make ('a', { onclick: () => go ('/lesson/' + next[0]) }, next[1])),
        make ('p', { class: 'faint' }, '图中的例子按规则选取，只用来讲解，不构成投资建议。')))
}

// What became of a month's picks. changes: in percent after 20 trading days, sorted.
const shareOf = (changes, accept) => 100 * changes.filter (accept).length / changes.length
function outcomes ({ changes })
{
    const first = -20, width = 5, counts = Array (10).fill (0)
    changes.forEach (change => ++counts[Math.max (0, Math.min (9, Math.floor ((change - first) / width) + 1))])
    return distribution (counts, { first, width, of: '20个交易日后的涨跌分布', unit: '只次' })
}

const middle = changes => changes[Math.floor (changes.length / 2)]
const verdict = better => better > 53 ? '这个月里它有些用，换一个月未必如此。' : better < 47 ? '这个月里照着它做，还不如拿着指数。' : '和抛硬币差不多：涨跌主要来自大盘，不是来自信号。'
const recordFacts = ({ changes, index, better }) => keyFigures ([{ title: '入选', text: changes.length + '只次' }, { title: '20日后上涨的', text: fixed (shareOf (changes, change => change > 0), 0) + '%' },
    { title: '居中的涨跌', text: percent (middle (changes)), tone: middle (changes) }, { title: '同期上证指数', text: percent (index), tone: index }, { title: '跑赢指数的', text: fixed (better, 0) + '%' }])

// How much must be gained after a loss.
function recovery()
{
    const losses = [10, 20, 30, 40, 50], needed = losses.map (loss => 100 * loss / (100 - loss))
    return picture (chart ({ count: losses.length, edge: 0, panes: [{ height: 80, layers: [{ columns: needed, tones: () => 'up' }] }], labels: losses.map ((loss, i) => [i, `亏${loss}%`]) }),
                    `回到本金需要的涨幅，从左到右：${needed.map (rise => fixed (rise, 0) + '%').join ('、')}。`)
}
