// What stands beside a list about its chosen entry, on a wide panel.
const hasRoomBeside = matchMedia ('(min-width: 1150px)') // as in lists.css

// load (entry) gives the elements. pane.tell (entry) shows them, and says whether no other entry was wanted meanwhile.
function detailPane (load)
{
    const pane = html`<aside class="detail"></aside>`
    let wanted
    pane.tell = async (entry, pause = 50) =>
    {
        wanted = entry
        if (pause)                                       // a held key passes entries by
            await new Promise (done => setTimeout (done, pause))
        if (wanted != entry)
            return false
        const content = await load (entry)
        if (wanted != entry)
        {
            release (content)
            return false
        }
        renew (pane, content)
        return true
    }
    return pane
}
