// A film with its title. It is fetched whole, which is how the browser plays what the program brings it.
// live: a function with the seconds since the beginning; everybody then sees the same second, and nobody winds it.
function film (name, title, live)
{
    const video = make ('video', { class: 'film', playsinline: '', controls: live ? null : '' })
    const place = make ('div', {}, make ('h2', {}, title), video)
    const follow = () =>
    {
        const at = live() % video.duration
        if (Math.abs (video.currentTime - at) > 1)
            video.currentTime = at
    }
    const start = () => video.play().catch (() => video.addEventListener ('click', start, { once: true }))   // not before a click, where sound isn't allowed
    video.onloadedmetadata = () =>
    {
        if (! video.isConnected)
            return                                       // another film was chosen meanwhile: this one would be heard, but not seen
        if (live)
        {
            video.loop = true
            follow()
            setInterval (follow, 2000)
        }
        start()
    }
    fetch ('/films/' + name + '.webm').then (answer => answer.ok ? answer.blob() : Promise.reject())
        .then (content => video.src = URL.createObjectURL (content))
        .catch (() => video.replaceWith (empty ('视频加载失败')))
    return place
}
