import { atom, useSetAtom } from 'jotai'
import { useLayoutEffect } from 'react'

/** How many surfaces lie over the whole window. Shown web pages are drawn above it, and make way while there is any. */
const guestCoversAtom = atom(0)

export function useCoversGuests(isCovering = true): void {
  const setCovers = useSetAtom(guestCoversAtom)
  useLayoutEffect(() => {
    if (!isCovering) return undefined
    setCovers((count) => count + 1)
    return () => setCovers((count) => count - 1)
  }, [isCovering, setCovers])
}
