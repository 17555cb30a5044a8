import type { TabHistory } from '../../../../shared/kept-tabs.ts'

/** Adds an address after the current entry, and drops any forward entries. */
export function pushed({ entries, index }: TabHistory, href: string): TabHistory {
  return { entries: [...entries.slice(0, index + 1), href], index: index + 1 }
}

/** Replaces the current entry. */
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
