import { createContext, useContext, type ReactNode } from 'react'
import { createPortal } from 'react-dom'

/** Elements outside a page in which it can render. Each exists once the frame has been drawn. */
type DebugSlots = {
  /** After the page's title. */
  trail?: HTMLElement | null
  /** At the end of the header. */
  end?: HTMLElement | null
  /** A plain background that covers the page, for a state shown alone. */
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
