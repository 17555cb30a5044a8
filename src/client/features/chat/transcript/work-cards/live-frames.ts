// A page's card holds one frame that draws the source while the agent writes it, and others that draw the saved file. One of them is shown.
// The next replaces it once it has loaded and nothing is moving.

export type LiveFrame = {
  key: number
  /** The saved file to draw. Missing in the frame that draws the source. */
  file?: { text: string }
  isLoaded?: boolean
}
type LiveFrames = {
  frames: readonly LiveFrame[]
  nextKey: number
  /** The key of the visible frame. */
  shown?: number
  moving: readonly number[]
  /** The saved file's frame that replaced the one being written, while it scrolls back to the top. */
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

/** Shows the newest file's frame once it has loaded and the visible frame isn't moving. */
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
