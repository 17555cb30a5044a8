/** A tab's back and forward list, oldest first, and the tab's position in it. */
export type NavigationSnapshot = { index: number; length: number; urls: readonly string[] }

type CommitKind = 'new' | 'reload' | 'replace' | 'history-step'

/** How a newly loaded page changed its tab's history. `before` is missing for the tab's first page. */
export function classifyCommit(
  before: NavigationSnapshot | undefined,
  after: Pick<NavigationSnapshot, 'index' | 'length'> & Partial<NavigationSnapshot>,
  url: string,
): CommitKind {
  if (!before || before.length !== after.length) return 'new'
  if (before.index !== after.index) return before.urls[after.index] === url ? 'history-step' : 'new'
  if (hasDroppedFirst(before, after)) return 'new'
  return before.urls[before.index] === url ? 'reload' : 'replace'
}

/** A full list drops its oldest page for each new one, so neither the position nor the length changes. */
export function hasDroppedFirst(before: NavigationSnapshot, after: Partial<NavigationSnapshot>): boolean {
  const { index, length, urls } = before
  if (index === 0 || after.index !== index || after.length !== length || !after.urls) return false
  const behind = after.urls.slice(0, index)
  const isShifted = behind.every((url, at) => url === urls[at + 1])
  return isShifted && !behind.every((url, at) => url === urls[at])
}
