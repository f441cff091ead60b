// A lesson's text as a film: its paragraphs are read a few sentences at a time, over the picture that follows them under the same
// heading, else over the one before. film_player.js plays it.
function textScenes (nodes)
{
    const scenes = []
    let picture
    let waiting = []                                     // texts that have yet to get a picture

    function addScenes (isNewPicture)
    {
        const shown = picture
        const show = () => shown.settings ? chart ({ ...shown.settings, fill: true }) : shown.cloneNode (true)
        waiting.forEach ((text, i) => scenes.push ({ text, show, settled: ! isNewPicture || i > 0 }))
        waiting = []
    }

    for (const node of nodes)
    {
        if (node.matches ('figure, table, .bars, div:has(table)'))
        {
            picture = node
            addScenes (true)
        }
        else if (node.matches ('h2') && picture)
            addScenes (false)
        else if (node.matches ('p'))
            waiting.push (...passagesOf (node.textContent))
    }
    if (picture)
        addScenes (false)
    return scenes
}

// The sentences of a text, short ones together.
function passagesOf (text)
{
    const passages = []
    for (const sentence of text.match (/[^。？！]+[。？！]?[”）]*/g) || [])
    {
        const longer = passages.length > 0 && passages.at (-1) + sentence
        if (longer && longer.length < 46)
            passages[passages.length - 1] = longer
        else
            passages.push (sentence)
    }
    return passages
}
