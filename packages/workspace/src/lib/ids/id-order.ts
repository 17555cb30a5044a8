// Lists of what a chat holds are in the order of their ids, which is that in which it was made.

/** Where the first is whose id is not below this one: the place of this id, whether or not it is there. */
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
