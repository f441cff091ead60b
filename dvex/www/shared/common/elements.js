// Elements as they are written in a page:
//
//     html`<a class="title" onclick=${open}>${text}</a>`
//
// What is put in becomes text, an element, or a list of both; null and false leave nothing. It is never read as HTML: texts from
// outside stay texts. Line breaks don't count, nor do the spaces around them. Several elements side by side come as a list.
function html (texts, ...values)
{
    html.templates ??= new Map()                         // by their texts, which are the same object at each call
    if (! html.templates.has (texts))
        html.templates.set (texts, readTemplate (texts))
    const { content, gaps } = html.templates.get (texts)
    const copy = document.importNode (content, true)
    const nodes = nodesOf (copy)
    for (const { at, attribute, parts, value } of gaps)
    {
        if (attribute)
            fillAttribute (nodes[at], attribute, parts, values)
        else
            nodes[at].replaceWith (...childrenOf (values[value]))
    }
    return copy.childNodes.length == 1 ? copy.firstChild : [...copy.childNodes]
}

// The elements without their values, and the gaps where these belong. Until it is read, the number of a value stands there: as a
// comment, or in an attribute as {{7}}.
function readTemplate (texts)
{
    const template = document.createElement ('template')
    let isInTag = false
    const source = texts.map ((text, i) =>
    {
        const gap = i == 0 ? '' : isInTag ? `{{${i - 1}}}` : `<!--${i - 1}-->`
        return gap + text.replace (/[<>]|\s*\n\s*/g, found =>
        {
            if (found == '<' || found == '>')
            {
                isInTag = found == '<'
                return found
            }
            return isInTag ? ' ' : ''                    // between two attributes
        })
    })
    template.innerHTML = source.join ('')

    const gaps = []
    for (const [at, node] of nodesOf (template.content).entries())
    {
        if (node.nodeType == Node.COMMENT_NODE)
        {
            gaps.push ({ at, value: node.data })
            continue
        }
        for (const { name, value } of [...node.attributes])
            if (value.includes ('{{'))
            {
                gaps.push ({ at, attribute: name, parts: value.split (/{{(\d+)}}/) })
                node.removeAttribute (name)
            }
    }
    return { content: template.content, gaps }
}

function nodesOf (content)                               // elements and comments, in their order
{
    const walker = document.createTreeWalker (content, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_COMMENT)
    const nodes = []
    while (walker.nextNode())
        nodes.push (walker.currentNode)
    return nodes
}

// parts: texts and numbers of values, in turns.
function fillAttribute (element, name, parts, values)
{
    if (name.startsWith ('on'))
    {
        element[name] = values[parts[1]]
        if (name == 'onclick' && element.matches ('a, div'))
            reachByKeys (element)
        return
    }
    const isWhole = parts.length == 3 && ! parts[0] && ! parts[2]
    const value = values[parts[1]]
    if (! isWhole)
        element.setAttribute (name, parts.map ((part, i) => i % 2 ? values[part] ?? '' : part).join (''))
    else if (value != null && value !== false)
        element.setAttribute (name, value)
}

function reachByKeys (element)                           // links and tiles work by Tab and Return, too
{
    element.tabIndex = 0
    element.onkeydown = key =>
    {
        if (key.key == 'Enter' && ! key.repeat)
            element.click()
    }
}

function childrenOf (value)
{
    return [value].flat (Infinity).filter (child => child != null && child !== false)
}

//----------------------------------------------------------------------------------------------------------------------
function show (...nodes)
{
    document.body.append (...childrenOf (nodes))
}

function empty (text = '暂无数据')
{
    return html`<div class="empty">${text}</div>`
}

// For onclick: opens once, also by a double click, and nothing that lies around it.
function opens (open)
{
    return click =>
    {
        click.stopPropagation()
        if (click.detail < 2)
            open()
    }
}

//----------------------------------------------------------------------------------------------------------------------
// Gives a place new content and keeps all of the former one that stays the same: what the reader has marked, the link that has the
// keyboard, the place to which he has scrolled. An element that draws itself (a chart, a live price) says in `drawnFrom` what it
// shows; `takeOver (other)` makes it show what another one does, and `leave()` ends what it follows.
function renew (place, ...children)
{
    const wanted = childrenOf (children).map (child => child instanceof Node ? child : document.createTextNode (child))
    for (const [i, node] of wanted.entries())
    {
        const former = place.childNodes[i]
        if (! former)
            place.append (node)
        else if (former != node && ! adapt (former, node))
        {
            release (former)
            former.replaceWith (node)
        }
    }
    while (place.childNodes.length > wanted.length)
    {
        release (place.lastChild)
        place.lastChild.remove()
    }
}

function release (content)                               // an element, or several
{
    for (const node of childrenOf (content))
    {
        node.leave?.()
        node.querySelectorAll?.('.live').forEach (element => element.leave())
    }
}

function adapt (former, node)                            // false: the new one has to take its place
{
    if (former.nodeName != node.nodeName || ! former.drawnFrom != ! node.drawnFrom)
        return false
    if (node.drawnFrom)
        return adaptDrawn (former, node)
    if (former.nodeType == Node.TEXT_NODE)
        adaptText (former, node.data)
    else
        adaptElement (former, node)
    return true
}

function adaptDrawn (former, node)
{
    if (former.drawnFrom != node.drawnFrom)
    {
        if (! former.takeOver)
            return false
        former.takeOver (node)
    }
    node.leave?.()
    return true
}

function adaptText (former, text)                        // only what differs: the mark around it stays
{
    const old = former.data
    const shorter = Math.min (old.length, text.length)
    let start = 0, end = 0
    while (start < shorter && old[start] == text[start])
        ++start
    while (end < shorter - start && old.at (-1 - end) == text.at (-1 - end))
        ++end
    if (old != text)
        former.replaceData (start, old.length - start - end, text.slice (start, text.length - end))
}

function adaptElement (former, node)
{
    for (const { name } of [...former.attributes])
        if (! node.hasAttribute (name))
            former.removeAttribute (name)
    for (const { name, value } of node.attributes)
        if (former.getAttribute (name) != value)
            former.setAttribute (name, value)
    for (const event of ['onclick', 'onkeydown', 'ondblclick', 'onmouseenter'])
        former[event] = node[event]
    renew (former, ...node.childNodes)
}
