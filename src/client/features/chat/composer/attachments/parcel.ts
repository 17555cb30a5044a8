import { mergeItems, type AttachedItem } from '../../../../common/attachments/attached-item.ts'

/**
 * The attachments of one message. A file that is still being read stays with the message it was attached to, even if that message has left
 * the composer by the time the file is read.
 */
export type Parcel = {
  items: () => readonly AttachedItem[]
  /** Updates the current list of items. */
  change: (update: (items: readonly AttachedItem[]) => readonly AttachedItem[]) => void
  /** Adds the items that `work` resolves to. Resolves to undefined for a file that couldn't be read, once the person has been told. */
  read: (work: Promise<readonly AttachedItem[] | undefined>) => void
  isReading: () => boolean
  /** Settles once everything has been read. Resolves to false if something couldn't be. */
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
