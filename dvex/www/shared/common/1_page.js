// What every page begins with: its address, the skin, elements, figures of the exchange, and the ways to other pages. Texts from outside
// only ever become text.
const query = new URLSearchParams (location.search)
let style
function setStyle (name)                                 // the terminal calls it, too
{
    style = name == 'white' ? 'white' : 'black'
    document.documentElement.className = style
}
setStyle (query.get ('style'))
const client = window.qzClient || {}
const pathParts = location.pathname.split ('/').filter (part => part)

//----------------------------------------------------------------------------------------------------------------------
// Elements as they are written in a page:
//
//     html`<a class="title" onclick=${open}>${text}</a>`
//
// What is put in becomes text, an element, or a list of both; null and false leave nothing. It is never read as HTML. Line breaks don't count, nor do
// the spaces around them. Several elements side by side come as a list.
const templates = new Map()                              // by their texts, which are the same object at each call

function html (texts, ...values)
{
    if (! templates.has (texts))
        templates.set (texts, readTemplate (texts))
    const { content, gaps } = templates.get (texts)
    const copy = document.importNode (content, true), nodes = nodesOf (copy)
    for (const { at, attribute, parts } of gaps)
        attribute ? fillAttribute (nodes[at], attribute, parts, values) : nodes[at].replaceWith (...childrenOf (values[parts]))
    return copy.childNodes.length == 1 ? copy.firstChild : [...copy.childNodes]
}

// The elements without their values, and where these belong. The number of each stands there meanwhile: as a comment, or in an attribute as {{7}}.
function readTemplate (texts)
{
    const template = document.createElement ('template'), gaps = []
    template.innerHTML = texts.map (text => text.replace (/\s*\n\s*/g, '')).reduce ((source, text, i) =>
    {
        const isInTag = source.lastIndexOf ('<') > source.lastIndexOf ('>')
        return source + (isInTag ? `{{${i - 1}}}` : `<!--${i - 1}-->`) + text
    })
    nodesOf (template.content).forEach ((node, at) =>
    {
        if (node.nodeType == Node.COMMENT_NODE)
            gaps.push ({ at, parts: node.data })
        for (const { name, value } of [...node.attributes || []].filter (({ value }) => value.includes ('{{')))
        {
            gaps.push ({ at, attribute: name, parts: value.split (/{{(\d+)}}/) })
            node.removeAttribute (name)
        }
    })
    return { content: template.content, gaps }
}

function nodesOf (content)                               // elements and comments, in their order
{
    const walker = document.createTreeWalker (content, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_COMMENT), nodes = []
    while (walker.nextNode())
        nodes.push (walker.currentNode)
    return nodes
}

// parts: text and numbers of values, in turns.
function fillAttribute (element, name, parts, values)
{
    const [before, first, after] = parts, value = values[first], isWhole = parts.length == 3 && ! before && ! after
    if (name.startsWith ('on'))
        element[name] = value
    else if (! isWhole || value != null && value !== false)
        element.setAttribute (name, parts.map ((part, i) => i % 2 ? values[part] ?? '' : part).join (''))
    if (name == 'onclick' && element.matches ('a, div')) // links and tiles work by Tab and Return, too
    {
        element.tabIndex = 0
        element.onkeydown = key => { if (key.key == 'Enter' && ! key.repeat) element.click() }
    }
}

const childrenOf = value => [value].flat (Infinity).filter (child => child != null && child !== false)

// make ('a', { class: 'title', onclick: open }, 'text', otherElement): children that are null or false are left out.
function make (tag, settings, ...children)
{
    const element = document.createElement (tag)
    for (const [name, value] of Object.entries (settings || {}))
        name.startsWith ('on') ? element[name] = value : value != null && value !== false && element.setAttribute (name, value)
    if (element.onclick && (tag == 'a' || tag == 'div')) // links and tiles work by Tab and Return, too
    {
        element.tabIndex = 0
        element.onkeydown = key => { if (key.key == 'Enter' && ! key.repeat) element.click() }
    }
    element.append (...childrenOf (children))
    return element
}

// Opens once, also by a double click, and nothing that lies around it.
function opens (open)
{
    return click =>
    {
        click.stopPropagation()
        if (click.detail < 2)
            open()
    }
}

// What keys do on the page, by their names, as soon as it is ready. Return on a link is the link's own.
function onKeys (keys, isReady = () => true)
{
    addEventListener ('keydown', key =>
    {
        if (! keys[key.key] || ! isReady() || key.ctrlKey || key.altKey || key.key == 'Enter' && (key.repeat || key.target != document.body))
            return
        key.preventDefault()
        keys[key.key] (key)
    })
}

function show (...nodes) { document.body.append (...childrenOf (nodes)) }
function empty (text) { return make ('div', { class: 'empty' }, text || '暂无数据') }

// Gives a place new content and keeps all of the former one that stays the same: what the reader has marked, the link that has the keyboard, the
// place to which he has scrolled. An element that draws itself (a chart, a live price) says in `drawnFrom` what it shows; `takeOver (other)` makes
// it show what another one does, and `leave()` ends what it follows.
function renew (place, ...children)
{
    const wanted = childrenOf (children).map (child => child instanceof Node ? child : document.createTextNode (child))
    wanted.forEach ((node, i) =>
    {
        const former = place.childNodes[i]
        if (! former)
            place.append (node)
        else if (former != node && ! adapt (former, node))
        {
            release (former)
            former.replaceWith (node)
        }
    })
    while (place.childNodes.length > wanted.length)
    {
        release (place.lastChild)
        place.lastChild.remove()
    }
}

function release (content)                               // an element, or several
{
    for (const node of [content].flat())
    {
        node?.leave?.()
        node?.querySelectorAll?.('.live').forEach (element => element.leave())
    }
}

function adapt (former, node)                            // false: the new one has to take its place
{
    if (former.nodeName != node.nodeName || ! former.drawnFrom != ! node.drawnFrom)
        return false
    if (node.drawnFrom)
    {
        if (former.drawnFrom != node.drawnFrom && ! former.takeOver)
            return false
        if (former.drawnFrom != node.drawnFrom)
            former.takeOver (node)
        node.leave?.()
        return true
    }
    if (former.nodeType == Node.TEXT_NODE)
    {
        if (former.data != node.data)                    // only what differs: the mark around it stays
        {
            const old = former.data, text = node.data, shorter = Math.min (old.length, text.length)
            let start = 0, end = 0
            while (start < shorter && old[start] == text[start])
                ++start
            while (end < shorter - start && old.at (-1 - end) == text.at (-1 - end))
                ++end
            former.replaceData (start, old.length - start - end, text.slice (start, text.length - end))
        }
        return true
    }
    for (const { name } of [...former.attributes])
        node.hasAttribute (name) || former.removeAttribute (name)
    for (const { name, value } of node.attributes)
        former.getAttribute (name) == value || former.setAttribute (name, value)
    for (const event of ['onclick', 'onkeydown', 'ondblclick', 'onmouseenter'])
        former[event] = node[event]
    renew (former, ...node.childNodes)
    return true
}

//----------------------------------------------------------------------------------------------------------------------
// Figures of the exchange. Without an answer the page says so, once for all that it lacks, and asks again after a growing pause. One that
// is blank until then says that it loads.
const lacking = new Set(), failure = make ('div', { class: 'empty' }, '数据加载失败　', make ('a', { onclick: () => location.reload() }, '重新加载'))
async function figures (name, fields)
{
    const loading = empty ('加载中'), later = setTimeout (() => document.body.innerText.trim() || show (loading), 300)
    for (let pause = 1; ; pause = Math.min (pause * 2, 15))
    {
        try
        {
            const answer = await fetch ('/figures/' + name + '?' + new URLSearchParams (fields || {}))
            if (answer.ok)
            {
                const data = await answer.json()
                lacking.delete (loading)
                lacking.size || failure.remove()
                return data
            }
        }
        catch (error) {}
        finally
        {
            clearTimeout (later)
            loading.remove()
        }
        lacking.add (loading)
        failure.isConnected || show (failure)
        await new Promise (done => setTimeout (done, pause * 1000))
    }
}

// Of a day that has yet to begin, `summary` only has the name: pages then tell of the one before.
const tradedDay = async day => day.state == 'before' ? figures ('summary', { date: day.before }) : day

// Shows figures, and again when they have changed.
async function follow (name, fields, draw, seconds = 10)
{
    for (let shown; ; await new Promise (done => setTimeout (done, seconds * 1000)))
    {
        const data = await figures (name, fields), text = JSON.stringify (data)
        if (text != shown)
            draw (data)
        shown = text
    }
}

//----------------------------------------------------------------------------------------------------------------------
function address (path, fields) { return path + '?' + new URLSearchParams ({ ...fields, style }) }

// A page ends when a security opens. On the way back the terminal opens its panel's first page again and gives it this: the order of a
// ranking, and the article that was being read. On the way back from an article the page itself remembers it; an address that the terminal
// opens afresh may still have the memory of another user.
const left = performance.navigation.type && history.state || JSON.parse (query.get ('state')) || {}
function keep (change)
{
    history.replaceState (Object.assign (left, change), '')
    client.setStateWithBack?.(JSON.stringify (left))
}
function go (path, fields)
{
    const article = address (path, fields)
    keep ({ article })
    location.href = article
}
addEventListener ('load', () =>
{
    const { type } = performance.navigation              // 0: a new page, 1: loaded again, 2: gone back to
    if (left.article && type == 0)                       // never to another server, nor to a script
        setTimeout (() => location.href = location.protocol + '//' + location.host + '/' + left.article.slice (1))
    else if (left.article || type == 2)
        keep ({ article: null })
})

// In a window of its own.
function openWindow (title, path, fields) { client.toPopupWindow?.(title, address (location.protocol + '//' + location.host + path, fields)) }
