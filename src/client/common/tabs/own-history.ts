import { useEffect, useEffectEvent } from 'react'
import { useIsActiveTab } from '../../kit/hooks/active-tab.ts'
import type { TabSteps } from '../../kit/ui/nav-controls.tsx'
import type { Direction } from './page-chords.ts'

/** A view inside a screen that has its own back and forward history. */
type OwnHistory = {
  anchor: () => Element | null
  isOnScreen: () => boolean
  /** Returns whether there was a step to take. */
  step: (direction: Direction) => boolean
}

const surfaces = new Set<OwnHistory>()

export function registerOwnHistory(surface: OwnHistory): () => void {
  surfaces.add(surface)
  return () => void surfaces.delete(surface)
}

/** Registers the caller's view while it is mounted. */
export function useOwnHistory(surface: OwnHistory): void {
  const latest = useEffectEvent(() => surface)
  useEffect(
    () =>
      registerOwnHistory({
        anchor: () => latest().anchor(),
        isOnScreen: () => latest().isOnScreen(),
        step: (direction) => latest().step(direction),
      }),
    [],
  )
}

/** Makes the keys and the mouse's thumb buttons within `anchor` work like the back and forward buttons above a tab. */
export function useOwnSteps({ canGoBack, canGoForward, go }: TabSteps, anchor: OwnHistory['anchor']): void {
  const isUp = useIsActiveTab()
  useOwnHistory({
    anchor,
    isOnScreen: () => isUp,
    step(direction) {
      const canGo = direction === 'back' ? canGoBack : canGoForward
      if (canGo) go(direction)
      return canGo
    },
  })
}

/** The innermost view with its own history that contains an element. */
export function surfaceAt(element: Element | null | undefined): OwnHistory | undefined {
  let taken: { surface: OwnHistory; anchor: Element } | undefined
  for (const surface of element ? surfaces : []) {
    const anchor = surface.anchor()
    if (!anchor?.contains(element ?? null) || !surface.isOnScreen()) continue
    if (!taken || taken.anchor.contains(anchor)) taken = { surface, anchor }
  }
  return taken?.surface
}

/** Goes back or forward in the view around an element, by default the focused one. Returns whether it did. */
export const stepSurfaceAt = (direction: Direction, element: Element | null = document.activeElement): boolean =>
  surfaceAt(element)?.step(direction) ?? false
