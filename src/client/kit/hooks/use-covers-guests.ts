import { atom, useSetAtom } from 'jotai'
import { useLayoutEffect } from 'react'

/** How many surfaces cover the whole window. Web pages are drawn above the window's own page, so they are hidden while there is one. */
const guestCoversAtom = atom(0)

export function useCoversGuests(isCovering = true): void {
  const setCovers = useSetAtom(guestCoversAtom)
  useLayoutEffect(() => {
    if (!isCovering) return undefined
    setCovers((count) => count + 1)
    return () => setCovers((count) => count - 1)
  }, [isCovering, setCovers])
}
