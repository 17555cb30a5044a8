import { useAtom } from 'jotai'
import { useEffect, useRef, useState, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { PanelLeft } from 'lucide-react'
import { cn } from '../../../../kit/tools/cn.ts'
import { keptAtom } from '../../../../common/base/kept-state.ts'
import type { RowSlotElements } from '../../../../common/tabs/row-slots.ts'
import { PlacesColumn } from './places-column.tsx'
import { useIsNarrow } from './use-is-narrow.ts'
import { Button } from '../../../../kit/ui/button.tsx'
import { ToolbarTooltip } from '../../../../kit/ui/toolbar-tooltip.tsx'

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
  const toggle = useRef<HTMLSpanElement>(null)
  const over = useRef<HTMLDivElement>(null)
  const isOverFolder = isOpen && isNarrow
  useEffect(() => {
    if (!isOverFolder) return undefined
    const onPress = ({ target }: Event) => {
      const isInside = [over, toggle].some(({ current }) => target instanceof Node && current?.contains(target))
      if (!isInside) setOver(false)
    }
    addEventListener('pointerdown', onPress, { capture: true })
    return () => removeEventListener('pointerdown', onPress, { capture: true })
  }, [isOverFolder])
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
      <InSlot slot={slots.lead}>
        <span ref={toggle}>
          <PlacesToggle isOpen={isOpen} onToggle={() => (isNarrow ? setOver(!isOver) : setKept(!isKept))} />
        </span>
      </InSlot>
      {isOpen && !isNarrow && column}
      {isOverFolder && (
        <div
          className="contents"
          onKeyDown={(event) => {
            if (event.key !== 'Escape') return
            event.preventDefault()
            event.stopPropagation()
            setOver(false)
            toggle.current?.querySelector('button')?.focus()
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

function PlacesToggle({ isOpen, onToggle }: { isOpen: boolean; onToggle: () => void }) {
  const label = isOpen ? 'Hide the sidebar' : 'Show the sidebar'
  return (
    <ToolbarTooltip label={label}>
      <Button aria-label={label} aria-pressed={isOpen} onClick={onToggle} size="icon" variant="ghost-toolbar">
        <PanelLeft absoluteStrokeWidth size={16} strokeWidth={1.5} />
      </Button>
    </ToolbarTooltip>
  )
}
