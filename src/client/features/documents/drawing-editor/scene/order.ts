import type { SceneElement } from './element.ts'
import type { Reach } from './merge.ts'

type Orders = Record<'base' | 'merged' | 'ours' | 'theirs', readonly SceneElement[]> & { reach: Reach }

/** Puts merged elements into the other writer's order if only that writer has reordered them. */
export function inTheirOrder({ base, merged, ours, reach, theirs }: Orders): SceneElement[] {
  const lists = [base, ours, theirs].map((elements) => liveIds(elements))
  const isShared = (id: string) => lists.every((ids) => ids.has(id))
  const [before, own, their] = lists.map((ids) => JSON.stringify(Array.from(ids).filter(isShared)))
  if (own !== before || their === before) return [...merged]

  const inTheirs = new Set(theirs.map(({ id }) => id))
  // Elements that the other writer doesn't have stay behind the element that they follow.
  const first: SceneElement[] = []
  const runs = new Map<string, SceneElement[]>()
  let run = first
  for (const element of merged) {
    if (inTheirs.has(element.id)) runs.set(element.id, (run = [element]))
    else run.push(element)
  }
  const ordered = [...first, ...theirs.flatMap(({ id }) => runs.get(id) ?? [])]
  return ordered.map((element, index) => (merged[index] === element ? element : reach(element)))
}

const liveIds = (elements: readonly SceneElement[]) => new Set(elements.flatMap(({ id, isDeleted }) => (isDeleted ? [] : id)))
