// An article with its tables and charts, wherever it is shown.

// Lists of securities open them. A single row is a strip of figures.
function exhibit (data)
{
    if (data.lines.length)
        return make ('figure', {}, make ('figcaption', {}, data.title), lineChart (data))
    const toned = cell => make ('span', { class: cell.tone ? toneOf (cell.tone) : '' }, cell.text)
    if (data.rows.length == 1)
        return make ('figure', { class: 'strip' }, ...data.columns.map ((title, i) => make ('div', {}, make ('b', {}, toned (data.rows[0].cells[i])), title)))
    const codes = data.rows.map (row => row.code), longest = Math.max (...data.rows.map (row => Math.abs (row.cells[2]?.tone)))
    const bar = cell => make ('td', { class: 'bar-cell' }, make ('i', { class: toneOf (cell.tone), style: 'width:' + 50 * Math.abs (cell.tone) / longest + '%' }))
    const lineOf = row => make ('tr', { class: row.code ? 'open' : '', onclick: row.code && opens (() => openSecurity (row.code, codes)) },
                                ...row.cells.flatMap ((cell, i) => [make ('td', { class: i ? '' : 'text strong' }, toned (cell)), ...data.hasBars && i == 2 ? [bar (cell)] : []]))
    const titles = data.columns.flatMap ((title, i) => [make ('th', { class: i ? '' : 'text' }, title), ...data.hasBars && i == 2 ? [make ('th', { class: 'bar-cell' })] : []])
    return make ('figure', { class: codes[0] ? 'list-of-' + (data.hasBars ? 'sectors' : 'shares') : '' }, data.title ? make ('figcaption', {}, data.title) : null,
                 make ('table', {}, make ('thead', {}, make ('tr', {}, ...titles)), make ('tbody', {}, ...data.rows.map (lineOf))))
}

async function readArticle (fields, open)
{
    const article = await figures ('article', fields)
    if (! article.title)
        return empty ('文章不存在或已删除')
    const isNotice = article.link.startsWith ('10/gg/'), isLong = isNotice || article.link.startsWith ('10/yb/')
    // Names of securities in the text lead to them.
    const codes = new Map ([[article.name, article.code], ...article.passages.flatMap (part => part.exhibit?.rows || []).filter (row => row.code).map (row => [row.cells[0].text, row.code])])
    const named = new Map ([[article.name, article.code]]), names = [...codes.keys()].sort ((a, b) => b.length - a.length).map (name => name.replace (/[^\p{L}\d]/gu, '\\$&'))
    const link = part => codes.has (part) ? (named.set (part, codes.get (part)), make ('a', { onclick: opens (() => openSecurity (codes.get (part))) }, part)) : part
    const parts = article.passages.map (part => part.heading ? make ('h2', {}, part.heading) : part.exhibit ? exhibit (part.exhibit) : make ('p', {}, ...part.text.split (RegExp ('(' + names.join ('|') + ')')).map (link)))
    const more = article.more.map (other => make ('li', {}, make ('span', { class: 'faint' }, other.time.slice (5, 10)), make ('a', { class: 'title', onclick: () => open (other) }, other.title)))
    parts.push (make ('p', { class: 'faint' }, '本文由模拟交易所生成，事件与数据均非真实，不构成投资建议。'))
    if (more.length)
        parts.push (make ('aside', {}, make ('h2', {}, article.name + '的其他资讯'), make ('ul', { class: 'list' }, ...more)))

    // Tables and charts stand beside the text where there is room, else at their places in it. Announcements keep theirs; other articles than they and
    // research are short enough for the list of more below them.
    const isBeside = part => part.nodeName == 'ASIDE' ? isLong : part.nodeName == 'FIGURE' && ! part.classList.contains ('strip') && ! isNotice
    parts.forEach ((part, i) => part.style.order = i + 1)
    return make ('article', { class: 'story' }, make ('div', { class: 'sheet' },
        make ('header', {}, make ('h1', {}, article.title), make ('p', { class: 'faint' }, [article.time, article.source, article.author].filter (text => text).join ('　')),
              make ('div', { class: 'tickers' }, ...[...named].slice (0, 5).map (([name, code]) => ticker (code, name)))),
        make ('div', { class: 'column' }, parts.filter (part => ! isBeside (part))), make ('div', { class: 'column' }, parts.filter (isBeside))))
}

async function showArticle (id)
{
    const article = await readArticle ({ id }, other => go (location.pathname.replace (/\d+$/, other.id), { url: other.link }))
    document.title = article.querySelector ('h1')?.textContent || document.title
    show (article)
}
