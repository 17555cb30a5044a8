import type { EditAction } from '../../../../shared/menus.ts'
import { selectSurface } from '../../../lib/select-surface.ts'

/** Does what an editing row says to whatever has the keyboard, as the system's own menu would. */
export async function performEdit(action: EditAction): Promise<void> {
  if (action === 'selectAll' && selectSurface()) return
  if (action !== 'paste') return void document.execCommand(action)
  const target = document.activeElement ?? document.body
  const clipboardData = new DataTransfer()
  for (const item of await navigator.clipboard.read()) {
    for (const type of item.types) {
      const blob = await item.getType(type)
      if (type.startsWith('text/')) clipboardData.setData(type, await blob.text())
      else clipboardData.items.add(new File([blob], `Pasted.${type.split('/').at(-1)}`, { type }))
    }
  }
  // A page cannot press the keys: editors hear the event that comes of them, and plain fields take the words.
  const isTaken = !target.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }))
  const words = clipboardData.getData('text/plain')
  if (!isTaken && words) document.execCommand('insertText', false, words)
}
