import { useEffect, useEffectEvent } from 'react'

/** A place in a file, as an ask names it. */
export type CommentPlace = {
  /** The ask's id, while it is staged. */
  id?: string
  target: string
  excerpt?: string
}
type Reveal = (place: CommentPlace) => void

/** Functions that scroll to an ask in an open file, by the file's path. */
const revealers = new Map<string, Reveal>()
/** A place in a file that is still opening. */
let wanted: { at: number; path: string; place: CommentPlace } | undefined
const OPENS_WITHIN_MS = 10_000

export const isFileUp = (path: string): boolean => revealers.has(path)

/** Scrolls to a place in a file, or does so as soon as the file is open. */
export function revealComment(path: string, place: CommentPlace): void {
  const reveal = revealers.get(path)
  if (reveal) reveal(place)
  else wanted = { at: Date.now(), path, place }
}

/** Uses `reveal` to scroll to the file's asks while the caller is mounted. Registers nothing if it is undefined. */
export function useAskRevealer(path: string, reveal: Reveal | undefined): void {
  const latest = useEffectEvent((place: CommentPlace) => reveal?.(place))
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
      // Another surface may have registered for the same file since. Leave that one in place.
      if (revealers.get(path) === own) revealers.delete(path)
    }
  }, [canReveal, path])
}
