// The contents of a chat are sorted by id, which is the order in which they were created.

/** The index of this id in a sorted list. If it isn't there, the index at which it would be. */
export function placeOfId(all: readonly { id: string }[], id: string): number {
  let low = 0
  let high = all.length
  while (low < high) {
    const middle = (low + high) >> 1
    if (all[middle].id < id) low = middle + 1
    else high = middle
  }
  return low
}

export function findById<Each extends { id: string }>(all: readonly Each[], id: string): Each | undefined {
  const found = all[placeOfId(all, id)]
  return found?.id === id ? found : undefined
}
