import { atom, useAtom } from 'jotai'
import { useCallback } from 'react'
import type { BrowserTargetId } from '../../../../shared/browser/targets.ts'

const outdatedPagesAtom = atom<ReadonlySet<BrowserTargetId>>(new Set<BrowserTargetId>())

/** Whether a page is older than its file because it wasn't reloaded, for the sake of what the person entered. */
export function useOutdatedPage(target: BrowserTargetId): [boolean, (isOutdated: boolean) => void] {
  const [pages, setPages] = useAtom(outdatedPagesAtom)
  const setOutdated = useCallback(
    (isOutdated: boolean) =>
      setPages((before) => {
        if (before.has(target) === isOutdated) return before
        const own = new Set([target])
        return isOutdated ? before.union(own) : before.difference(own)
      }),
    [setPages, target],
  )
  return [pages.has(target), setOutdated]
}
