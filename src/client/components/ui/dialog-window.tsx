// What dialogs and alert dialogs share with the window: one way to open and close, and the hold on the window while they are open.
import { createContext, useContext, useEffect, useId, useLayoutEffect, useMemo, useRef, useState, type RefObject } from 'react'
import { useIsActiveTab } from '../../hooks/active-tab.ts'
import { useHoldWindow } from '../../hooks/use-hold-window.ts'

/** What a panel hears of its dialog. */
type PanelListeners = { onEscapeKeyDown?: (event: KeyboardEvent) => void; onExitComplete?: () => void }

type DialogWindowState = {
  key: string
  /** The dialogs that this one is drawn inside, outermost first. */
  ancestors: readonly string[]
  open: boolean
  /** An open dialog waits out of sight while another tab than its own is up. */
  isShown: boolean
  /** It has done so since it was opened. */
  hasWaited: boolean
  /** The one path by which the dialog opens and closes. */
  onOpenChange: (open: boolean) => void
  /** What the panel on screen wants to hear; the panel gives it anew with each drawing. */
  listeners: () => PanelListeners
  setListeners: (listeners: PanelListeners) => void
}
export const DialogWindowContext = createContext<DialogWindowState | undefined>(undefined)

export type DialogOpenProps = { open?: boolean; defaultOpen?: boolean; onOpenChange?: (open: boolean) => void }

export function useDialogWindowState({ defaultOpen = false, onOpenChange, open: controlledOpen }: DialogOpenProps): DialogWindowState {
  const outer = useContext(DialogWindowContext)
  const isUp = useIsActiveTab()
  const key = useId()
  const listeners = useRef<PanelListeners>({})
  const [ownOpen, setOwnOpen] = useState(defaultOpen)
  const open = controlledOpen ?? ownOpen
  const [waited, setWaited] = useState(false)
  const hasWaited = open && (waited || !isUp)
  if (hasWaited !== waited) setWaited(hasWaited)
  return useMemo(
    () => ({
      key,
      ancestors: outer ? [...outer.ancestors, outer.key] : [],
      open,
      isShown: open && isUp,
      hasWaited,
      onOpenChange(next) {
        if (controlledOpen === undefined) setOwnOpen(next)
        onOpenChange?.(next)
      },
      listeners: () => listeners.current,
      setListeners(next) {
        listeners.current = next
      },
    }),
    [controlledOpen, hasWaited, isUp, key, onOpenChange, open, outer],
  )
}

/** For a dialog's panel: holds the window while the dialog is open in the tab that is up. The close-tab chord does what Escape would. */
export function useDialogWindowHold(onEscapeKeyDown?: (event: KeyboardEvent) => void): void {
  const dialog = useContext(DialogWindowContext)
  useHoldWindow(dialog?.isShown ?? false, {
    key: dialog?.key,
    ancestors: dialog?.ancestors,
    back: false,
    onClose() {
      const escape = new KeyboardEvent('keydown', { key: 'Escape', cancelable: true })
      onEscapeKeyDown?.(escape)
      if (escape.defaultPrevented) return false
      dialog?.onOpenChange(false)
      return true
    },
  })
}

/** Whoever types on after closing a dialog does not type into it while it fades: the keyboard is back before it is gone. */
export function useKeyboardBack(room: RefObject<HTMLElement | null>): void {
  const open = useContext(DialogWindowContext)?.open
  const before = useRef<Element>(null)
  useLayoutEffect(() => {
    if (open) before.current = document.activeElement
  }, [open])
  useEffect(() => {
    if (open || !room.current?.contains(document.activeElement)) return
    const { current: last } = before
    if (!(last instanceof HTMLElement)) return
    if (!last.closest('[role=menu]')) return last.focus({ preventScroll: true })
    // Where a menu's row opened it, the primitive finds the way back once it has faded. Until then a second Enter must not act again.
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
  }, [open, room])
}

/** Lets the enclosing dialog's root tell its panel what it hears. */
export function usePanelListeners(listeners: PanelListeners): void {
  const dialog = useContext(DialogWindowContext)
  useLayoutEffect(() => dialog?.setListeners(listeners))
  const wasWaiting = useRef(false)
  useEffect(() => {
    // One that closes out of sight has no animation whose end would tell.
    if (wasWaiting.current && !dialog?.open) listeners.onExitComplete?.()
    wasWaiting.current = dialog !== undefined && dialog.open && !dialog.isShown
  })
}

/** How a root is driven: Escape is the panel's to refuse, and everything else goes through the dialog's state. */
export function rootProps({ isShown, listeners, onOpenChange, open }: DialogWindowState) {
  return {
    open: isShown,
    onOpenChange(next: boolean, change: { reason: string; event: Event; cancel: () => void }) {
      if (!next && change.reason === 'escape-key' && change.event instanceof KeyboardEvent) {
        listeners().onEscapeKeyDown?.(change.event)
        if (change.event.defaultPrevented) return change.cancel()
      }
      onOpenChange(next)
    },
    onOpenChangeComplete(next: boolean) {
      if (!next && !open) listeners().onExitComplete?.()
    },
  }
}
