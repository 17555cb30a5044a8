/** The media elements of this window's players, playing or not, in the order they joined. */
const players = new Set<HTMLMediaElement>()

/** A browser may refuse to play, and a file may have nothing to play. */
const play = (media: HTMLMediaElement) => void media.play().catch(() => undefined)

/** Counts an element among the players, until the answered function is called. With `autoPlay` it begins as soon as it can. */
export function joinPlayers(media: HTMLMediaElement, { autoPlay }: { autoPlay: boolean }): () => void {
  players.add(media)
  const gone = new AbortController()
  const { signal } = gone
  media.addEventListener('play', () => pauseOtherPlayers(media), { signal })
  if (autoPlay) {
    const begun = new AbortController()
    const start = () => media.isConnected && media.paused && play(media)
    const until = AbortSignal.any([signal, begun.signal])
    media.addEventListener('canplay', start, { signal: until })
    media.addEventListener('playing', () => begun.abort(), { signal: until })
    start()
  }
  return () => {
    gone.abort()
    players.delete(media)
    if (media.isConnected) return
    media.pause()
    // Otherwise the file stays open, and is read on, until the element is collected.
    media.removeAttribute('src')
    media.load()
  }
}

/** Gives an element its address. One that had another goes on from the same moment, and plays if it did. */
export function playFrom(media: HTMLMediaElement, src: string): void {
  const { currentTime, paused } = media
  const isNext = media.hasAttribute('src')
  media.src = src
  if (!isNext) return
  media.currentTime = currentTime
  if (!paused) play(media)
}

function pauseOtherPlayers(playing: HTMLMediaElement): void {
  for (const media of players) if (media !== playing) media.pause()
}

/** Plays or pauses the first player inside an element. Answers whether there was one. */
export function togglePlayerIn(root: Element): boolean {
  const media = Array.from(players).find((player) => root.contains(player))
  if (!media) return false
  if (media.paused) play(media)
  else media.pause()
  return true
}

/**
 * Has an element find the length of a recording whose file does not name it, by going past its end. Files that browsers recorded are
 * such.
 */
export function readUnknownDuration(media: HTMLMediaElement): void {
  if (Number.isFinite(media.duration)) return
  // The beginning, unless this is the next version of what was being played.
  const { currentTime } = media
  const onChange = () => {
    if (!Number.isFinite(media.duration)) return
    media.removeEventListener('durationchange', onChange)
    media.currentTime = currentTime
  }
  media.addEventListener('durationchange', onChange)
  media.currentTime = Number.MAX_SAFE_INTEGER
}
