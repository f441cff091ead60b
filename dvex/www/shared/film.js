// A film's place: the title and a line that runs.
function film (title)
{
    const canvas = make ('canvas', { width: 720, height: 400, style: 'width:100%;max-width:880px;background:#000' }), pen = canvas.getContext ('2d')
    let start = performance.now(), playing = true
    canvas.onclick = () => playing = ! playing
    function draw (now)
    {
        if (playing)
        {
            const at = (now - start) / 1000
            pen.clearRect (0, 0, 720, 400)
            pen.strokeStyle = '#169dff'
            pen.beginPath()
            for (let x = 0; x < 720; x += 6)
                pen.lineTo (x, 230 + 60 * Math.sin (x / 70 + at / 2) + 20 * Math.sin (x / 19 - at))
            pen.stroke()
            pen.fillStyle = '#f0f0f0'
            pen.font = '24px sans-serif'
            pen.fillText (title, 30, 50)
        }
        requestAnimationFrame (draw)
    }
    requestAnimationFrame (draw)
    return canvas
}
