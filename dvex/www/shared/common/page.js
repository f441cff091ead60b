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

// What the reader finds again when he returns, such as the order of a ranking or the article that he was reading. When he steps back from an
// article, the page's history has it. When he comes back from a security, the terminal opens the panel's first page anew and gives it this as
// `state`: the history may be another user's then. Pages set first values themselves; `remember` also saves what the reader chooses.
const remembered = performance.navigation.type && history.state || JSON.parse (query.get ('state')) || {}
let nextTry
function remember (change)
{
    Object.assign (remembered, change)
    client.setStateWithBack?.(JSON.stringify (remembered))
    clearTimeout (nextTry)
    try
    {
        history.replaceState (remembered, '')
    }
    catch                                                // the engine takes 100 changes in ten seconds, and a held key makes more
    {
        nextTry = setTimeout (remember, 500)
    }
}

function go (path, fields)
{
    const article = address (path, fields)
    remember ({ article })
    location.href = article
}

addEventListener ('load', () =>
{
    const { type } = performance.navigation              // 0: a new page, 1: loaded again, 2: gone back to
    // Of the address, only what follows the server counts: a forged `state` leads neither to another server nor to a script.
    if (remembered.article && type == 0)
        setTimeout (() => location.href = location.protocol + '//' + location.host + '/' + remembered.article.slice (1))
    else if (remembered.article || type == 2)
        remember ({ article: null })
})
