import type { MouseEvent } from 'react'
import type { OpenEvent, OpenGestures } from '../../../kit/tools/open-gestures.ts'
import { openClickGestures, type ClickGestures } from '../../../kit/tools/click-gestures.ts'
import type { Destination } from './destinations.ts'

/** All ways to open a target. Its three handlers can be passed to an element. */
export type TargetGestures = OpenGestures & {
  destinations: readonly Destination[]
  /** The default way to open, and the ones that use a tab or a window of their own, if there are any. */
  primary?: Destination
  separate?: Destination
  ownWindow?: Destination
  /** Returns the click handlers with another default way to open, for surfaces that show their rows in their own way. */
  opening: (open: () => void) => ClickGestures
}

export function gesturesOf(destinations: readonly Destination[], showMenu: (destinations: readonly Destination[]) => void): TargetGestures {
  const [primary] = destinations
  const ownWindow = destinations.find(({ id }) => id === 'openNewWindow')
  const separate = destinations.find(({ id }) => id === 'openNewTab') ?? primary
  const opening = (open: () => void) =>
    openClickGestures({
      open,
      openInNewTab: () => separate?.run(),
      ...(ownWindow ? { openInNewWindow: ownWindow.run } : {}),
    })
  const clicks = opening(() => primary?.run())
  return {
    destinations,
    ...(primary ? { primary } : {}),
    ...(separate ? { separate } : {}),
    ...(ownWindow ? { ownWindow } : {}),
    opening,
    onClick(event: OpenEvent) {
      event.preventDefault()
      clicks.onClick(event)
    },
    onAuxClick: (event) => clicks.onAuxClick(event),
    onContextMenu(event: MouseEvent) {
      if (!destinations.length) return
      event.preventDefault()
      showMenu(destinations)
    },
  }
}
