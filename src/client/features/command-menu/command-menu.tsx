import { useAtom, useAtomValue, useStore } from 'jotai'
import { useEffect, useId, useLayoutEffect, useRef, useState, type RefObject } from 'react'
import { createPortal, flushSync } from 'react-dom'
import { useAppZoomStyle } from '../../kit/hooks/use-app-zoom-style.ts'
import { useCoversGuests } from '../../kit/hooks/use-covers-guests.ts'
import { useHoldWindow, windowHoldsAtom } from '../../kit/hooks/use-hold-window.ts'
import { usePortalContainer } from '../../kit/hooks/use-portal-container.ts'
import { floatingPanel } from '../../kit/ui/primitive.tsx'
import { focusOnceLayersClose } from '../../kit/keyboard-focus/focus-once-layers-close.ts'
import { holdForDialog, holdUntilFocused, letGoOnceReady } from '../../kit/keyboard-focus/keyboard-hold.ts'
import { focusQuietly } from '../../kit/keyboard-focus/focus-quietly.ts'
import { isShown, keyboardHolder } from '../../kit/keyboard-focus/person-writes.ts'
import { focusPartOnceDrawn, focusScreenHome } from '../../kit/keyboard-focus/screen-home.ts'
import { COMMAND_MENU_PLACEHOLDER, CommandMenuField } from './command-menu-field.tsx'
import { searchModalAtom } from '../../common/modals/search-modal.ts'
import { appTabsAtom } from '../../common/tabs/app-tabs/app-tabs-atom.ts'
import { groupOnScreenAtom } from '../../common/tabs/window-tabs/group-on-screen.ts'
import { CommandMenuList } from './command-menu-list.tsx'
import { commandMenuOpenAtom, registerOpenCommandMenu } from './command-menu-open.ts'
import type { CommandMenuItem } from './menu-row.ts'
import { useMenuSelection } from './menu-selection.ts'
import { useCommandMenuRows } from './use-command-menu-rows.tsx'

/** The window's single search for everything that it can open. Its field covers the tabs in the window's bar. */
export function CommandMenu() {
  const [isOpen, setOpen] = useAtom(commandMenuOpenAtom)
  return isOpen && <OpenMenu close={() => setOpen(false)} />
}

function OpenMenu({ close }: { close: () => void }) {
  const listId = useId()
  const [words, setWords] = useState(useAtomValue(searchModalAtom) ?? '')
  const field = useRef<HTMLInputElement>(null)
  const isLeaving = useRef(false)
  useKeyboardWhileOpen(field, isLeaving)
  useEffect(
    () =>
      registerOpenCommandMenu(() => {
        field.current?.select()
        return Boolean(field.current?.value)
      }),
    [],
  )
  const store = useStore()
  /** Closes the menu, opens what was chosen and focuses it. `mayBeBeside` says that it may open beside the chat on the screen. */
  const leaveTo = (open: () => void, mayBeBeside = true) => {
    const letGoOfLetters = holdUntilFocused()
    isLeaving.current = true
    flushSync(close)
    const before = store.get(windowHoldsAtom)
    const tabUp = store.get(appTabsAtom).selectedId
    open()
    const isBeside = mayBeBeside && store.get(groupOnScreenAtom) !== undefined && store.get(appTabsAtom).selectedId === tabUp
    requestAnimationFrame(() => {
      // Close dialogs that still cover what was opened. A dialog in a tab that is now hidden stays open.
      for (const hold of before.toReversed()) if (store.get(windowHoldsAtom).includes(hold)) hold.close?.()
      const onSettled = () => letGoOnceReady(letGoOfLetters)
      if (isBeside) focusPartOnceDrawn('[data-file-pane]', onSettled)
      else focusScreenHome({ leaving: true, onSettled })
    })
  }
  const { isSearching, rows } = useCommandMenuRows(words, leaveTo)
  // A typed path is checked first, and the menu stays open until there is something to open.
  const choose = ({ id, run }: CommandMenuItem) => {
    if (id.startsWith('path:')) return run()
    if (!id.startsWith('settings:') && !id.startsWith('dialog:')) return leaveTo(run, !/^(?:chat|debug|place):/.test(id))
    // Dialogs such as Settings take the focus themselves.
    flushSync(close)
    if (id.startsWith('settings:')) holdForDialog()
    return run()
  }
  const selection = useMenuSelection(rows, words, choose)
  useHoldWindow(true, { onClose: close })
  useCoversGuests()

  return createPortal(
    <div
      className="fixed inset-0 z-60 flex justify-center px-4 pb-4"
      onKeyDown={(event) => {
        // Keep Escape from closing anything behind the menu, and Tab from leaving the field.
        event.stopPropagation()
        if (event.key === 'Tab' || event.key === 'Escape') event.preventDefault()
        if (event.key === 'Escape' && !event.nativeEvent.isComposing) close()
      }}
      onMouseDown={(event) => {
        if (event.target !== event.currentTarget) return
        event.preventDefault()
        close()
      }}
      style={useAppZoomStyle()}
    >
      <div
        aria-label={COMMAND_MENU_PLACEHOLDER}
        aria-modal
        className={floatingPanel(
          'flex h-fit max-h-full w-full max-w-140 flex-col overflow-hidden rounded-t-none rounded-b-xl text-sm shadow-float-md',
        )}
        role="dialog"
      >
        <CommandMenuField
          containerClassName="shrink-0 border-b border-border"
          listId={listId}
          onValueChange={setWords}
          placeholder={COMMAND_MENU_PLACEHOLDER}
          ref={field}
          rows={rows}
          selection={selection}
          value={words}
        />
        <CommandMenuList isSearching={isSearching} listId={listId} rows={rows} selection={selection} words={words} />
      </div>
    </div>,
    usePortalContainer(),
  )
}

/** Focuses the field, and gives the focus back when the menu closes. */
function useKeyboardWhileOpen(field: RefObject<HTMLInputElement | null>, isLeaving: RefObject<boolean>): void {
  useLayoutEffect(() => {
    const before = keyboardHolder()
    const focus = () => field.current?.focus()
    focus()
    // If this was opened from a menu, that menu returns the focus to its button as it closes. Take it back then.
    const giveUp = focusOnceLayersClose({ focus, holds: () => document.activeElement === field.current })
    return () => {
      giveUp()
      // Whatever was opened takes the focus next. An element outside of the active tab must not get it back: a small window would keep it,
      // and a web page would take it late, when it may be out of sight. Which tab is active is only known by now.
      // oxlint-disable-next-line react/exhaustive-deps
      if (isLeaving.current && !before?.closest('[data-app-tab-active]')) return
      if (before instanceof HTMLElement && isShown(before)) focusQuietly(before)
      else focusScreenHome({ leaving: false })
    }
  }, [field, isLeaving])
}
