import { useEffect, useLayoutEffect, useRef, type RefObject } from 'react'

// Several surfaces of a window can search their own content. The find command opens the search of exactly one: the surface that has the
// focus, or otherwise the one that the person was in last.

/** A surface's search. The surface is the nearest element around the anchor with the attribute `data-find-surface`. */
type FindTarget = {
  anchor: () => Element | null
  openFind: () => void
  /** Goes to the next match or the previous one. */
  findAgain: (isForward: boolean) => void
  /** Whether the surface reports that it has the focus. For example, this document can't see the focus inside a web page. */
  holdsKeyboard: () => boolean
}
type Registered = { target: FindTarget; stamp: number }

/** A registered target with what the choice depends on. */
type FindChoice = { target: FindTarget; stamp: number; surface: Element; holdsKeyboard: boolean; visible: boolean }

const registered = new Set<Registered>()
let visits = 0
let isListening = false

/** Records which surface the person is in. Further calls add no more listeners. */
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

/** Returns the search that the find command would open now. */
export function findTargetForKeyboard(): FindTarget | undefined {
  const entries = Array.from(registered).flatMap(({ stamp, target }): FindChoice[] => {
    const surface = surfaceOf(target)
    if (!surface) return []
    const visible = surface.checkVisibility({ opacityProperty: true, visibilityProperty: true }) && !surface.closest('[inert]')
    return [{ target, stamp, surface, holdsKeyboard: target.holdsKeyboard(), visible }]
  })
  return chooseFindTarget(entries, document.activeElement)?.target
}

/** `entries` are in the order of their registration. `place` is the element that has the focus. */
function chooseFindTarget(entries: readonly FindChoice[], place: Element | null): FindChoice | undefined {
  const visible = entries.filter((entry) => entry.visible)
  const holding = visible.filter(({ holdsKeyboard, surface }) => holdsKeyboard || surface.contains(place))
  if (holding.length) return holding.reduce((chosen, entry) => (isInside(entry, chosen) ? entry : chosen))
  // While a dialog is open, don't search what is behind it.
  if (place?.closest('[role=dialog], [role=alertdialog]')) return undefined
  return visible.reduce<FindChoice | undefined>((chosen, entry) => (chosen && chosen.stamp > entry.stamp ? chosen : entry), undefined)
}

const isInside = (entry: FindChoice, other: FindChoice) => entry.surface !== other.surface && other.surface.contains(entry.surface)

/** Runs the find command. Returns whether there was a search to open. */
export function openFindForKeyboard(): boolean {
  const target = findTargetForKeyboard()
  target?.openFind()
  return target !== undefined
}

/** Runs the commands for the next and the previous match. */
export function findAgainForKeyboard(isForward: boolean): boolean {
  const target = findTargetForKeyboard()
  target?.findAgain(isForward)
  return target !== undefined
}

type FindTargetOptions = {
  anchor: RefObject<Element | null>
  /** Turn this off for a surface that is mounted but must not be searched. */
  enabled?: boolean
  openFind: () => void
  /** Without this, the search opens. */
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
