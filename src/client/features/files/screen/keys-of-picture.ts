import { letterOf } from '../../../../shared/accelerators.ts'
import { commandKeyHeld } from '../../../../shared/os-conventions.ts'
import { listingCommandOf } from '../../../common/files/listing/listing-commands.ts'

type Parts = {
  file: HTMLElement | null
  folder: HTMLElement | null
  /** Whether the open file is all that is selected, so that nothing else is deleted with it. */
  isPicked: () => boolean
}

/** Beside a picture, the rows go to the one before and after with these keys. In the picture itself, all arrows do that. */
const STEPS: Partial<Record<string, string>> = {
  ArrowDown: 'ArrowRight',
  ArrowLeft: 'ArrowLeft',
  ArrowRight: 'ArrowRight',
  ArrowUp: 'ArrowLeft',
}
const stepOf = ({ altKey, ctrlKey, key, metaKey, shiftKey }: KeyboardEvent) =>
  altKey || ctrlKey || metaKey || shiftKey ? undefined : STEPS[key]

/**
 * Gives the rows beside an open picture the keys that the picture has no use for: those that lead to the next one, delete it, and undo that.
 * Returns whether the rows have used the key.
 */
export function giveKeyToRows(event: KeyboardEvent, { file, folder, isPicked }: Parts): boolean {
  const { altKey, shiftKey, target } = event
  const rows = rowsIn(folder)
  if (!rows || !file?.querySelector(PICTURE) || !(target instanceof Node) || !file.contains(target)) return false
  const step = stepOf(event)
  const isUndo = letterOf(event) === 'z' && commandKeyHeld(event) && !altKey && !shiftKey
  if (step === undefined && !isUndo && !(listingCommandOf(event)?.type === 'trash' && isPicked())) return false
  rows.focus({ preventScroll: true })
  return step === undefined ? !rows.dispatchEvent(new KeyboardEvent(event.type, event)) : press(rows, step, event)
}

const PICTURE = '[data-picture]'
const rowsIn = (folder: HTMLElement | null) => folder?.querySelector('[data-file-system-listing]')?.parentElement

const press = (rows: HTMLElement, key: string, { repeat }: KeyboardEvent): boolean =>
  !rows.dispatchEvent(new KeyboardEvent('keydown', { bubbles: true, cancelable: true, code: key, key, repeat }))
