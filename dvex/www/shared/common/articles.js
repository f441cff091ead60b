// Lists of articles, and the way from them to one.

// In the place of this page. Rows of tables know its link only.
function openArticle ({ id, link })
{
    if (id)
        go ('/hot_detail/' + id)
    else
        go ('/info_detail/2', { url: link })
}

// Where the share is named already, its name is left out.
function ownTitle ({ title, name })
{
    const nameAsPattern = name.replace (/[^\p{L}\d]/gu, '\\$&')
    return title
        .replace (/^[^：]*（\d{6}）：/, '')
        .replace (name + '：', '')
        .replace (RegExp (`^${nameAsPattern}(板块)?`), '')
}

function articleList (articles)
{
    if (! articles.length)
        return empty ('暂无文章')
    const lineOf = article => html`
        <li>
            <span class="faint">${article.time.slice (5)}</span>
            ${! article.code.startsWith ('QZ') && securityLink (article)}
            <a class="title" onclick=${opens (() => openArticle (article))}>${article.title}</a>
            <span class="faint">${article.source}</span>
        </li>`
    return html`<ul class="list">${articles.map (lineOf)}</ul>`
}

// Lists grow as they are read: each time their end comes into sight. That also brings back the place of a reader who returns.
// Who is at their beginning sees what is new. atLeast: so many are there at once, for a reader who had come that far.
async function endlessArticles (fields, listOf = articleList, atLeast = 0)
{
    const size = 32                                      // of a part: each begins with the last article of the one before
    const lists = html`<div></div>`
    const end = html`<div class="empty">加载中</div>`
    let place = 0                                        // at which the next part begins
    let newest                                           // the first article's id
    let last                                             // the last article

    const read = first => figures ('articles', { ...fields, first, count: size })
    const endWatcher = new IntersectionObserver (([seen]) =>
    {
        if (seen.isIntersecting)
            next()
    })

    // Newer articles may have moved the last one further down, out of this part.
    function withoutKnown (list)
    {
        if (! last)
            return list
        const known = list.findIndex (article => article.id == last.id)
        return known >= 0 ? list.slice (known + 1) : list.filter (article => article.time < last.time)
    }

    function add ({ list, total })
    {
        const more = withoutKnown (list)
        if (! last)
            newest = list[0]?.id
        if (more.length || ! last)
            lists.append (listOf (more))
        last = more.at (-1) || last
        place += size - 1
        end.hidden = place + 1 >= total
        endWatcher.observe (end)                         // tells at once when it is in sight already
    }

    async function next()
    {
        endWatcher.disconnect()
        const first = newest
        const part = await read (place)
        if (first == newest)                             // else the list has begun anew meanwhile
            add (part)
    }

    async function beginAnew()
    {
        const part = scrollY ? null : await read (0)
        if (part && ! scrollY && part.list[0]?.id != newest)
        {
            endWatcher.disconnect()
            lists.replaceChildren()
            place = 0
            last = null
            add (part)
        }
        setTimeout (beginAnew, 20000)
    }

    show (html`<div class="articles">${lists}${end}</div>`)
    await next()
    while (place < atLeast && ! end.hidden)
        await next()
    setTimeout (beginAnew, 20000)
}
