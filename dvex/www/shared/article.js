// An article with its tables and charts, wherever it is shown. open (other): opens another one, to which it leads.
async function readArticle (fields, open)
{
    const article = await figures ('article', fields)
    if (! article.title)
        return empty ('文章不存在或已删除')

    const securities = securitiesIn (article)
    const parts = article.passages.map (passage => articlePassage (passage, securities))
    parts.push (html`<p class="faint">本文由模拟交易所生成，事件与数据均非真实，不构成投资建议。</p>`)
    if (article.more.length)
        parts.push (moreArticles (article, open))
    parts.forEach ((part, i) => part.style.order = i + 1)

    // Where there is room, tables and charts stand beside the text, else at their places in it. Announcements keep theirs there. They and
    // research are long, and have the list of more beside them; other articles are short enough to have it below.
    const isNotice = article.link.startsWith ('10/gg/')
    const isLong = isNotice || article.link.startsWith ('10/yb/')
    const isBeside = part => part.matches ('aside') ? isLong : part.matches ('figure:not(.strip)') && ! isNotice
    return html`
        <article class="story">
            <div class="sheet">
                ${articleHeader (article, securities)}
                <div class="column">${parts.filter (part => ! isBeside (part))}</div>
                <div class="column">${parts.filter (isBeside)}</div>
            </div>
        </article>`
}

// The title, where it comes from, and the securities that it names, each with its price.
function articleHeader ({ title, time, source, author, name, passages }, securities)
{
    const words = passages.flatMap (({ text }) => text ? splitAtNames (text, securities) : [])
    const named = new Set ([name, ...words.filter (word => securities.has (word))])
    return html`
        <header>
            <h1>${title}</h1>
            <p class="faint">${[time, source, author].filter (text => text).join ('　')}</p>
            <div class="tickers">${[...named].slice (0, 5).map (name => ticker (securities.get (name), name))}</div>
        </header>`
}

// A heading, a paragraph in which names of securities lead to them, or an exhibit.
function articlePassage ({ heading, text, exhibit }, securities)
{
    if (heading)
        return html`<h2>${heading}</h2>`
    if (exhibit)
        return articleExhibit (exhibit)
    const link = name => html`<a onclick=${opens (() => openSecurity (securities.get (name)))}>${name}</a>`
    return html`<p>${splitAtNames (text, securities).map (word => securities.has (word) ? link (word) : word)}</p>`
}

// The codes of the article's own security and of those in its tables, by their names.
function securitiesIn ({ name, code, passages })
{
    const rows = passages.flatMap (({ exhibit }) => exhibit?.rows || [])
    return new Map ([[name, code], ...rows.filter (row => row.code).map (row => [row.cells[0].text, row.code])])
}

function splitAtNames (text, securities)
{
    const names = [...securities.keys()].sort ((a, b) => b.length - a.length)              // one may begin with another
    const patterns = names.map (name => name.replace (/[^\p{L}\d]/gu, '\\$&'))
    return text.split (RegExp (`(${patterns.join ('|')})`))
}

function moreArticles ({ name, more }, open)
{
    const line = other => html`
        <li>
            <span class="faint">${other.time.slice (5, 10)}</span>
            <a class="title" onclick=${() => open (other)}>${other.title}</a>
        </li>`
    return html`
        <aside>
            <h2>${name}的其他资讯</h2>
            <ul class="list">${more.map (line)}</ul>
        </aside>`
}

//----------------------------------------------------------------------------------------------------------------------
// What belongs to the text: a chart, a strip of figures, or a table.
function articleExhibit (data)
{
    if (data.lines.length)
        return html`<figure><figcaption>${data.title}</figcaption>${lineChart (data)}</figure>`
    return data.rows.length == 1 ? exhibitStrip (data) : exhibitTable (data)
}

const exhibitText = ({ text, tone }) => html`<span class=${tone ? toneOf (tone) : ''}>${text}</span>`

function exhibitStrip ({ columns, rows: [{ cells }] })
{
    return html`
        <figure class="strip">
            ${columns.map ((title, i) => html`<div><b>${exhibitText (cells[i])}</b>${title}</div>`)}
        </figure>`
}

// Lists of securities open them. Those of sectors have bars beside their third column.
function exhibitTable ({ title, columns, rows, hasBars })
{
    const codes = rows.map (row => row.code)
    const longest = Math.max (...rows.map (row => Math.abs (row.cells[2]?.tone)))
    const hasBar = i => hasBars && i == 2
    const headingOf = (text, i) => html`
        <th class=${i ? '' : 'text'}>${text}</th>
        ${hasBar (i) && html`<th class="bar-cell"></th>`}`
    const barOf = ({ tone }) => html`
        <td class="bar-cell">
            <i class=${toneOf (tone)} style="width:${50 * Math.abs (tone) / longest}%"></i>
        </td>`
    const cellsOf = (cell, i) => html`
        <td class=${i ? '' : 'text strong'}>${exhibitText (cell)}</td>
        ${hasBar (i) && barOf (cell)}`
    const lineOf = ({ code, cells }) => html`
        <tr class=${code ? 'open' : ''} onclick=${code && opens (() => openSecurity (code, codes))}>
            ${cells.map (cellsOf)}
        </tr>`

    const kind = hasBars ? 'list-of-sectors' : 'list-of-shares'
    return html`
        <figure class=${codes[0] ? kind : ''}>
            ${title && html`<figcaption>${title}</figcaption>`}
            <table>
                <thead><tr>${columns.map (headingOf)}</tr></thead>
                <tbody>${rows.map (lineOf)}</tbody>
            </table>
        </figure>`
}

//----------------------------------------------------------------------------------------------------------------------
// An article that is the page.
async function showArticle (id)
{
    const open = other => go (location.pathname.replace (/\d+$/, other.id), { url: other.link })
    const article = await readArticle ({ id }, open)
    document.title = article.querySelector ('h1')?.textContent || document.title
    show (article)
}
