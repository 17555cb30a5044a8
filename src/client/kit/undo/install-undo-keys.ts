import { pasteIntoFocused } from '../keyboard-focus/paste-into-focused.ts'
import { isShown, keyboardHolder } from '../keyboard-focus/person-writes.ts'
import { undoNewestNotice } from '../ui/toast/undo-notice.ts'
import { isTextField, recordFields, stepField } from './field-history.ts'
import { undoKeyOf, type UndoWay } from './undo-keys.ts'

/**
 * Keeps editing keys to what has the focus. By itself, the browser undoes what was typed last in the whole window, even in a hidden tab, and
 * pastes into the editor that still has a selection. What has an undo of its own handles the key first. Where there is nothing to undo, the
 * key takes back what the newest notice offers. Returns a function that stops this.
 */
export function installUndoKeys(): () => void {
  const installed = new AbortController()
  const { signal } = installed
  const first = { capture: true, signal }
  recordFields(signal)

  addEventListener(
    'keydown',
    (event) => {
      const way = undoKeyOf(event)
      // Added now, this runs after everything else that handles the key.
      if (way) addEventListener('keydown', (reached) => reached === event && takeKey(event, way), { once: true, signal })
    },
    first,
  )
  addEventListener(
    'beforeinput',
    (event) => {
      const way = event.inputType === 'historyUndo' ? 'undo' : event.inputType === 'historyRedo' ? 'redo' : undefined
      if (!way || (hasFocus(event.target) && !isTextField(event.target))) return
      stop(event)
      if (isTextField(event.target) && hasFocus(event.target)) stepField(event.target, way)
    },
    first,
  )
  for (const type of ['cut', 'paste'] as const)
    addEventListener(
      type,
      (event) => {
        const { target } = event
        if (!(target instanceof HTMLElement && (target.isContentEditable || isTextField(target))) || hasFocus(target)) return
        stop(event)
        if (type === 'paste') pasteIntoFocused(event)
      },
      first,
    )
  return () => installed.abort()
}

function takeKey(event: KeyboardEvent, way: UndoWay): void {
  if (event.defaultPrevented) return
  const holder = keyboardHolder()
  const isEditor = holder instanceof HTMLElement && holder.isContentEditable
  // An editor that has text keeps the key, even if it has nothing to undo.
  if (isEditor && holder.textContent !== '') return
  event.preventDefault()
  if (isTextField(holder) && (stepField(holder, way) || holder.value !== '')) return
  if (way === 'undo' && !event.repeat) undoNewestNotice()
}

function hasFocus(target: EventTarget | null): boolean {
  const holder = keyboardHolder()
  return holder !== undefined && target instanceof Node && holder.contains(target) && isShown(holder)
}

function stop(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}
