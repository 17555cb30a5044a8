import type { Folding, Places } from '@tesselwick/shared/folding.ts'

export type FindInGuest = {
  /** Marks every match and returns how many there are, or nothing if the text can't be read. */
  search(text: string, isCaseSensitive: boolean): number | Promise<number | undefined>
  /** Highlights the match with this number as the current one, or none. */
  show(index: number | undefined): void
  /** Removes the marks. The current match may stay selected. */
  end(keepsSelection: boolean): void
}

/** Runs in a frame, isolated from its page's scripts. It is sent to the frame as text, so it may use nothing from outside itself. */
export function findInGuest({ foldMarks, foldText, placesIn }: Folding): FindInGuest {
  const [ALL, ACTIVE] = ['tesselwick-found', 'tesselwick-found-active']
  const MOST = 10_000
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(`::highlight(${ALL}) { background: #ffe58a; color: #000 } ::highlight(${ACTIVE}) { background: #ff9632; color: #000 }`)
  type Field = HTMLInputElement | HTMLTextAreaElement
  type Piece = { node: Text; from: number }
  /** What is written in a field has no nodes. */
  type Run = { text: string; pieces: Piece[]; field?: Field }
  type Found = Range | { field: Field; from: number; to: number }
  let found: Found[] = []
  let active: Found | undefined
  let outline: Animation | undefined

  const isField = (element: Element): element is Field =>
    element instanceof HTMLTextAreaElement ||
    (element instanceof HTMLInputElement && element.type !== 'password' && element.selectionStart !== null)
  /**
   * Yields the text that the page shows, in runs that no block element interrupts. A word may span several elements, for example if half of
   * it is bold.
   */
  function* runsIn(root: Document | ShadowRoot): Generator<Run> {
    const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT)
    const inner: ShadowRoot[] = []
    const blocks = new Map<Element, Element>()
    const isShown = new Map<Element, boolean>()
    const blockOf = (element: Element): Element => {
      const known = blocks.get(element)
      if (known) return known
      const isInline = /^(?:inline|contents)$/.test(getComputedStyle(element).display) && element.parentElement
      const block = isInline ? blockOf(element.parentElement as Element) : element
      blocks.set(element, block)
      return block
    }
    let run: Run = { text: '', pieces: [] }
    let block: Element | undefined
    for (let node = walker.nextNode(); node; node = walker.nextNode()) {
      if (node instanceof Element) {
        if (node.shadowRoot) inner.push(node.shadowRoot)
        if (node.localName === 'br') block = undefined
        if (!isField(node) || !node.checkVisibility({ visibilityProperty: true })) continue
        if (run.text) yield run
        run = { text: '', pieces: [] }
        yield { text: node.value, pieces: [], field: node }
        block = undefined
        continue
      }
      const around = node.parentElement
      if (!around || !(node instanceof Text) || node.data === '') continue
      const shown =
        isShown.get(around) ??
        (!/^(?:script|style|noscript|title|textarea)$/.test(around.localName) && around.checkVisibility({ visibilityProperty: true }))
      isShown.set(around, shown)
      if (!shown) continue
      if (blockOf(around) !== block) {
        if (run.text) yield run
        run = { text: '', pieces: [] }
        block = blockOf(around)
      }
      run.pieces.push({ node, from: run.text.length })
      run.text += node.data
    }
    if (run.text) yield run
    for (const each of inner) yield* runsIn(each)
  }
  function rangeOf(pieces: Piece[], from: number, to: number): Range {
    const at = (place: number, isEnd: boolean) =>
      pieces.findLast((piece) => (isEnd ? piece.from < place : piece.from <= place)) ?? pieces[0]
    const [first, last] = [at(from, false), at(to, true)]
    const range = document.createRange()
    range.setStart(first.node, from - first.from)
    range.setEnd(last.node, to - last.from)
    return range
  }
  const clearActive = () => {
    CSS.highlights.delete(ACTIVE)
    outline?.cancel()
  }
  return {
    search(text, isCaseSensitive) {
      found = []
      const fold = isCaseSensitive ? foldMarks : foldText
      const words = fold(text)
        .replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')
        .replace(/\s+/g, '\\s+')
      // Without a letter, such as for an accent alone, nothing is found.
      const sought = new RegExp(words || '(?!)', 'gu')
      search: for (const { field, pieces, text: run } of runsIn(document)) {
        let places: Places | undefined
        for (const { 0: match, index } of fold(run).matchAll(sought)) {
          places ??= placesIn(run)
          const [from, to] = [places.startOf(index), places.endOf(index + match.length)]
          found.push(field ? { field, from, to } : rangeOf(pieces, from, to))
          if (found.length === MOST) break search
        }
      }
      clearActive()
      CSS.highlights.set(ALL, new Highlight(...found.filter((each) => each instanceof Range)))
      if (found.length && !document.adoptedStyleSheets.includes(sheet)) document.adoptedStyleSheets.push(sheet)
      return found.length
    },
    show(index) {
      active = index === undefined ? undefined : found[index]
      clearActive()
      if (!active) return
      if (active instanceof Range) {
        const highlight = new Highlight(active)
        highlight.priority = 1
        CSS.highlights.set(ACTIVE, highlight)
      } else outline = active.field.animate({ outline: ['3px solid #ff9632', '3px solid #ff9632'] }, { fill: 'forwards' })
      const place = active instanceof Range ? active.startContainer.parentElement : active.field
      place?.scrollIntoView({ block: 'center', inline: 'nearest' })
    },
    end(keepsSelection) {
      clearActive()
      CSS.highlights.delete(ALL)
      document.adoptedStyleSheets = document.adoptedStyleSheets.filter((one) => one !== sheet)
      if (!keepsSelection) active = undefined
      if (active instanceof Range)
        getSelection()?.setBaseAndExtent(active.startContainer, active.startOffset, active.endContainer, active.endOffset)
      else active?.field.setSelectionRange(active.from, active.to)
      found = []
      active = undefined
    },
  }
}
