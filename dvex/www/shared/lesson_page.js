// The page of a lesson of 精品讲堂: its text in steps, the film of it, and the other lessons.
const isWide = matchMedia ('(min-width: 1000px)')        // as in lesson.css
const example = (share, settings) => dayChart (share, { height: isWide.matches ? 210 : 140, ...settings })

function explainedList (entries)                         // [[name, what it means], …]
{
    const line = ([name, text]) => html`
        <tr>
            <td class="text strong">${name}</td>
            <td class="text" style="white-space:normal">${text}</td>
        </tr>`
    return html`<table><tbody>${entries.map (line)}</tbody></table>`
}

// 放到全市场里看: what became of all picks of a month.
function wholeMarket (record, signal)
{
    const { first, last, changes, index, better } = record
    const winners = shareOf (changes, change => change > 0)
    return html`
        <h2>放到全市场里看</h2>
        <p>
            ${dayText (first)}到${dayText (last)}，全市场出现过${changes.length}只次“${signal}”。
            20个交易日后上涨的占${fixed (winners, 0)}%；
            上证指数同期平均${moved (index)}，跑赢它的占${fixed (better, 0)}%。
            ${verdict (better)}
        </p>
        ${outcomes (record)}`
}

// questions: the figures that the lesson needs, as arguments of figures(). write gets their answers and returns its elements. With ?film
// in the address they are played as a film.
async function lesson (name, questions, write)
{
    const place = lessons.findIndex (each => each.name == name)
    const { title, question } = lessons[place]
    const answers = await Promise.all (questions.map (([kind, fields]) => figures (kind, fields)))
    const isLacking = answers.some (answer => answer.examples && ! answer.examples.length)
    if (query.get ('film') && ! isLacking)
    {
        show (film (title, textScenes (write (...answers))))
        return
    }

    const texts = isLacking ? [lackingText()] : write (...answers)
    const end = nextLessonLine (lessons[(place + 1) % lessons.length])
    const sections = steps ([...texts, end, html`<p class="faint">行情是模拟的，例子按规则选取，只用来讲解，不构成投资建议。</p>`])
    if (isWide.matches && ! isLacking)
        sections[0].append (film (title, textScenes (write (...answers)), { waits: true }))
    show (html`
        <div class="lesson course">
            ${lessonList (name)}
            <main>
                <h1>${title}<small>${question}</small></h1>
                <div class="row faint where">
                    第${place + 1}课，共${lessons.length}课
                    ${! isWide.matches && ! isLacking && watch (name)}
                    <a onclick=${opens (() => go ('/live_lesson'))}>全部课程</a>
                </div>
                <div class="steps">${sections}</div>
            </main>
        </div>`)
    if (! isLacking)
        followReader (name, sections, end)
}

const lackingText = () => html`<p>这一课用最近的走势讲解，而这段时间没有一只股票符合它的规则。过些日子再来，或者先读别的课。</p>`

function nextLessonLine ({ name, title, question })
{
    return html`
        <p>
            下一课：<a onclick=${opens (() => openLesson (name))}>${title}</a>
            <span class="faint">　${question}</span>
        </p>`
}

// All lessons by their stages. own: the one on show.
function lessonList (own)
{
    const line = ({ name, title }) => html`
        <a class="row${name == own ? ' own' : ''}" onclick=${opens (() => name != own && openLesson (name))}>
            <span>${title}</span>
            <small>${stateOf (name)}</small>
        </a>`
    const linesOf = stage => html`
        <b>${stage}</b>
        ${lessons.filter (lesson => lesson.stage == stage).map (line)}`
    return html`<nav>${Object.keys (stages).map (linesOf)}</nav>`
}

// Leads back to the step at which the reader stopped, and keeps the one that he comes to.
function followReader (name, sections, end)
{
    const former = progress[name]
    const isBack = performance.navigation.type == 2
    const isAtEnd = () => end.getBoundingClientRect().bottom <= innerHeight + 4
    const hasCome = section => section.getBoundingClientRect().top < innerHeight / 3
    const stepInSight = () => Math.max (0, sections.findLastIndex (hasCome))
    setTimeout (() =>                                    // the charts have their height
    {
        if (former > 0 && ! isBack)
            sections[Math.min (former, sections.length - 1)].scrollIntoView()
        if (isAtEnd())                                   // all of it is in sight: nobody scrolls
            noteProgress (name, 'read')
        addEventListener ('scroll', () => noteProgress (name, isAtEnd() ? 'read' : stepInSight()))
    }, 150)
}
