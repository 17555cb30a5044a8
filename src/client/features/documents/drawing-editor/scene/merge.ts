import { BOOKKEEPING, sameElement, valueText, type SceneElement } from './element.ts'
import { inTheirOrder } from './order.ts'
import { byId } from './read.ts'

type Elements = readonly SceneElement[]
type Sides = {
  /** The drawing that both started from. */
  base: Elements
  /** The canvas's elements, including deleted ones. */
  ours: Elements
  /** The other writer's elements. */
  theirs: Elements
}

type MergedScene = {
  elements: SceneElement[]
  /** The ids of the elements that the merge touched. All others are the canvas's own objects still. */
  changed: string[]
  /** How often both had changed the same thing, so that the canvas's version was kept. */
  conflicts: number
}

/** Returns a copy that the canvas will redraw, because its version is higher than that of all the sides. */
export type Reach = (element: SceneElement, ...sides: SceneElement[]) => SceneElement

/** Merges another writer's changes into the canvas's elements. What the person changed stays. */
export function mergeScene({ base, ours, theirs }: Sides): MergedScene {
  const [inBase, inOurs, inTheirs] = [base, ours, theirs].map(byId) as [ById, ById, ById]
  const changed = new Set<string>()
  let conflicts = 0
  const reach: Reach = (element, ...sides) => {
    changed.add(element.id)
    const version = Math.max(...[element, ...sides].map((side) => side.version ?? 0)) + 1
    return { ...element, version, versionNonce: Math.floor(Math.random() * 2 ** 31), updated: Date.now() }
  }
  const copyOf = (element: SceneElement, ...sides: SceneElement[]) => reach(structuredClone(element), ...sides)

  const decide = (own: SceneElement): SceneElement => {
    const [before, their] = [inBase.get(own.id), inTheirs.get(own.id)]
    if (own.isDeleted) {
      if (!before) return their ? copyOf(their, own) : own
      if (their && !sameElement(before, their)) conflicts++
      return own
    }
    if (before && !their) {
      if (sameElement(before, own)) return reach({ ...own, isDeleted: true }, before)
      conflicts++
      return own
    }
    if (!their || (before && sameElement(before, their))) return own
    const merged = mergeProperties({ base: before, ours: own, theirs: their })
    conflicts += merged.conflicts
    return merged.isChanged ? reach(merged.element, ...(before ? [before] : []), their) : own
  }

  const elements = withNew(ours.map(decide), theirs, (element) =>
    inBase.has(element.id) || inOurs.has(element.id) ? undefined : copyOf(element),
  )
  return { elements: inTheirOrder({ base, merged: elements, ours, reach, theirs }), changed: Array.from(changed), conflicts }
}
type ById = Map<string, SceneElement>

/** Inserts the elements that only the other writer has, each after the element that it follows there. */
function withNew(merged: SceneElement[], theirs: Elements, newOf: (element: SceneElement) => SceneElement | undefined): SceneElement[] {
  const placed = new Set(merged.map(({ id }) => id))
  const first: SceneElement[] = []
  const followers = new Map<string, SceneElement>()
  theirs.forEach((their, index) => {
    const added = newOf(their)
    if (!added) return
    const before = theirs[index - 1]?.id
    if (before !== undefined && placed.has(before)) followers.set(before, added)
    else first.unshift(added)
    placed.add(added.id)
  })
  const result: SceneElement[] = []
  for (const element of [...first, ...merged])
    for (let next: SceneElement | undefined = element; next; next = followers.get(next.id)) result.push(next)
  return result
}

type PropertySides = { base: SceneElement | undefined; ours: SceneElement; theirs: SceneElement }

/** Takes the properties that only the other writer changed. If both changed one, the canvas's value stays and a conflict is counted. */
export function mergeProperties({ base, ours, theirs }: PropertySides): { element: SceneElement; isChanged: boolean; conflicts: number } {
  const element = { ...ours }
  let [isChanged, conflicts] = [false, 0]
  for (const name of new Set([...Object.keys(base ?? {}), ...Object.keys(ours), ...Object.keys(theirs)])) {
    if (BOOKKEEPING.has(name)) continue
    const [before, own, their] = [base?.[name], ours[name], theirs[name]].map(valueText)
    if (their === before || their === own) continue
    if (own !== before) {
      conflicts++
      continue
    }
    if (name in theirs) element[name] = structuredClone(theirs[name])
    else delete element[name]
    isChanged = true
  }
  return { element, isChanged, conflicts }
}
