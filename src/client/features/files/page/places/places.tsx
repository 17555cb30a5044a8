import { useAtom } from 'jotai'
import { useEffect, useRef, useState, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { cn } from '../../../../kit/tools/cn.ts'
import { keptAtom } from '../../../../common/base/kept-state.ts'
import { COLUMN_TOGGLE_ATTRIBUTE, ScreenColumnToggle } from '../../../../common/tabs/left-column.tsx'
import type { RowSlotElements } from '../../../../common/tabs/row-slots.ts'
import { PlacesColumn } from './places-column.tsx'
import { useIsNarrow } from './use-is-narrow.ts'
import { focusQuietly } from '../../../../kit/keyboard-focus/focus-quietly.ts'

const placesOpenAtom = keptAtom<boolean>('view', 'files-places.v1', true)

type PlacesProps = {
  frame: HTMLElement | null
  here: string
  /** With `keepsKeyboard`, the pressed row stays and keeps the focus. */
  onPlace: (root: string, options: { keepsKeyboard: boolean }) => void
  placeMenu: Parameters<typeof PlacesColumn>[0]['placeMenu']
  slots: RowSlotElements
}

/** The places beside the folder. If there isn't enough space for both, they cover the folder until the person has chosen one. */
export function Places({ frame, here, onPlace, placeMenu, slots }: PlacesProps) {
  const isNarrow = useIsNarrow(frame)
  const [isKept, setKept] = useAtom(placesOpenAtom)
  const [isOver, setOver] = useState(false)
  const isOpen = isNarrow ? isOver : isKept
  const over = useRef<HTMLDivElement>(null)
  /** What had the focus before the places covered the folder. */
  const before = useRef<Element>(null)
  const isOverFolder = isOpen && isNarrow
  useEffect(() => {
    if (!isOverFolder) return undefined
    const onPress = ({ target }: Event) => {
      if (target instanceof Element && !over.current?.contains(target) && !target.closest(`[${COLUMN_TOGGLE_ATTRIBUTE}]`)) setOver(false)
    }
    addEventListener('pointerdown', onPress, { capture: true })
    return () => removeEventListener('pointerdown', onPress, { capture: true })
  }, [isOverFolder])
  const putAway = () => {
    setOver(false)
    if (before.current instanceof HTMLElement) focusQuietly(before.current)
  }
  const toggle = () => {
    if (!isNarrow) return setKept(!isKept)
    if (isOver) return putAway()
    before.current = document.activeElement
    setOver(true)
  }
  const column = (
    <PlacesColumn
      className={cn('border-r border-border', isNarrow && 'absolute inset-y-0 left-0 z-30 shadow-float-md')}
      here={here}
      onPlace={(root) => {
        setOver(false)
        onPlace(root, { keepsKeyboard: !isNarrow })
      }}
      placeMenu={placeMenu}
      ref={isNarrow ? focusPlace : undefined}
    />
  )
  return (
    <>
      <ScreenColumnToggle isOpen={isOpen} name="sidebar" onToggle={toggle} slot={slots.lead} />
      {isOpen && !isNarrow && column}
      {isOverFolder && (
        <div
          className="contents"
          onKeyDown={(event) => {
            if (event.key !== 'Escape') return
            event.preventDefault()
            event.stopPropagation()
            putAway()
          }}
          ref={over}
        >
          {/* A click outside the column closes it and doesn't reach the folder. */}
          <div aria-hidden className="absolute inset-0 z-30" onClick={() => setOver(false)} />
          {column}
        </div>
      )}
    </>
  )
}

/** Focuses the current place when the places cover the folder. */
function focusPlace(column: HTMLElement | null) {
  const here = column?.querySelector<HTMLElement>('[aria-current]') ?? column?.querySelector('button')
  here?.focus()
}

/** Renders into a slot of the row above the tab, once the slot exists. */
export const InSlot = ({ children, slot }: { children: ReactNode; slot: HTMLElement | undefined }) => slot && createPortal(children, slot)
