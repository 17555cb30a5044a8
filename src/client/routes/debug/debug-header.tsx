import { createContext, useContext, type ReactNode } from 'react'
import { createPortal } from 'react-dom'

/** Where pages draw besides their own place. Each is there once the frame has drawn it. */
type DebugSlots = {
  /** After the page's title. */
  trail?: HTMLElement | null
  /** At the header's end. */
  end?: HTMLElement | null
  /** A plain ground over the page, for a state that is looked at by itself. */
  alone?: HTMLElement | null
}
export const DebugSlotsContext = createContext<DebugSlots>({})

type Slotted = { children?: ReactNode }

export const DebugHeaderTrail = ({ children }: Slotted) => <InSlot slot="trail">{children}</InSlot>
export const DebugHeaderEnd = ({ children }: Slotted) => <InSlot slot="end">{children}</InSlot>

function InSlot({ children, slot }: Slotted & { slot: keyof DebugSlots }) {
  const place = useContext(DebugSlotsContext)[slot]
  return place ? createPortal(children, place) : null
}
