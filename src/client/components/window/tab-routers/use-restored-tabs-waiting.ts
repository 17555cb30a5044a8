import { useState } from 'react'

/** The tabs of the last launch that have not come up yet: they are not drawn before. The set only shrinks. */
export function useRestoredTabsWaiting(tabs: readonly { id: string }[], selectedId: string | null): ReadonlySet<string> {
  const [waiting, setWaiting] = useState<ReadonlySet<string>>(() => new Set(tabs.map(({ id }) => id).filter((id) => id !== selectedId)))
  if (selectedId === null || !waiting.has(selectedId)) return waiting
  const left = new Set(waiting)
  left.delete(selectedId)
  // Before this tab is drawn: React begins again with the new set.
  setWaiting(left)
  return left
}
