/** The media elements of this window's players, whether they play or not, in the order in which they were added. */
const players = new Set<HTMLMediaElement>()

/** Ignores errors: the browser may refuse to play, and a file may have nothing to play. */
const play = (media: HTMLMediaElement) => void media.play().catch(() => undefined)

/** Adds an element to the players. Returns a function that removes it. With `autoPlay`, it starts as soon as it can. */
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
    // Otherwise the browser keeps the file open, and keeps reading it, until the element is garbage collected.
    media.removeAttribute('src')
    media.load()
  }
}

/** Sets an element's address. If it had another one, playback continues from the same position. */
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

/** Plays or pauses the first player inside an element. Returns whether there was one. */
export function togglePlayerIn(root: Element): boolean {
  const media = Array.from(players).find((player) => root.contains(player))
  if (!media) return false
  if (media.paused) play(media)
  else media.pause()
  return true
}

/**
 * Makes the browser find the length of a recording by seeking past its end. Files that were recorded by browsers don't state their length.
 */
export function readUnknownDuration(media: HTMLMediaElement): void {
  if (Number.isFinite(media.duration)) return
  // This is 0, unless the file is a new version of what was being played.
  const { currentTime } = media
  const onChange = () => {
    if (!Number.isFinite(media.duration)) return
    media.removeEventListener('durationchange', onChange)
    media.currentTime = currentTime
  }
  media.addEventListener('durationchange', onChange)
  media.currentTime = Number.MAX_SAFE_INTEGER
}
