export type Correction = { word: string; by: string }

/**
 * Returns the word at the caret, where the person writes and the browser checks their spelling. (A right click first puts the caret into
 * the word under the pointer.) With a correction, `write` puts that in place of the word, unless another one is there by now.
 * Numbers, addresses and paths don't count as words. It is also sent to pages as text, so it may use nothing from outside itself.
 */
export function wordAtCaret(correction?: Correction, write?: (field: Element | null, text: string) => boolean): string | undefined {
  let root: Document | ShadowRoot = document
  while (root.activeElement?.shadowRoot?.activeElement) root = root.activeElement.shadowRoot
  const at = root.activeElement
  const field = at instanceof HTMLTextAreaElement || (at instanceof HTMLInputElement && /^(?:text|search)$/.test(at.type)) ? at : undefined
  // In Chromium, only the shadow root itself knows what is selected in it.
  const selection = 'getSelection' in root ? root.getSelection() : getSelection()
  const node = selection?.anchorNode === selection?.focusNode && selection?.focusNode instanceof Text ? selection.focusNode : undefined
  const holder = field ?? node?.parentElement
  const isWritten = field ? !field.readOnly && !field.disabled : holder?.isContentEditable
  if (!isWritten || !holder?.spellcheck) return undefined

  const text = field?.value ?? node?.data ?? ''
  const ends = field ? [field.selectionStart ?? 0, field.selectionEnd ?? 0] : [selection?.anchorOffset ?? 0, selection?.focusOffset ?? 0]
  const [from, to] = [Math.min(...ends), Math.max(...ends)]
  const around = (pattern: RegExp, part: { found: string; start: number }) =>
    Array.from(part.found.matchAll(pattern), ({ 0: found, index }) => ({ found, start: part.start + index })).find(
      ({ found, start }) => start <= from && to <= start + found.length,
    )
  // Look only at the text near the caret: one field may hold a whole book.
  const start = Math.max(0, from - 200)
  const piece = around(/\S+/g, { found: text.slice(start, from + 200), start })
  if (!piece || /[\d@\\=<>{}]|\p{L}[._]\p{L}|^[~.]*\/|\/.*\//u.test(piece.found)) return undefined
  const word = around(/\p{L}[\p{L}\p{M}]*(?:['’]\p{L}[\p{L}\p{M}]*)*/gu, piece)
  if (!word || (from < to && text.slice(from, to) !== word.found)) return undefined
  const { found } = word
  if (found.length < 2 || found.length > 60) return undefined
  const end = word.start + found.length

  /** A word may go on in the next element, for example if half of it is bold. */
  const letterBeside = (side: 'previousSibling' | 'nextSibling', letter: RegExp) => {
    const isInline = (one: Node | null) => !(one instanceof Element) || getComputedStyle(one).display === 'inline'
    let one: Node | null = node ?? null
    while (one && !one[side] && isInline(one.parentNode)) one = one.parentNode
    const beside = one?.[side] ?? null
    return isInline(beside) && letter.test(beside?.textContent ?? '')
  }
  if (!field && word.start === 0 && letterBeside('previousSibling', /\p{L}$/u)) return undefined
  if (!field && end === text.length && letterBeside('nextSibling', /^\p{L}/u)) return undefined
  if (!correction) return found

  if (correction.word !== found) return undefined
  if (field) field.setSelectionRange(word.start, end)
  else if (node) selection?.setBaseAndExtent(node, word.start, node, end)
  // Wait, since editors learn of the new selection only later.
  setTimeout(() => write?.(at, correction.by))
  return found
}
