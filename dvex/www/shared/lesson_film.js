// A text as a film: its paragraphs are read sentence by sentence, over the picture that follows them under the same heading, else over the one before.
function textScenes (nodes)
{
    const scenes = [], isPicture = node => node.matches?.('figure, table, .bars, div:has(table)')
    const sentencesOf = text => (text.match (/[^。？！]+[。？！]?[”）]*/g) || []).reduce ((parts, sentence) => parts.length && (parts.at (-1) + sentence).length < 46 ? [...parts.slice (0, -1), parts.at (-1) + sentence] : [...parts, sentence], [])
    let picture, waiting = []
    function add (isNew)
    {
        const shown = picture
        waiting.forEach ((text, i) => scenes.push ({ text, show: () => shown.settings ? chart ({ ...shown.settings, fill: true }) : shown.cloneNode (true), settled: ! isNew || i > 0 }))
        waiting = []
    }
    for (const node of nodes)
        if (isPicture (node))
        {
            picture = node
            add (true)
        }
        else if (node.matches?.('h2'))
            picture && add (false)
        else if (node.matches?.('p'))
            waiting.push (...sentencesOf (node.textContent))
    picture && add (false)
    return scenes
}
