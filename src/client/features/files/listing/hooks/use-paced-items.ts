import { useEffect, useLayoutEffect, useRef, useState } from 'react'

/** The cost of a change grows with the number of entries. A folder of 20,000 is updated five times a second. */
const ITEMS_PER_MS = 100
/** Pauses shorter than a frame are skipped. */
const LEAST_PAUSE_MS = 16

/** The items of a listing, updated less often the more there are, so that a large folder that changes all the time stays responsive. */
export function usePacedItems<Item>(items: readonly Item[], folder: string): readonly Item[] {
  const [taken, setTaken] = useState({ at: 0, folder, items })
  const pause = items.length / ITEMS_PER_MS
  // The items of another folder are shown at once.
  const isDue = pause < LEAST_PAUSE_MS || taken.folder !== folder
  const isBehind = taken.items !== items
  if (isDue && (isBehind || taken.folder !== folder)) setTaken({ at: taken.at, folder, items })

  const latest = useRef({ folder, items })
  useLayoutEffect(() => {
    latest.current = { folder, items }
  })
  const waits = isBehind && !isDue
  useEffect(() => {
    if (!waits) return undefined
    const take = () => setTaken({ at: performance.now(), ...latest.current })
    const timer = setTimeout(take, taken.at + pause - performance.now())
    return () => clearTimeout(timer)
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- Other changes must not restart the wait.
  }, [taken, waits])
  return isDue ? items : taken.items
}
