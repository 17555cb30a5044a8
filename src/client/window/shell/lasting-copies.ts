import { lastingAddress, withLastingAddresses } from '../../../shared/lasting-addresses.ts'

/**
 * Keeps addresses that only this run can load inside the window. What is copied or dragged from anywhere in it carries lasting ones instead,
 * and every editor gets them when something is pasted or dropped, since an older version may have copied it.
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
  if (event.type === 'copy' && !event.defaultPrevented) {
    const markup = selectedMarkup()
    if (markup === undefined) return
    data.setData('text/html', markup)
    data.setData('text/plain', getSelection()?.toString() ?? '')
    event.preventDefault()
  }
  for (const [type, text] of textsIn(data)) {
    const lasting = withLastingAddresses(text)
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

/** The selection, if it has pictures that don't last. Without them, the browser copies it better, with all of its styles. */
function selectedMarkup(): string | undefined {
  const selection = getSelection()
  if (!selection?.rangeCount || selection.isCollapsed) return undefined
  const range = selection.getRangeAt(0)
  const { commonAncestorContainer: within } = range
  const root = within instanceof Element ? within : within.parentElement
  const passes = (image: HTMLImageElement) =>
    lastingAddress(image.src) !== image.src && range.intersectsNode(image) && getComputedStyle(image).userSelect !== 'none'
  if (!root || !Array.from(root.querySelectorAll('img')).some(passes)) return undefined
  const markup = selectedPart(root, range, document.implementation.createHTMLDocument(''))
  return markup instanceof Element ? markup.outerHTML : undefined
}

/** Copies what is selected of a node into a page that loads nothing. */
function selectedPart(node: Node, range: Range, page: Document): Node | undefined {
  if (!range.intersectsNode(node) || (node instanceof Element && getComputedStyle(node).userSelect === 'none')) return undefined
  const part = page.importNode(node)
  if (part instanceof Text) {
    const end = node === range.endContainer ? range.endOffset : part.length
    part.data = part.data.slice(node === range.startContainer ? range.startOffset : 0, end)
  }
  for (const child of node.childNodes) {
    const inside = selectedPart(child, range, page)
    if (inside) part.appendChild(inside)
  }
  return part
}
