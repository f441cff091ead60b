// Lessons and introductions: texts with charts of this market, the list of all lessons, and what became of the picks that they speak of.

// A paragraph or a heading is written p`…${value}…`, where a value may be a link.
const written = (texts, values) => texts.flatMap ((text, i) => [text, values[i]])
const p = (texts, ...values) => html`<p>${written (texts, values)}</p>`
const h2 = (texts, ...values) => html`<h2>${written (texts, values)}</h2>`
function lead (...words)
{
    const text = p (...words)
    text.className = 'lead'
    return text
}

// Links to a share's day bars or to its minutes, and to a page of the program.
const share = ({ code, name }) => html`<a onclick=${opens (() => client.toKPage (code))}>${name}</a>`
const minutesOf = ({ code, name }) => html`<a onclick=${opens (() => client.toTimePage (code))}>${name}</a>`
const page = (title, file) => html`<a onclick=${opens (() => client.toPage (file, ''))}>${title}</a>`

function picture (figure, ...words)                      // a chart, and the words below it
{
    figure.append (html`<figcaption>${words}</figcaption>`)
    return figure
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
    return parts.map (part => html`<section>${part}</section>`)
}

//----------------------------------------------------------------------------------------------------------------------
// All lessons. name: of its page; question: the one that it answers.
const lessons = [
    { name: 'screen', title: '认识行情界面', question: '打开一只股票，先看哪几个数', stage: '入门' },
    { name: 'minutes', title: '看懂分时图', question: '一天之内，谁占上风', stage: '入门' },
    { name: 'watchlist', title: '自选股管理', question: '几千只股票，怎样只看该看的', stage: '入门' },
    { name: 'averages', title: '均线的用法', question: '趋势什么样，均线迟到多少', stage: '进阶' },
    { name: 'volume', title: '量价关系', question: '上涨有没有人跟', stage: '进阶' },
    { name: 'sectors', title: '板块轮动', question: '今天的第一名，明天在哪里', stage: '进阶' },
    { name: 'money', title: '主力资金怎么看', question: '净流入是怎么算出来的', stage: '实战' },
    { name: 'conditions', title: '条件选股', question: '加几个条件，就能选出好股票吗', stage: '实战' },
    { name: 'risk', title: '止损与仓位', question: '先算会亏多少，再想能赚多少', stage: '实战' } ]
const stages = { 入门: '会找、会看、会记', 进阶: '从一张图里读出事实', 实战: '带着怀疑用工具' }

const lessonNamed = name => lessons.find (lesson => lesson.name == name)
const openLesson = name => go ('/lesson/' + name)
function watch (name)                                    // a link to the lesson as a film
{
    const { title } = lessonNamed (name)
    return html`<a onclick=${opens (() => openWindow (title, '/lesson/' + name, { film: 1 }))}>看短片</a>`
}

// How far the user has come in each lesson: the number of a step, or 'read'. latest: the one that he was at.
const reader = client.getUserId?.() || 'visitor'
const progress = {}
try { Object.assign (progress, JSON.parse (client.getTextWithKey?.(reader, 'lessons'))) } catch (error) {}

function noteProgress (name, state)
{
    const isRead = progress[name] == 'read'              // and stays so
    if (progress[name] == state || isRead && progress.latest == name)
        return
    progress[name] = isRead ? 'read' : state
    progress.latest = name
    client.addTextWithKey?.(reader, 'lessons', JSON.stringify (progress))
}

function stateOf (name)
{
    if (progress[name] == 'read')
        return '已读'
    return progress[name] ? '读到一半' : ''
}

//----------------------------------------------------------------------------------------------------------------------
// The lessons as cards, and first the one at which the reader stopped.
function lessonCards()
{
    const next = lessonToGoOn()
    return html`
        <div class="lessons">
            ${next && goOnLine (next)}
            ${Object.keys (stages).map (stageCards)}
        </div>`
}

function lessonToGoOn()
{
    if (! progress.latest)
        return null
    const isUnread = ({ name }) => progress[name] != 'read'
    const latest = lessonNamed (progress.latest)
    return latest && isUnread (latest) ? latest : lessons.find (isUnread)
}

function goOnLine ({ name, title })
{
    const countRead = lessons.filter (lesson => progress[lesson.name] == 'read').length
    return html`
        <p>
            ${progress[name] ? '继续：' : '接着读：'}
            <a onclick=${opens (() => openLesson (name))}>${title}</a>
            <span class="faint">　已读${countRead}课，共${lessons.length}课</span>
        </p>`
}

function stageCards (stage)
{
    return html`
        <section>
            <header>${stage}<small>${stages[stage]}</small></header>
            <div class="cards">${lessons.filter (lesson => lesson.stage == stage).map (lessonCard)}</div>
        </section>`
}

function lessonCard ({ name, title, question })
{
    const open = opens (() => openLesson (name))
    return html`
        <div class="card open" onclick=${open}>
            <div class="row">
                <b class="strong">${title}</b>
                <small class="faint">${stateOf (name)}</small>
            </div>
            <div>${question}</div>
            <div class="row">
                <a onclick=${open}>阅读</a>
                ${watch (name)}
            </div>
        </div>`
}

//----------------------------------------------------------------------------------------------------------------------
// What became of a month's picks. changes: in percent after 20 trading days, sorted.
const middle = changes => changes[Math.floor (changes.length / 2)]
const shareOf = (changes, accept) => 100 * changes.filter (accept).length / changes.length

function outcomes ({ changes }, height, fill)
{
    return outcomeChart (changes, { of: '20个交易日后的涨跌分布', unit: '只次', height, fill })
}

function recordFacts ({ changes, index, better })
{
    return keyFigures ([
        { title: '入选', text: changes.length + '只次' },
        { title: '20日后上涨的', text: fixed (shareOf (changes, change => change > 0), 0) + '%' },
        { title: '居中的涨跌', text: percent (middle (changes)), tone: middle (changes) },
        { title: '同期上证指数', text: percent (index), tone: index },
        { title: '跑赢指数的', text: fixed (better, 0) + '%' } ])
}

function verdict (better)                                // better: how many percent did better than the index
{
    if (better > 53)
        return '这个月里它有些用，换一个月未必如此。'
    if (better < 47)
        return '这个月里照着它做，还不如拿着指数。'
    return '和抛硬币差不多：涨跌主要来自大盘，不是来自信号。'
}

// How much must be gained after a loss.
function recovery()
{
    return barList ([10, 20, 30, 40, 50].map (loss =>
    {
        const gain = 100 * loss / (100 - loss)
        return { name: `亏${loss}%`, value: gain, text: `要涨${fixed (gain, 0)}%`, tone: 'link' }
    }))
}
