import { useSyncExternalStore } from 'react'
import type { FilesPage } from '../page/contracts.ts'
import type { ListingEntry } from '../listing/contracts.ts'

type PickedRow = { entry: ListingEntry; hostPath: string | undefined }
export type Picked = readonly PickedRow[]

const isSamePick = (one: Picked, other: Picked) =>
  one.length === other.length &&
  one.every(({ entry, hostPath }, index) => entry === other[index].entry && hostPath === other[index].hostPath)

/**
 * Holds the rows that are selected in the visible folder, for the components around it. So each press of an arrow key only renders those
 * that use the selection.
 */
export function createPickedRows() {
  let picked: Picked = []
  const watchers = new Set<() => void>()
  return {
    now: () => picked,
    set(entries: readonly ListingEntry[], hostPathOf: FilesPage['hostPathOf']) {
      const next = entries.map((entry) => ({ entry, hostPath: hostPathOf(entry) }))
      if (isSamePick(picked, next)) return
      picked = next
      for (const tell of watchers) tell()
    },
    watch: (tell: () => void) => {
      watchers.add(tell)
      return () => void watchers.delete(tell)
    },
  }
}
export type PickedRows = ReturnType<typeof createPickedRows>

export const usePickedRows = ({ now, watch }: PickedRows): Picked => useSyncExternalStore(watch, now)
