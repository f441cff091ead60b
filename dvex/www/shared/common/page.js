// What every page begins with: its address, the skin, its keys, and the ways to other pages.
const query = new URLSearchParams (location.search)
const pathParts = location.pathname.split ('/').filter (part => part)
const client = window.qzClient || {}                     // what the terminal does for a page

let style
function setStyle (name)                                 // the terminal calls it, too
{
    style = name == 'white' ? 'white' : 'black'
    document.documentElement.className = style
}
setStyle (query.get ('style'))

// What keys do on the page, by their names, as soon as it is ready. Return on a link is the link's own.
function onKeys (keys, isReady = () => true)
{
    addEventListener ('keydown', key =>
    {
        if (! keys[key.key] || key.ctrlKey || key.altKey || ! isReady())
            return
        if (key.key == 'Enter' && (key.repeat || key.target != document.body))
            return
        key.preventDefault()
        document.activeElement.blur()                    // the next Return isn't for a link clicked before
        keys[key.key] (key)
    })
}

//----------------------------------------------------------------------------------------------------------------------
function address (path, fields)
{
    return path + '?' + new URLSearchParams ({ ...fields, style })
}

// In a window of its own.
function openWindow (title, path, fields)
{
    client.toPopupWindow?.(title, address (location.protocol + '//' + location.host + path, fields))
}

// A page ends when a security opens. On the way back the terminal opens its panel's first page again and gives it this: the order of a
// ranking, and the article that was being read. On the way back from an article the page itself remembers it; an address that the terminal
// opens afresh may still have the memory of another user.
const left = performance.navigation.type && history.state || JSON.parse (query.get ('state')) || {}
let nextTry
function keep (change)
{
    Object.assign (left, change)
    client.setStateWithBack?.(JSON.stringify (left))
    clearTimeout (nextTry)
    try
    {
        history.replaceState (left, '')
    }
    catch                                                // the engine takes 100 changes in ten seconds, and a held key makes more
    {
        nextTry = setTimeout (keep, 500)
    }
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
