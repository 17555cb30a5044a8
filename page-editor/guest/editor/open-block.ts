import type { ChangeSet } from '@codemirror/state'
import { shownText, sourceText, replaceLetters } from '../../../src/shared/page-editor/letters.ts'
import type { TextEdit } from '../../../src/shared/text-edits.ts'
import { pageText, blockTextsOf, type BlockText } from './block-texts.ts'
import { OWN_ATTRIBUTE } from './page-scripts.ts'
import type { PageScreen } from './screen.ts'

export type OpenBlock = NonNullable<ReturnType<typeof openBlock>>
type Place = { text: BlockText; at: number }
type Portion = { text: BlockText; from: number; to: number }

/** If a script changes the text back more often than this, the editor gives up on that text. */
const MOST_RESTORED = 40

type BlockServices = {
  screen: PageScreen
  edit: (edits: TextEdit[]) => void
  /** A script keeps overwriting this text. */
  fought: () => void
}

/** Lets the person type in a block of text. Returns undefined if the block doesn't show what the file says. */
export function openBlock(block: HTMLElement, { edit, fought, screen }: BlockServices, caretAt?: number) {
  const entry = screen.entryOf(block)
  if (!entry || !screen.isAsWritten(block, entry.node)) return undefined
  const { endTag, startTag } = entry.loc
  const textsFor = (place?: number) => blockTextsOf(screen.text(), block, entry.node, place)
  let found = textsFor(caretAt)
  // An empty table cell, for example.
  if (found?.length === 0 && endTag) found = textsFor(startTag.endOffset)
  if (!found?.length) return undefined
  const texts = found
  const before = {
    editable: block.getAttribute('contenteditable'),
    spellcheck: block.getAttribute('spellcheck'),
    style: block.getAttribute('style'),
  }
  const own = ['white-space', 'outline'].map(
    (name) => [name, block.style.getPropertyValue(name), block.style.getPropertyPriority(name)] as const,
  )
  const isUnbroken = getComputedStyle(block).whiteSpace === 'nowrap'
  let restored = 0
  /**
   * What was selected when a composition began, and every change of the page's nodes since. Where a text was empty, the browser composes into
   * one of its own.
   */
  let composition: { replaced: Portion[]; records: MutationRecord[]; own?: Text } | undefined

  const draw = (text: BlockText) => {
    const shown = shownText(text.letters)
    if (text.node.data !== shown) text.node.data = shown
  }
  texts.forEach(draw)
  const filler = document.createElement('br')
  filler.setAttribute(OWN_ATTRIBUTE, '')
  block.contentEditable = 'true'
  block.spellcheck = false
  block.style.setProperty('white-space', isUnbroken ? 'pre' : 'pre-wrap', 'important')
  block.style.setProperty('outline', 'none', 'important')

  /** The person's caret. A script that writes into the text removes the selection before any event reports it. */
  let caret: { anchor: Node; anchorAt: number; focus: Node; focusAt: number } | undefined
  /** The last caret, kept while the focus is elsewhere. */
  let left = caret
  const noteCaret = () => {
    const { anchorNode: anchor, anchorOffset: anchorAt, focusNode: focus, focusOffset: focusAt } = getSelection() ?? {}
    caret = anchor && focus && block.contains(focus) ? { anchor, anchorAt: anchorAt ?? 0, focus, focusAt: focusAt ?? 0 } : undefined
    left = caret ?? left
  }
  const over = new AbortController()
  document.addEventListener('selectionchange', noteCaret, { signal: over.signal })

  function hear(records: MutationRecord[]) {
    if (!composition) return putBack(records)
    composition.records.push(...records)
    const at = getSelection()?.focusNode
    if (at instanceof Text && block.contains(at) && !texts.some(({ node }) => node === at)) composition.own = at
  }
  const observer = new MutationObserver(hear)
  observer.observe(block, { characterData: true, childList: true, subtree: true })
  /** Changes the page without mistaking that for a script's work. */
  function quietly(change: () => void) {
    hear(observer.takeRecords())
    change()
    observer.takeRecords()
  }
  function putNodesBack(records: readonly MutationRecord[]) {
    for (const { addedNodes, nextSibling, removedNodes, target, type } of records.toReversed()) {
      if (type !== 'childList') continue
      for (const node of addedNodes) if (node.parentNode === target) target.removeChild(node)
      for (const node of removedNodes) target.insertBefore(node, nextSibling?.parentNode === target ? nextSibling : null)
    }
  }
  function putBack(records: readonly MutationRecord[]) {
    if (!records.length) return
    putNodesBack(records)
    texts.forEach(draw)
    observer.takeRecords()
    if (caret?.anchor.isConnected && caret.focus.isConnected)
      getSelection()?.setBaseAndExtent(caret.anchor, caret.anchorAt, caret.focus, caret.focusAt)
    if (++restored > MOST_RESTORED) fought()
  }

  /** Applies changes of the texts on screen to the source. */
  function write(changes: readonly (TextEdit & { text: BlockText })[]): void {
    const edits: TextEdit[] = []
    const moved = new Map<BlockText, number>()
    for (const { text, ...change } of changes) {
      const typed = replaceLetters(text.letters, change)
      text.letters = typed.letters
      const { from, insert, to } = typed.edit
      edits.push({ from: text.start + from, to: text.start + to, insert })
      moved.set(text, insert.length - (to - from))
    }
    edits.sort((one, other) => one.from - other.from)
    edit(edits)
    const starts = texts.map(({ start }) => start)
    for (const [at, text] of texts.entries())
      for (const [other, by] of moved) if (other !== text && starts[texts.indexOf(other)] < starts[at]) text.start += by
    quietly(() => texts.forEach(draw))
  }

  function portionsOf(range: AbstractRange): Portion[] {
    // The browser may have removed texts for now, and the source doesn't have the words yet.
    if (composition) return composition.replaced
    const live = document.createRange()
    live.setStart(range.startContainer, range.startOffset)
    live.setEnd(range.endContainer, range.endOffset)
    const touched = texts.filter(({ node }) => live.intersectsNode(node))
    const portions = touched.map((text) => ({
      text,
      from: text.node === range.startContainer ? range.startOffset : 0,
      to: text.node === range.endContainer ? range.endOffset : text.node.length,
    }))
    if (portions.length) return portions
    // Between two elements, typing continues the text before.
    const behind = texts.findLast(({ node }) => live.comparePoint(node, 0) < 0) ?? texts[0]
    const at = live.comparePoint(behind.node, 0) < 0 ? behind.node.length : 0
    return [{ text: behind, from: at, to: at }]
  }
  const setCaret = ({ at, text }: Place) => {
    const { data, nextSibling, previousSibling } = text.node
    const isOnNewLine = data ? at === data.length && data.endsWith('\n') : previousSibling?.nodeName === 'BR'
    // A line break at the end of a block shows no line of its own, but the caret needs one.
    if (isOnNewLine && text === texts.at(-1) && nextSibling?.nodeName !== 'BR') quietly(() => text.node.after(filler))
    getSelection()?.collapse(text.node, Math.min(at, text.node.length))
    noteCaret()
  }

  function composed(): void {
    if (!composition) return
    hear(observer.takeRecords())
    const { records, replaced } = composition
    const [{ from: begun, text: first }] = replaced
    const own = composition.own && block.contains(composition.own) ? composition.own : undefined
    const nowOf = (text: BlockText, old: string) => {
      const isGone = !block.contains(text.node)
      // A script may have removed it. The browser only removes what was selected.
      const now = !isGone ? text.node.data : replaced.some((one) => one.text === text && one.to > one.from) ? '' : old
      return own && text === first ? now.slice(0, begun) + own.data + now.slice(begun) : now
    }
    const changes = texts.flatMap((text) => {
      const old = shownText(text.letters)
      const now = nowOf(text, old)
      if (old === now) return []
      let from = 0
      while (from < Math.min(old.length, now.length) && old[from] === now[from]) from++
      let end = 0
      while (end < Math.min(old.length, now.length) - from && old.at(-1 - end) === now.at(-1 - end)) end++
      return [{ text, from, to: old.length - end, insert: now.slice(from, now.length - end) }]
    })
    const { focusNode, focusOffset = 0 } = getSelection() ?? {}
    composition = undefined
    putNodesBack(records)
    observer.takeRecords()
    if (changes.length) write(changes)
    const text = texts.find(({ node }) => node === focusNode)
    if (text) setCaret({ text, at: focusOffset })
    else if (own && own === focusNode) setCaret({ text: first, at: begun + focusOffset })
  }

  const self = {
    block,
    entry,
    texts,
    /** Returns elements without text, such as line breaks, that are entirely within a range. */
    elementsIn(range: AbstractRange): Element[] {
      if (range.collapsed) return []
      const live = document.createRange()
      live.setStart(range.startContainer, range.startOffset)
      live.setEnd(range.endContainer, range.endOffset)
      return Array.from(block.querySelectorAll('br, img, wbr, hr')).filter((element) => {
        if (element === filler) return false
        const around = document.createRange()
        around.selectNode(element)
        return live.compareBoundaryPoints(Range.START_TO_START, around) <= 0 && live.compareBoundaryPoints(Range.END_TO_END, around) >= 0
      })
    },
    type(range: AbstractRange, insert: string): void {
      const portions = portionsOf(range)
      const first = portions.find(({ from, to }) => to > from) ?? portions[0]
      const changes = portions
        .filter((portion) => portion === first || portion.to > portion.from)
        .map((portion) => ({ ...portion, insert: portion === first ? insert : '' }))
      if (!changes.some(({ from, insert: words, to }) => words || to > from)) return
      write(changes)
      setCaret({ text: first.text, at: first.from + insert.length })
    },
    /** During a composition, the browser edits the text. The result is read afterwards. */
    composing(): void {
      const selection = getSelection()
      if (selection?.rangeCount) composition ??= { replaced: portionsOf(selection.getRangeAt(0)), records: [] }
    },
    composed,
    /** Returns the position in the source at which typed text would be inserted. */
    sourcePlace(range: AbstractRange): number {
      const [{ from, text }] = portionsOf(range)
      return text.start + replaceLetters(text.letters, { from, to: from, insert: '\u200B' }).edit.from
    },
    /** Returns the caret's position in the source, or its last one if the focus is elsewhere. */
    caretPlace(): number | undefined {
      noteCaret()
      if (!left?.focus.isConnected) return undefined
      const at = { container: left.focus, offset: Math.min(left.focusAt, lengthOf(left.focus)) }
      return self.sourcePlace(
        new StaticRange({ startContainer: at.container, startOffset: at.offset, endContainer: at.container, endOffset: at.offset }),
      )
    },
    /** Puts the caret at the position on screen that belongs to one in the source. */
    goTo(place: number): void {
      const text = texts.findLast(({ start }) => start <= place) ?? texts[0]
      let [at, counted] = [0, text.start]
      for (const { shown, source } of text.letters) {
        if (counted + source.length > place) break
        at += shown.length
        counted += source.length
      }
      setCaret({ text, at })
    },
    /** Whether a change of the source touches this text. */
    isMetBy: ({ from, to }: { from: number; to: number }) =>
      texts.some(({ letters, start }) => from <= start + sourceText(letters).length && to >= start),
    /** Updates the positions after another writer has changed the source around this text. */
    move(changes: ChangeSet): void {
      for (const text of texts) text.start = changes.mapPos(text.start, 1)
    },
    isAtStart(range: AbstractRange, of: Element): boolean {
      const first = texts.find(({ letters, node }) => of.contains(node) && shownText(letters) !== '')
      const [{ from, text }] = portionsOf(range)
      return from === 0 && (!first || first === text || texts.indexOf(text) < texts.indexOf(first))
    },
    /** Restores the block as the file has it. */
    close(): void {
      composed()
      putBack(observer.takeRecords())
      observer.disconnect()
      over.abort()
      filler.remove()
      for (const text of texts) {
        const shown = pageText(text)
        if (!text.letters.length) text.node.remove()
        else if (text.node.data !== shown) text.node.data = shown
      }
      const restore = (name: string, value: string | null) =>
        value === null ? block.removeAttribute(name) : block.setAttribute(name, value)
      restore('contenteditable', before.editable)
      restore('spellcheck', before.spellcheck)
      for (const [name, value, priority] of own) block.style.setProperty(name, value, priority)
      if (before.style === null) block.removeAttribute('style')
    },
  }
  return self
}

const lengthOf = (node: Node) => (node instanceof CharacterData ? node.length : node.childNodes.length)
