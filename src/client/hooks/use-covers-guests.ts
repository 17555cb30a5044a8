import { atom, useSetAtom } from 'jotai'
import { useLayoutEffect } from 'react'

/** How many surfaces lie over the whole window. Shown web pages are drawn above it, and make way while there is any. */
const guestCoversAtom = atom(0)

export function useCoversGuests(): void {
  const setCovers = useSetAtom(guestCoversAtom)
  useLayoutEffect(() => {
    setCovers((count) => count + 1)
    return () => setCovers((count) => count - 1)
  }, [setCovers])
}
