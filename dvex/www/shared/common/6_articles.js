// Lists of articles.

// Where the share is named already, its name is left out.
const ownTitle = ({ title, name }) => title.replace (/^[^：]*（\d{6}）：/, '').replace (name + '：', '').replace (RegExp ('^' + name.replace (/[^\p{L}\d]/gu, '\\$&') + '(板块)?'), '')

function articleList (articles, open)
{
    if (! articles.length)
        return empty ('暂无文章')
    return make ('ul', { class: 'list' }, articles.map (article => make ('li', {},
        make ('span', { class: 'faint' }, article.time.slice (5)),
        article.code.startsWith ('QZ') ? null : make ('a', { onclick: opens (() => client.toTimePage (article.code)) }, article.name),
        make ('a', { class: 'title', onclick: () => open (article) }, article.title),
        make ('span', { class: 'faint' }, article.source))))
}

// Lists grow as they are read: each time their end comes into sight. That also brings back the place of a reader who returns.
// Who is at their beginning sees what is new. atLeast: so many are there at once, for a reader who had come that far.
async function endlessArticles (fields, open, listOf = articleList, atLeast = 0)
{
    const size = 50, lists = make ('div'), end = make ('div', { class: 'empty' }, '加载中')
    const watcher = new IntersectionObserver (([seen]) => seen.isIntersecting && next())
    let place = 0, newest, last                          // each part begins with the last article of the one before
    const read = first => figures ('articles', { ...fields, first, count: size })
    function add (part)
    {
        const known = part.list.findIndex (article => article.id == last?.id) + 1
        const more = known || ! last ? part.list.slice (known) : part.list.filter (article => article.time < last.time)      // newer ones have moved it further down
        if (! last)
            newest = part.list[0]?.id
        if (more.length || ! last)
            lists.append (listOf (more, open))
        last = more.at (-1) || last
        place += size - 1
        end.hidden = place + 1 >= part.total
        watcher.observe (end)                            // tells at once when it is in sight already
    }
    async function next()
    {
        watcher.disconnect()
        const first = newest, part = await read (place)
        if (first == newest)                             // else the list has begun anew meanwhile
            add (part)
    }
    async function renew()
    {
        const part = scrollY ? null : await read (0)
        if (part && ! scrollY && part.list[0]?.id != newest)
        {
            watcher.disconnect()
            lists.replaceChildren()
            place = 0
            last = null
            add (part)
        }
        setTimeout (renew, 20000)
    }
    show (make ('div', { class: 'articles' }, lists, end))
    await next()
    while (place < atLeast && ! end.hidden)
        await next()
    setTimeout (renew, 20000)
}
