import { atom, getDefaultStore } from 'jotai'

/** `key` identifies the thing itself, as in a listing. It was cut at a time in milliseconds. */
type CutThing = { path: string; key?: string | undefined; chosenAt: number }

/** What was last cut in any window. Empty once something else was copied. */
export const filesCutAtom = atom<readonly CutThing[]>([])

type Message = { asks: true } | { cut: readonly CutThing[] }

/** Shares the cut files with all windows, including those that open later. Call this once in each window. */
let channel: BroadcastChannel | undefined
export function shareFilesCut(store = getDefaultStore()): void {
  if (channel) return
  channel = new BroadcastChannel('files-cut')
  channel.addEventListener('message', ({ data }: MessageEvent<Message>) => {
    if ('cut' in data) store.set(filesCutAtom, data.cut)
    else if (store.get(filesCutAtom).length) channel?.postMessage({ cut: store.get(filesCutAtom) } satisfies Message)
  })
  channel.postMessage({ asks: true } satisfies Message)
}

export function setFilesCut(cut: readonly CutThing[], store = getDefaultStore()): void {
  shareFilesCut(store)
  store.set(filesCutAtom, cut)
  channel?.postMessage({ cut } satisfies Message)
}
