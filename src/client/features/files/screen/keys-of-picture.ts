import { letterOf } from '../../../../shared/accelerators.ts'
import { commandKeyHeld } from '../../../../shared/os-conventions.ts'
import { isTypingTarget } from '../../../kit/tools/is-typing-target.ts'
import { listingCommandOf } from '../../../common/files/listing/listing-commands.ts'

type Parts = { file: HTMLElement | null; folder: HTMLElement | null }

/** The rows beside a picture are one below the other, but people look through pictures in both directions. */
const STEPS: Partial<Record<string, string>> = {
  ArrowDown: 'ArrowDown',
  ArrowLeft: 'ArrowUp',
  ArrowRight: 'ArrowDown',
  ArrowUp: 'ArrowUp',
}
const stepOf = ({ altKey, ctrlKey, key, metaKey, shiftKey }: KeyboardEvent) =>
  altKey || ctrlKey || metaKey || shiftKey ? undefined : STEPS[key]

/** Goes to the next picture from the row of the open one, where a table would otherwise fold its rows. Call this before the rows see the key. */
export function stepFromRow(event: KeyboardEvent, { file, folder }: Parts): boolean {
  const step = stepOf(event)
  const { key, target } = event
  const rows = rowsIn(folder)
  if (step === undefined || step === key || !rows || !file || isTypingTarget(target)) return false
  return target instanceof Node && rows.contains(target) && isPicked(file, rows) && press(rows, step, event)
}

/**
 * Gives the rows beside an open picture the keys that the picture has no use for: those that lead to the next one, delete it, and undo that.
 * Returns whether the rows have used the key.
 */
export function giveKeyToRows(event: KeyboardEvent, { file, folder }: Parts): boolean {
  const { altKey, shiftKey, target } = event
  const rows = rowsIn(folder)
  if (!rows || !file?.querySelector(PICTURE) || !(target instanceof Node) || !file.contains(target)) return false
  const step = stepOf(event)
  const isUndo = letterOf(event) === 'z' && commandKeyHeld(event) && !altKey && !shiftKey
  if (step === undefined && !isUndo && !(listingCommandOf(event)?.type === 'trash' && isPicked(file, rows))) return false
  rows.focus({ preventScroll: true })
  return step === undefined ? !rows.dispatchEvent(new KeyboardEvent(event.type, event)) : press(rows, step, event)
}

const PICTURE = '[data-picture]'
const rowsIn = (folder: HTMLElement | null) => folder?.querySelector('[data-file-system-listing]')?.parentElement

const press = (rows: HTMLElement, key: string, { repeat }: KeyboardEvent): boolean =>
  !rows.dispatchEvent(new KeyboardEvent('keydown', { bubbles: true, cancelable: true, code: key, key, repeat }))

/** Whether the open picture is all that is selected, so that nothing else is deleted with it. */
function isPicked(file: HTMLElement, rows: HTMLElement): boolean {
  const picked = Array.from(rows.querySelectorAll<HTMLElement>('[data-file-system-item][aria-selected=true]'))
  const name = file.querySelector(PICTURE)?.closest('[role=group]')?.ariaLabel
  return picked.length === 1 && picked[0]?.dataset['fileSystemItem']?.split('/').at(-1) === name
}
