import { useEffect, useLayoutEffect, useRef, type RefObject } from 'react'

// Several surfaces of a window can search their own content. The find command opens the search of exactly one: that of the
// surface which holds the keyboard, or else of the one that the person was in last.

/** A surface's search. The surface is the nearest element around its anchor that is marked `data-find-surface`. */
type FindTarget = {
  anchor: () => Element | null
  openFind: () => void
  /** Steps to the next match, or back to the one before. */
  findAgain: (isForward: boolean) => void
  /** Whether it has the keyboard by its own account, as a page does whose focus this document cannot see. */
  holdsKeyboard: () => boolean
}
type Registered = { target: FindTarget; stamp: number }

/** A registered target as it stands at the moment of the choice. */
type FindChoice = { target: FindTarget; stamp: number; surface: Element; holdsKeyboard: boolean; visible: boolean }

const registered = new Set<Registered>()
let visits = 0
let isListening = false

/** Notes which surface the person is in. Any number of calls listens once. */
function listenForVisits(): void {
  if (isListening) return
  isListening = true
  const visit = ({ target }: Event) => {
    visits++
    for (const entry of registered) {
      const isVisited = entry.target.holdsKeyboard() || (target instanceof Node && surfaceOf(entry.target)?.contains(target))
      if (isVisited) entry.stamp = visits
    }
  }
  document.addEventListener('focusin', visit, { capture: true })
  document.addEventListener('pointerdown', visit, { capture: true })
}

const surfaceOf = (target: FindTarget) => target.anchor()?.closest('[data-find-surface]') ?? undefined

/** Whose search the find command opens now. */
export function findTargetForKeyboard(): FindTarget | undefined {
  const entries = Array.from(registered).flatMap(({ stamp, target }): FindChoice[] => {
    const surface = surfaceOf(target)
    if (!surface) return []
    const visible = surface.checkVisibility({ opacityProperty: true, visibilityProperty: true }) && !surface.closest('[inert]')
    return [{ target, stamp, surface, holdsKeyboard: target.holdsKeyboard(), visible }]
  })
  return chooseFindTarget(entries, document.activeElement)?.target
}

/** `entries` in the order in which they registered; `place` is the element that has the keyboard. */
function chooseFindTarget(entries: readonly FindChoice[], place: Element | null): FindChoice | undefined {
  const visible = entries.filter((entry) => entry.visible)
  const holding = visible.filter(({ holdsKeyboard, surface }) => holdsKeyboard || surface.contains(place))
  if (holding.length) return holding.reduce((chosen, entry) => (isInside(entry, chosen) ? entry : chosen))
  // Nothing behind a dialog answers for it.
  if (place?.closest('[role=dialog], [role=alertdialog]')) return undefined
  return visible.reduce<FindChoice | undefined>((chosen, entry) => (chosen && chosen.stamp > entry.stamp ? chosen : entry), undefined)
}

const isInside = (entry: FindChoice, other: FindChoice) => entry.surface !== other.surface && other.surface.contains(entry.surface)

/** The find command. Answers whether there was anything to open. */
export function openFindForKeyboard(): boolean {
  const target = findTargetForKeyboard()
  target?.openFind()
  return target !== undefined
}

/** The commands for the next match and the one before. */
export function findAgainForKeyboard(isForward: boolean): boolean {
  const target = findTargetForKeyboard()
  target?.findAgain(isForward)
  return target !== undefined
}

type FindTargetOptions = {
  anchor: RefObject<Element | null>
  /** Off for a surface that is still there and must not answer. */
  enabled?: boolean
  openFind: () => void
  /** Without it, the search opens. */
  findAgain?: (isForward: boolean) => void
  holdsKeyboard?: () => boolean
}

/** Registers the caller's search for as long as it is mounted and enabled. */
export function useFindTarget({ anchor, enabled = true, ...given }: FindTargetOptions): void {
  const latest = useRef(given)
  useLayoutEffect(() => {
    latest.current = given
  })
  useEffect(() => {
    if (!enabled) return undefined
    listenForVisits()
    const target: FindTarget = {
      anchor: () => anchor.current,
      openFind: () => latest.current.openFind(),
      findAgain: (isForward) => (latest.current.findAgain ? latest.current.findAgain(isForward) : latest.current.openFind()),
      holdsKeyboard: () => latest.current.holdsKeyboard?.() ?? false,
    }
    const entry: Registered = { target, stamp: 0 }
    registered.add(entry)
    return () => void registered.delete(entry)
  }, [anchor, enabled])
}
