// What dialogs and alert dialogs share: how they open and close, and how they block the window meanwhile.
import { createContext, useContext, useEffect, useId, useLayoutEffect, useMemo, useRef, useState, type RefObject } from 'react'
import { useIsActiveTab } from '../hooks/active-tab.ts'
import { useHoldWindow } from '../hooks/use-hold-window.ts'

/** The events that a dialog's panel handles. */
type PanelListeners = { onEscapeKeyDown?: (event: KeyboardEvent) => void; onExitComplete?: () => void }

type DialogWindowState = {
  key: string
  /** The dialogs that this one is drawn inside, outermost first. */
  ancestors: readonly string[]
  open: boolean
  /** False for an open dialog while another tab is active, because it is hidden then. */
  isShown: boolean
  /** Whether the dialog has been hidden since it was opened. */
  hasWaited: boolean
  /** Everything that opens or closes the dialog must use this. */
  onOpenChange: (open: boolean) => void
  /** The event handlers of the current panel, which it updates on every render. */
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

/**
 * For a dialog's panel: blocks the window while the dialog is open in the active tab. The shortcut that closes a tab does the same as
 * Escape.
 */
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

/** Returns the focus as soon as the dialog starts to close, so that someone who keeps typing doesn't type into it while it fades out. */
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
    // If the dialog was opened from a menu, the primitive returns the focus after the animation. Until then, pressing Enter again must not
    // repeat the action.
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
  }, [open, room])
}

/** Passes the panel's event handlers to the root of the enclosing dialog. */
export function usePanelListeners(listeners: PanelListeners): void {
  const dialog = useContext(DialogWindowContext)
  useLayoutEffect(() => dialog?.setListeners(listeners))
  const wasWaiting = useRef(false)
  useEffect(() => {
    // A dialog that closes while hidden has no animation, so no event tells when it ends.
    if (wasWaiting.current && !dialog?.open) listeners.onExitComplete?.()
    wasWaiting.current = dialog !== undefined && dialog.open && !dialog.isShown
  })
}

/** The props of a dialog's root. The panel can prevent Escape, and everything else goes through the dialog's state. */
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
