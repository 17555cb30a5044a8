import type { TabHistory } from '../../../../shared/kept-tabs.ts'

/** A step to an address: what lay ahead of the current entry goes. */
export function pushed({ entries, index }: TabHistory, href: string): TabHistory {
  return { entries: [...entries.slice(0, index + 1), href], index: index + 1 }
}

/** The current entry becomes the address. */
export function replaced({ entries, index }: TabHistory, href: string): TabHistory {
  return { entries: entries.with(index, href), index }
}

export function sameHistory(one: TabHistory, other: TabHistory): boolean {
  return (
    one.index === other.index &&
    one.entries.length === other.entries.length &&
    one.entries.every((entry, at) => entry === other.entries[at])
  )
}
