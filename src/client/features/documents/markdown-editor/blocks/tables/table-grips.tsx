import { useEffect, useEffectEvent, useReducer, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { DropdownMenuTrigger } from '../../../../../kit/ui/dropdown-menu.tsx'
import type { DocumentPartProps } from '../../editor-part.ts'
import { followEditor } from '../follow-editor.ts'
import { TextMenu, TextMenuContent } from '../text-menu.tsx'
import { changeTable, enterCell, tablePlace } from './change-table.ts'
import { ColumnMenuRows, RowMenuRows } from './table-menus.tsx'
import { scaleOf } from '../../../../../kit/tools/scale-of.ts'

const GRIP =
  'absolute z-10 m-0! grid place-items-center outline-none after:rounded-full after:bg-input hover:after:bg-brand aria-expanded:after:bg-brand'

/** Buttons at the edges of the table under the pointer, which open the menus of its row and its column. */
export function TableGrips({ host: { root }, session }: DocumentPartProps) {
  const { view } = session
  const [cell, setCell] = useState<HTMLElement>()
  /** The menu that is open, and its cell. Moving or deleting its row removes the cell, and the menu with it. */
  const [held, setHeld] = useState<{ cell: HTMLElement; which: 'row' | 'column' }>()
  const pointed = useRef<HTMLElement>(undefined)
  const point = useEffectEvent(({ buttons, target }: PointerEvent) => {
    if (buttons || !(target instanceof Element) || target.closest('.md-table-grip')) return
    const found = target.closest<HTMLElement>('td, th')
    pointed.current = found && view.dom.contains(found) && !found.closest('[contenteditable=false]') ? found : undefined
    if (!held?.cell.isConnected) setCell(pointed.current)
  })
  /** Called when a menu has faded out. The other one may be open by then. */
  function letGo(which: 'row' | 'column') {
    if (held?.which !== which) return
    setHeld(undefined)
    if (pointed.current) setCell(pointed.current)
  }
  useEffect(() => {
    root.addEventListener('pointermove', point)
    root.addEventListener('pointerleave', point)
    return () => {
      root.removeEventListener('pointermove', point)
      root.removeEventListener('pointerleave', point)
    }
  }, [root])
  // Typing can move the table's edges.
  const [, drawAgain] = useReducer((count: number) => count + 1, 0)
  useEffect(() => (cell ? followEditor(view, drawAgain) : undefined), [cell, view])

  const table = cell?.closest('table')
  const frame = table?.parentElement
  if (!cell?.isConnected || !table || !frame) return null
  const scale = scaleOf(root)
  const [box, within, all, row] = [root, cell, frame, cell.parentElement ?? cell].map((element) => element.getBoundingClientRect())
  const left = Math.max(within.left, all.left)
  const places = {
    column: {
      left: (left - box.left) / scale,
      top: (all.top - box.top) / scale - 8,
      width: (Math.min(within.right, all.right) - left) / scale,
    },
    row: { left: (all.left - box.left) / scale - 12, top: (row.top - box.top) / scale, height: row.height / scale },
  }
  const Rows = { column: ColumnMenuRows, row: RowMenuRows }
  return createPortal(
    (['column', 'row'] as const).map((which) => {
      const MenuRows = Rows[which]
      return (
        <TextMenu
          key={which}
          onOpenChange={(isOpen) => {
            if (!isOpen) return
            enterCell(view, cell)
            setHeld({ cell, which })
          }}
          onOpenChangeComplete={(isOpen) => !isOpen && letGo(which)}
        >
          <DropdownMenuTrigger
            aria-label={which === 'row' ? 'Row' : 'Column'}
            className={`md-table-grip ${GRIP} ${which === 'row' ? 'w-3 after:h-5 after:w-1' : 'h-2.5 after:h-1 after:w-5'}`}
            style={places[which]}
          />
          <TextMenuContent className="w-54" view={view}>
            <TableMenu MenuRows={MenuRows} session={session} />
          </TextMenuContent>
        </TextMenu>
      )
    }),
    root,
  )
}

/** Reads the position once, when the menu opens with the caret in the cell. */
function TableMenu({ MenuRows, session }: Pick<DocumentPartProps, 'session'> & { MenuRows: typeof RowMenuRows }) {
  const [place] = useState(() => tablePlace(session.view))
  return place && <MenuRows onAct={(act) => changeTable(session, act)} place={place} />
}
