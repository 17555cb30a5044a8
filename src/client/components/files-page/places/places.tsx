/*
 * Shows the column of places and its toggle, with the frame's width deciding which of two open
 * states counts. A wide frame goes by the kept atom, a narrow one by local state that begins
 * closed, and a press changes only the one in force. The toggle goes through a portal into
 * `slots.lead`, while the column is drawn here, beside the folder or over it.
 */
import { useAtom } from 'jotai'
import { useState, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { cn } from '../../../lib/cn.ts'
import { keptAtom } from '../../../lib/kept-state.ts'
import type { RowSlotElements } from '../../window/row-slots.ts'
import { PlacesColumn } from './places-column.tsx'
import { PlacesToggle } from './places-toggle.tsx'
import { useIsNarrow } from './use-is-narrow.ts'

const placesOpenAtom = keptAtom<boolean>('view', 'files-places.v1', true)

type PlacesProps = {
  /**
   * While this is null nothing is measured, and the layout counts as wide.
   */
  frame: HTMLElement | null
  here: string
  onPlace: (root: string) => void
  placeMenu: Parameters<typeof PlacesColumn>[0]['placeMenu']
  slots: RowSlotElements
}

/** The places stand beside the folder, or over it for as long as one is chosen where there is no room for both. */
export function Places({ frame, here, onPlace, placeMenu, slots }: PlacesProps) {
  const isNarrow = useIsNarrow(frame)
  const [isKept, setKept] = useAtom(placesOpenAtom)
  const [isOver, setOver] = useState(false)
  const isOpen = isNarrow ? isOver : isKept
  const toggle = <PlacesToggle isOpen={isOpen} onToggle={() => (isNarrow ? setOver(!isOver) : setKept(!isKept))} />
  const column = (
    <PlacesColumn
      className={cn(isNarrow ? 'absolute inset-y-0 left-0 z-30 border-r border-border shadow-float-md' : 'border-r border-border')}
      here={here}
      onPlace={(root) => {
        // Without effect on a wide frame, where the column goes by `isKept` and stays.
        setOver(false)
        onPlace(root)
      }}
      placeMenu={placeMenu}
    />
  )
  return (
    <>
      <InSlot slot={slots.lead}>{toggle}</InSlot>
      {isOpen && !isNarrow && column}
      {isOpen && isNarrow && (
        <div
          className="contents"
          onKeyDown={(event) => {
            if (event.key !== 'Escape') return
            // Keeps handlers further out from acting on the same Escape, which here only closes
            // the column.
            event.stopPropagation()
            setOver(false)
          }}
        >
          <div aria-hidden className="absolute inset-0 z-30" onPointerDown={() => setOver(false)} />
          {column}
        </div>
      )}
    </>
  )
}

/** In the row over the tab, once that is drawn. */
export const InSlot = ({ children, slot }: { children: ReactNode; slot: HTMLElement | undefined }) => slot && createPortal(children, slot)
