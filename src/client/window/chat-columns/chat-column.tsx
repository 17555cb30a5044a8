import { useEffect, useEffectEvent, useRef, type ReactNode } from 'react'
import { inboxWidthAtom } from '../../common/base/window-layout.ts'
import { focusQuietly } from '../../kit/keyboard-focus/focus-quietly.ts'
import { isShown, keyboardHolder } from '../../kit/keyboard-focus/person-writes.ts'
import { focusScreenHome } from '../../kit/keyboard-focus/screen-home.ts'
import type { ColumnBounds } from '../../kit/ui/column-edge.tsx'
import { OstrelSidebarRail } from './sidebar-rail.tsx'

type ChatColumnProps = {
  bounds: ColumnBounds
  children: ReactNode
  isAtOnce?: boolean
  isOpen: boolean
  /** The column covers the chat and takes the focus. It closes when the person clicks or moves the focus elsewhere. */
  isOver?: boolean
  onCollapse: () => void
}

/** The inbox column beside a chat. */
export function ChatColumn({ children, isOver = false, ...rail }: ChatColumnProps) {
  const column = useRef<HTMLDivElement>(null)
  const isLayer = isOver && rail.isOpen
  useKeyboardWhileOut(isLayer, column)
  useLeaving(isLayer, column, rail.onCollapse)
  return (
    <OstrelSidebarRail {...rail} isOver={isOver} label="Resize the inbox" widthAtom={inboxWidthAtom}>
      <div className="relative h-full" ref={column} {...(isLayer && { 'aria-label': 'Inbox', role: 'dialog' })}>
        {children}
        {isOver && <div className="pointer-events-none absolute inset-y-0 right-0 w-px bg-border" />}
      </div>
    </OstrelSidebarRail>
  )
}

/** The row from which the arrow keys continue. */
const REACHED_ROW = '[data-entry][tabindex="0"]'
/** How many frames to wait for the list. */
const DRAW_WAIT_FRAMES = 60

/** Moves the focus into the column while it covers the chat, and back afterwards. */
function useKeyboardWhileOut(isOut: boolean, column: { current: HTMLElement | null }) {
  useEffect(() => {
    const panel = column.current
    if (!isOut || !panel) return undefined
    const before = keyboardHolder()
    let frame = 0
    const take = (framesLeft: number) => {
      // The column's search may already have the focus.
      if (panel.contains(document.activeElement)) return
      const row = panel.querySelector<HTMLElement>(REACHED_ROW)
      if (row) row.focus({ preventScroll: true })
      else if (framesLeft > 1) frame = requestAnimationFrame(() => take(framesLeft - 1))
    }
    take(DRAW_WAIT_FRAMES)
    return () => {
      cancelAnimationFrame(frame)
      const holder = keyboardHolder()
      if (holder && !panel.contains(holder)) return
      if (before instanceof HTMLElement && !panel.contains(before) && !before.closest(BELONGS) && isShown(before)) focusQuietly(before)
      else focusScreenHome({ leaving: true })
    }
  }, [column, isOut])
}

const restoreKeyboard = () => {
  if (!keyboardHolder()) focusScreenHome({ leaving: false })
}

/**
 * Elements that belong to the column although they are drawn elsewhere: its menus and dialogs, its resize handle, and the button that opens
 * it.
 */
const BELONGS = '[role=menu], [role=dialog], [role=alertdialog], [role=separator], [data-base-ui-focus-guard], [data-column-toggle], nav'

function useLeaving(isLeft: boolean, column: { current: HTMLElement | null }, onLeave: () => void) {
  const leave = useEffectEvent(onLeave)
  useEffect(() => {
    if (!isLeft) return undefined
    const goneTo = ({ target, type }: Event) => {
      if (!(target instanceof Element) || column.current?.contains(target) || target.closest(BELONGS)) return
      leave()
      // A click on something that can't be focused clears the focus, so restore it.
      if (type === 'pointerdown') document.addEventListener('click', restoreKeyboard, { once: true })
    }
    const key = (event: KeyboardEvent) => {
      const holder = keyboardHolder()
      if (event.key === 'Escape' && !event.defaultPrevented && (!holder || column.current?.contains(holder))) leave()
    }
    document.addEventListener('pointerdown', goneTo)
    document.addEventListener('focusin', goneTo)
    document.addEventListener('keydown', key)
    return () => {
      document.removeEventListener('pointerdown', goneTo)
      document.removeEventListener('focusin', goneTo)
      document.removeEventListener('keydown', key)
    }
  }, [column, isLeft])
}
