import { withLastingAddresses } from '../../../shared/lasting-addresses.ts'
import { formsOfRange } from '../../common/markdown/copy/selected-forms.ts'
import { withPictures } from '../../common/markdown/copy/with-pictures.ts'
import { setForms } from '../../kit/tools/clipboard-forms.ts'

/**
 * Keeps the window's looks, and addresses that only this run can load, inside the window. What is copied or dragged from anywhere in it
 * carries lasting addresses instead, and every editor gets them when something is pasted or dropped, since an older version may have copied
 * it.
 */
export function makeCopiesLast(): void {
  // Viewers and editors have written theirs by then.
  for (const name of ['copy', 'cut', 'dragstart'] as const) addEventListener(name, giveLasting)
  for (const name of ['paste', 'drop'] as const) addEventListener(name, takeLasting, { capture: true })
}

const dataOf = (event: ClipboardEvent | DragEvent) => ('clipboardData' in event ? event.clipboardData : event.dataTransfer)

function giveLasting(event: ClipboardEvent | DragEvent): void {
  const data = dataOf(event)
  if (!data) return
  const range = event.defaultPrevented ? undefined : selectedRange(event)
  const forms = range && formsOfRange(range)
  // If nothing there can be copied, the clipboard stays as it is.
  if (forms?.html || forms?.text) {
    setForms(data, forms)
    if (event.type === 'copy') event.preventDefault()
  }
  for (const [type, text] of textsIn(data)) {
    const lasting = type === 'text/html' ? withPictures(withLastingAddresses(text)) : withLastingAddresses(text)
    if (lasting === text) continue
    if (lasting.trim()) data.setData(type, lasting)
    else data.clearData(type)
  }
}

/** Hands the event on with other data, because a page can't change the data of this one. */
function takeLasting(event: ClipboardEvent | DragEvent): void {
  const { target } = event
  const given = dataOf(event)
  if (!given || !target) return
  // A plain field takes only words.
  const isField = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement
  const texts = textsIn(given).map(([type, text]) => ({ type, text, lasting: withLastingAddresses(text) }))
  if (!texts.some(({ lasting, text, type }) => lasting !== text && (!isField || type === 'text/plain'))) return
  const data = new DataTransfer()
  for (const { lasting, type } of texts) data.setData(type, lasting)
  for (const file of given.files) data.items.add(file)
  event.preventDefault()
  event.stopImmediatePropagation()
  const how = { bubbles: true, cancelable: true, composed: true }
  const isUntaken = target.dispatchEvent(
    event instanceof DragEvent
      ? new DragEvent('drop', { ...how, ...placeOf(event), dataTransfer: data })
      : new ClipboardEvent('paste', { ...how, clipboardData: data }),
  )
  if (isUntaken && event.type === 'paste') document.execCommand('insertText', false, data.getData('text/plain'))
}

const textsIn = (data: DataTransfer) => data.types.flatMap((type) => (type === 'Files' ? [] : [[type, data.getData(type)] as const]))
const placeOf = ({ altKey, clientX, clientY, ctrlKey, metaKey, shiftKey }: DragEvent) => ({
  altKey,
  clientX,
  clientY,
  ctrlKey,
  metaKey,
  shiftKey,
})

/**
 * What is selected for reading. The browser would copy it with the colours and fonts of the window, and look like a piece of it wherever it
 * is pasted. What can be written in is copied by its editor.
 */
function selectedRange({ target, type }: Event): Range | undefined {
  const selection = getSelection()
  if (!selection?.rangeCount || selection.isCollapsed) return undefined
  // A link or a picture that is dragged is its own element, and words are their text.
  if (type !== 'copy' && !(target instanceof Text)) return undefined
  const element = target instanceof Element ? target : (target as Node | null)?.parentElement
  const isWriting = element?.matches('input, textarea') || (element instanceof HTMLElement && element.isContentEditable)
  return isWriting ? undefined : selection.getRangeAt(0)
}
