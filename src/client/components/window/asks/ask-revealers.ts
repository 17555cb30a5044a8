import { useEffect, useEffectEvent } from 'react'

/** A place in a file, as an ask names it. */
export type AskPlace = {
  /** Of the ask, while it is staged. */
  id?: string
  target: string
  excerpt?: string
}
type Reveal = (place: AskPlace) => void

/** How the asks of a file that is open are brought into view, by its path. */
const revealers = new Map<string, Reveal>()
/** A place in a file that is on its way onto the screen. */
let wanted: { at: number; path: string; place: AskPlace } | undefined
const OPENS_WITHIN_MS = 10_000

export const isFileUp = (path: string): boolean => revealers.has(path)

/** Brings a place into view; in a file that is not open, as soon as it is. */
export function revealAsk(path: string, place: AskPlace): void {
  const reveal = revealers.get(path)
  if (reveal) reveal(place)
  else wanted = { at: Date.now(), path, place }
}

/** Has `reveal` show the file's asks while the caller is mounted. Without it, nothing is registered. */
export function useAskRevealer(path: string, reveal: Reveal | undefined): void {
  const latest = useEffectEvent((place: AskPlace) => reveal?.(place))
  const canReveal = reveal !== undefined
  useEffect(() => {
    if (!canReveal) return undefined
    const own: Reveal = (place) => latest(place)
    revealers.set(path, own)
    if (wanted?.path === path) {
      if (Date.now() - wanted.at < OPENS_WITHIN_MS) own(wanted.place)
      wanted = undefined
    }
    return () => {
      // A surface that came up later for the same file keeps its own.
      if (revealers.get(path) === own) revealers.delete(path)
    }
  }, [canReveal, path])
}
