// A page's card holds a frame that draws the source as the agent writes it, and frames that draw the saved file. One of
// them is up; the next takes its place once it has loaded and nothing moves.

export type LiveFrame = {
  key: number
  /** What a frame of the saved file draws. */
  file?: { text: string }
  isLoaded?: boolean
}
type LiveFrames = {
  frames: readonly LiveFrame[]
  nextKey: number
  /** The key of the frame that is up. */
  shown?: number
  moving: readonly number[]
  /** The file's frame that took over from the writing, while it settles back to the page's top. */
  settling?: number
  retiring: readonly number[]
}
export type LiveFrameEvent =
  | { type: 'stream' }
  | { type: 'file'; text: string }
  | { type: 'shows' | 'loaded' | 'rest'; key: number }
  | { type: 'retired' }

export const NO_FRAMES: LiveFrames = { frames: [], moving: [], nextKey: 0, retiring: [] }

export function liveFrames(state: LiveFrames, event: LiveFrameEvent): LiveFrames {
  const { frames, moving, nextKey, retiring, shown } = state
  switch (event.type) {
    case 'stream':
      return frames.length ? state : { ...state, frames: [{ key: nextKey }], moving: [nextKey], nextKey: nextKey + 1 }
    case 'file': {
      if (newestFileOf(state)?.file?.text === event.text) return state
      const kept = frames.filter(({ file, key }) => !file || key === shown || retiring.includes(key))
      return { ...state, frames: [...kept, { file: { text: event.text }, key: nextKey }], nextKey: nextKey + 1 }
    }
    case 'shows':
      return shown === undefined && frames.some(({ file, key }) => key === event.key && !file) ? { ...state, shown: event.key } : state
    case 'loaded':
      return swap({ ...state, frames: frames.map((frame) => (frame.key === event.key ? { ...frame, isLoaded: true } : frame)) })
    case 'rest': {
      const { settling, ...rest } = state
      const left = moving.filter((key) => key !== event.key)
      return swap({ ...rest, moving: left, ...(settling !== undefined && settling !== event.key && { settling }) })
    }
    case 'retired':
      return retiring.length ? { ...state, frames: frames.filter(({ key }) => !retiring.includes(key)), retiring: [] } : state
  }
}

const newestFileOf = ({ frames }: LiveFrames) => frames.findLast(({ file }) => file)

/** Puts the newest file up once it has loaded, as long as what is up stands still. */
function swap(state: LiveFrames): LiveFrames {
  const { frames, moving, shown } = state
  const newest = newestFileOf(state)
  if (!newest?.isLoaded || newest.key === shown || (shown !== undefined && moving.includes(shown))) return state
  const { settling: _, ...rest } = state
  const takesOver = frames.some(({ file, key }) => key === shown && !file)
  return {
    ...rest,
    shown: newest.key,
    moving: takesOver ? [newest.key] : [],
    retiring: frames.flatMap(({ key }) => (key === newest.key ? [] : key)),
    ...(takesOver && { settling: newest.key }),
  }
}
