import type { MouseEvent } from 'react'
import type { OpenEvent, OpenGestures } from '../../components/links/open-gestures.ts'
import { openClickGestures, type ClickGestures } from './click-gestures.ts'
import type { Destination } from './destinations.ts'

/** All ways to open one target. Its three handlers are what an element takes. */
export type TargetGestures = OpenGestures & {
  destinations: readonly Destination[]
  /** The plain open, the one in a tab of its own and the one in a window of its own, where there are any. */
  primary?: Destination
  separate?: Destination
  ownWindow?: Destination
  /** The clicks around another plain open, for a surface that shows its rows in a way of its own. */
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
