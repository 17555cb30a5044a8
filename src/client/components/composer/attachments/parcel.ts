import { mergeItems, type AttachedItem } from './attached-item.ts'

/**
 * The attachments of one message. A file that is still being read belongs to the message for which it was attached: it ends in
 * the parcel that it began in, also when that has left the composer by then.
 */
export type Parcel = {
  items: () => readonly AttachedItem[]
  /** Changes the list as it is at that moment. */
  change: (update: (items: readonly AttachedItem[]) => readonly AttachedItem[]) => void
  /** Takes in what `work` makes. It answers nothing for a file that could not be read, after telling the person. */
  read: (work: Promise<readonly AttachedItem[] | undefined>) => void
  isReading: () => boolean
  /** Settles once nothing is being read any more; false when something could not be. */
  whenRead: () => Promise<boolean>
  subscribe: (listener: () => void) => () => void
}

export function createParcel(first: readonly AttachedItem[] = []): Parcel {
  const listeners = new Set<() => void>()
  const reads = new Set<Promise<boolean>>()
  let items = first
  const tell = () => {
    for (const listener of Array.from(listeners)) listener()
  }
  const change: Parcel['change'] = (update) => {
    const next = update(items)
    if (next === items) return
    items = next
    tell()
  }
  return {
    items: () => items,
    change,
    isReading: () => reads.size > 0,
    read(work) {
      const read = work.then((added) => {
        reads.delete(read)
        if (added) change((now) => mergeItems(now, { added, gone: [] }))
        tell()
        return added !== undefined
      })
      reads.add(read)
      tell()
    },
    async whenRead() {
      let isWhole = true
      while (reads.size) isWhole = (await Promise.all(reads)).every(Boolean) && isWhole
      return isWhole
    },
    subscribe(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}
