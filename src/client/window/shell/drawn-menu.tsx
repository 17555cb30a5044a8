/*
 * Draws the menus that the window is asked to show, and answers with the chosen row. `show` stores
 * the menu with its promise's resolver and the focused element, `DrawnMenu` renders the rows, and
 * `finish` closes the menu and settles the promise. Picked editing commands take another path: the
 * caller gets null, and the command runs once the focus is back.
 */
import { useStore } from 'jotai'
import { useEffect, useRef, useState, type KeyboardEvent } from 'react'
import type { EditAction, MenuRow, ShownMenu } from '../../../shared/menus.ts'
import { formatAcceleratorText } from '../../kit/tools/format-accelerator.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuShortcut,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
} from '../../kit/ui/dropdown-menu.tsx'
import { toSentenceCase } from '../../common/base/menu-words.ts'
import { pressCommandKey } from '../../kit/tools/press-command-key.ts'
import { pressUndoKey } from '../../kit/undo/undo-keys.ts'
import { rpcClient } from '../../common/base/rpc/client.ts'
import { isIdleCommand } from '../commands/idle-commands.ts'

/** The last position of the pointer. Menus without a position of their own open there. */
const pointer = { x: 0, y: 0 }
// Listens in the capture phase, so the position is noted even if an element further in stops the
// event.
for (const event of ['pointerdown', 'contextmenu'] as const) {
  addEventListener(
    event,
    ({ clientX, clientY }) => {
      // The menu key also sends this event, without a position.
      if (clientX || clientY) Object.assign(pointer, { x: clientX, y: clientY })
    },
    { capture: true },
  )
}

/**
 * The rows that can be picked, as opposed to separators and submenus.
 */
type Picked = Extract<MenuRow, { type: 'row' }>
type OpenMenu = ShownMenu & { answer: (id: string | null) => void; from: Element | null }

/**
 * Draws one menu at a time. `show` resolves to the id of the chosen row, or null. Editing commands are applied here, to the element that
 * had the focus before.
 */
export function useDrawnMenu() {
  const [menu, setMenu] = useState<OpenMenu>()
  const show = async (shown: ShownMenu) => {
    const { promise, resolve } = Promise.withResolvers<string | null>()
    // Only one menu is drawn, so the one being replaced answers null. Otherwise its caller would
    // go on waiting.
    menu?.answer(null)
    // The position is copied, because `pointer` changes with the next press. The focused element
    // is noted now, before the menu takes the focus.
    setMenu({ ...shown, at: shown.at ?? { ...pointer }, answer: resolve, from: document.activeElement })
    return promise
  }
  // Called with a row when one is picked, and without one when the menu closes. If both happen for
  // one menu, the second answer has no effect, because a promise settles once.
  const finish = (picked?: Picked) => {
    if (!menu) return
    setMenu(undefined)
    // An editing row answers null, as if the menu had been dismissed, so that the caller doesn't
    // act on it as well.
    menu.answer(picked && !picked.edit ? picked.id : null)
    if (!picked?.edit) return
    const { edit } = picked
    // Wait for the closing menu to return the focus.
    requestAnimationFrame(() => {
      // The command applies to whatever has the focus, so it must be back where it was before the
      // menu opened.
      if (menu.from instanceof HTMLElement) menu.from.focus()
      void performEdit(edit)
    })
  }
  return { show, drawn: menu && <DrawnMenu finish={finish} menu={menu} /> }
}

function DrawnMenu({ finish, menu }: { finish: (picked?: Picked) => void; menu: OpenMenu }) {
  const { at = pointer, from, fromKeyboard, rows } = menu
  const panel = useRef<HTMLDivElement>(null)
  const store = useStore()
  // A row whose command is idle at the moment is drawn disabled.
  const isIdle = ({ chord }: Picked) => isIdleCommand(chord, store)
  useEffect(() => {
    if (!fromKeyboard) return undefined
    // A menu opened from the keyboard starts on its first item. The panel is looked up a frame
    // later, and not at all if the menu has gone by then.
    const frame = requestAnimationFrame(() => panel.current?.querySelector<HTMLElement>('[role=menuitem]')?.focus())
    return () => cancelAnimationFrame(frame)
  }, [fromKeyboard])
  // Opens a submenu by its letter. Only submenu rows carry an access key, and the pressed key is
  // lowercased first, so F finds a row marked 'f'.
  const openByAccessKey = (event: KeyboardEvent<HTMLDivElement>) => {
    if (event.altKey || event.ctrlKey || event.metaKey) return
    const wanted = Array.from(event.currentTarget.querySelectorAll<HTMLElement>('[data-access-key]')).find(
      ({ dataset }) => dataset.accessKey === event.key.toLowerCase(),
    )
    if (!wanted) return
    event.preventDefault()
    // This runs in the capture phase, so the key doesn't reach the menu's own handling as well.
    event.stopPropagation()
    wanted.focus()
    wanted.click()
  }
  return (
    <DropdownMenu onOpenChange={(isOpen) => !isOpen && finish()} open>
      <DropdownMenuContent
        align="start"
        anchor={{ getBoundingClientRect: () => new DOMRect(at.x, at.y) }}
        className="min-w-56"
        onCloseAutoFocus={(event) => {
          // Replaces the menu's own choice of where the focus goes with the element that had it
          // before.
          event.preventDefault()
          if (from instanceof HTMLElement) from.focus()
        }}
        onKeyDownCapture={openByAccessKey}
        ref={panel}
        side="bottom"
        sideOffset={0}
      >
        <Rows isIdle={isIdle} onPick={finish} rows={rows} />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

type RowsProps = { isIdle: (row: Picked) => boolean; onPick: (picked: Picked) => void; rows: readonly MenuRow[] }

/**
 * Submenus render through this same component with the same `onPick`, so a pick at any depth ends
 * in `finish`.
 */
const Rows = ({ isIdle, onPick, rows }: RowsProps) =>
  rows.map((row, index) => {
    if (row.type === 'separator') return <DropdownMenuSeparator key={index} />
    if (row.type === 'menu') {
      return (
        <DropdownMenuSub key={index}>
          <DropdownMenuSubTrigger data-access-key={row.accessKey}>{toSentenceCase(row.label)}</DropdownMenuSubTrigger>
          <DropdownMenuSubContent className="min-w-56">
            <Rows isIdle={isIdle} onPick={onPick} rows={row.rows} />
          </DropdownMenuSubContent>
        </DropdownMenuSub>
      )
    }
    return (
      <DropdownMenuItem disabled={row.isDisabled || isIdle(row)} key={index} onSelect={() => onPick(row)}>
        {row.isVerbatim ? row.label : toSentenceCase(row.label)}
        {row.accelerator && <DropdownMenuShortcut>{formatAcceleratorText(row.accelerator)}</DropdownMenuShortcut>}
      </DropdownMenuItem>
    )
  })

/** Applies an editing command to the focused element, like the system's own menu. */
async function performEdit(action: EditAction): Promise<void> {
  // Undo and redo are pressed as keys in the window. Select all is tried as a key first, and goes
  // to the main process only if `pressCommandKey` returns false. Other actions go there directly.
  if (action === 'undo' || action === 'redo') pressUndoKey(action)
  else if (action !== 'selectAll' || !pressCommandKey('a')) await rpcClient.window.edit.call({ action })
}
