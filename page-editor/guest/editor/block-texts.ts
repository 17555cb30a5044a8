import { drawBlanks, lettersOf, markCaret, shownText, type Between, type Letter } from '../../../src/shared/page-editor/letters.ts'
import type { PageElement, PageTextNode } from '../../../src/shared/page-editor/page-source.ts'
import { isElement, ownNodes } from './screen.ts'

/** A text on screen, and its position in the source. */
export type BlockText = {
  node: Text
  /** The position of its start in the source. */
  start: number
  letters: Letter[]
  /** White space is significant, as in code. */
  isExact: boolean
}

const isExactIn = (element: Element) => /^(?:pre|pre-wrap|break-spaces|preserve)/.test(getComputedStyle(element).whiteSpace)
export const isInline = (element: Element) => /^(?:inline|contents|ruby)/.test(getComputedStyle(element).display)
const isBreak = (element: Element) => element.localName === 'br'

/**
 * The texts of a block that shows what its source says, or undefined if one of them can't be matched letter by letter. `caretAt` is a
 * position in the source that needs a text to type in.
 */
export function blockTextsOf(source: string, block: Element, node: PageElement, caretAt?: number): BlockText[] | undefined {
  const texts: BlockText[] = []
  const lines: (Letter[] | Between)[][] = []
  let isTold = true

  function add(shown: Text, start: number, letters: Letter[], isExact: boolean, line: (Letter[] | Between)[]) {
    if (!isExact && caretAt !== undefined) markCaret(letters, caretAt - start)
    texts.push({ node: shown, start, letters, isExact })
    line.push(isExact ? 'thing' : letters)
  }
  function walk(element: Element, parsed: PageElement, line: (Letter[] | Between)[]) {
    const isExact = isExactIn(element)
    const children = ownNodes(element)
    const place = parsed.sourceCodeLocation
    const isEmptyAt = (at: number | undefined, before: number) =>
      caretAt !== undefined && at === caretAt && !(parsed.childNodes[before] && 'value' in parsed.childNodes[before])
    const newText = (before: Node | null) => {
      const made = new Text('')
      element.insertBefore(made, before)
      add(made, caretAt ?? 0, [], isExact, line)
    }
    for (const [at, child] of parsed.childNodes.entries()) {
      const shown = children[at]
      if ('value' in child && shown instanceof Text) {
        const letters = lettersOfText(source, child)
        if (letters) add(shown, child.sourceCodeLocation?.startOffset ?? 0, letters, isExact, line)
        else isTold = false
      } else if (isElement(child) && shown instanceof Element) {
        if (isEmptyAt(child.sourceCodeLocation?.startOffset, at - 1)) newText(shown)
        if (isBreak(shown)) line.push('break')
        else if (shown.matches('script, style, template, textarea, select, svg, math, canvas, iframe, object, video, audio'))
          line.push('thing')
        else if (getComputedStyle(shown).display === 'inline' || getComputedStyle(shown).display === 'contents') {
          if (!shown.childNodes.length) line.push('thing')
          walk(shown, child, line)
        } else {
          line.push(isInline(shown) ? 'thing' : 'break')
          const own: (Letter[] | Between)[] = []
          lines.push(own)
          walk(shown, child, own)
        }
      }
    }
    const end = place?.endTag?.startOffset ?? place?.endOffset
    const isEmpty = !parsed.childNodes.length && place?.startTag?.endOffset === caretAt
    if (isEmpty || isEmptyAt(end, parsed.childNodes.length - 1)) newText(null)
  }
  const first: (Letter[] | Between)[] = []
  lines.push(first)
  walk(block, node, first)
  if (!isTold) return undefined
  const drawn = new Map<unknown, Letter[]>()
  for (const line of lines) {
    const own = line.filter((one) => Array.isArray(one))
    for (const [at, letters] of drawBlanks(line).entries()) drawn.set(own[at], letters)
  }
  return texts.map((text) => ({ ...text, letters: drawn.get(text.letters) ?? text.letters }))
}

function lettersOfText(source: string, { sourceCodeLocation: place, value }: PageTextNode): Letter[] | undefined {
  if (!place) return undefined
  const letters = lettersOf(source.slice(place.startOffset, place.endOffset))
  const [first] = letters
  // Browsers don't show the first line break of preformatted text.
  if (first?.shown === '\n' && shownText(letters) === `\n${value}`) first.shown = ''
  return shownText(letters) === value ? letters : undefined
}

/** Returns the text as the page shows it while nobody edits it. */
export function pageText({ letters, isExact }: BlockText): string {
  const text = shownText(isExact ? letters : lettersOf(letters.map(({ source }) => source).join('')))
  return text
}
