import { parseFragment } from 'parse5'
import type { TextEdit } from '../text-edits.ts'

/**
 * A piece of source text and what it shows, usually one letter for one letter. A run of white space shows a single space, or nothing at the
 * edge of a block or next to a line break. An entity shows the character that it names.
 */
export type Letter = { shown: string; source: string }

const ENTITY = /&(?:#x?[\da-f]+|[a-z][\da-z]*);?/iy
const BLANKS = /^[ \t\n\f\r]+$/

/** Splits a source text into letters, with all its white space. */
export function lettersOf(source: string): Letter[] {
  const letters: Letter[] = []
  for (let at = 0; at < source.length;) {
    const found = source[at] === '&' ? entityAt(source, at) : undefined
    if (found) letters.push(found)
    else if (source.startsWith('\r\n', at)) letters.push({ shown: '\n', source: '\r\n' })
    else letters.push({ shown: source[at] === '\r' ? '\n' : source[at], source: source[at] })
    at += letters.at(-1)?.source.length ?? 1
  }
  return letters
}

function entityAt(source: string, at: number): Letter | undefined {
  ENTITY.lastIndex = at
  const written = ENTITY.exec(source)?.[0]
  const named = written && parseFragment(written).childNodes.at(0)
  if (!named || !('value' in named) || named.value === written) return undefined
  // Some old entities need no semicolon, so the text after them may not belong to them: "&ampere" shows "&ere".
  let rest = 0
  while (rest < named.value.length - 1 && written.at(-1 - rest) === named.value.at(-1 - rest)) rest++
  return { shown: named.value.slice(0, named.value.length - rest), source: written.slice(0, written.length - rest) }
}

export const shownText = (letters: readonly Letter[]): string => letters.map(({ shown }) => shown).join('')
export const sourceText = (letters: readonly Letter[]): string => letters.map(({ source }) => source).join('')

/** What separates the texts of a block: a line break, or something that appears among the words, such as a picture. */
export type Between = 'break' | 'thing'

/** Marks where the person goes on typing, so that a space before it is shown even at the end of a line. */
export function markCaret(letters: Letter[], place: number): void {
  let [at, counted] = [0, 0]
  while (at < letters.length && counted < place) counted += letters[at++].source.length
  if (counted === place) letters.splice(at, 0, { shown: '', source: '' })
}

/** Returns the texts of a block, with white space collapsed as the browser shows it. */
export function drawBlanks(texts: readonly (readonly Letter[] | Between)[]): Letter[][] {
  const drawn: Letter[][] = []
  let isAfterBlank = true
  let last: Letter | undefined
  const endLine = () => {
    if (last?.shown === ' ') last.shown = ''
    last = undefined
    isAfterBlank = true
  }
  for (const text of texts) {
    if (text === 'break') {
      endLine()
      continue
    }
    if (text === 'thing') {
      last = undefined
      isAfterBlank = false
      continue
    }
    const letters: Letter[] = []
    let run: Letter | undefined
    for (const { shown, source } of text) {
      if (!source) last = run = undefined
      else if (!BLANKS.test(shown)) {
        letters.push((last = { shown, source }))
        run = undefined
        isAfterBlank = false
      } else if (run) run.source += source
      else {
        letters.push((run = { shown: isAfterBlank ? '' : ' ', source }))
        if (!isAfterBlank) last = run
        isAfterBlank = true
      }
    }
    drawn.push(letters)
  }
  endLine()
  return drawn
}

type Typed = {
  letters: Letter[]
  /** The change of the source, relative to the beginning of the text. */
  edit: TextEdit
}

/** Replaces visible text. Source text around it that shows nothing is kept. */
export function replaceLetters(letters: readonly Letter[], { from, insert, to }: TextEdit): Typed {
  let [shown, start, end] = [0, -1, 0]
  // If nothing visible follows the caret, or a word ends there, insert directly after the letter before it.
  let behind = 0
  for (const [at, letter] of letters.entries()) {
    if (!letter.shown) continue
    const next = shown + letter.shown.length
    if (next > from && start < 0) start = at
    if (next <= from) behind = at + 1
    if (shown < to) end = at + 1
    shown = next
  }
  if (from === to || start < 0) {
    start = behind || Math.max(0, start)
    end = start
  }
  const lineBreak = letters.some(({ source }) => source === '\r\n') ? '\r\n' : '\n'
  const typed = Array.from(insert, (letter) => ({ shown: letter, source: letter === '\n' ? lineBreak : escaped(letter) }))
  const spoiled = spoiledBefore(letters, start, sourceText([...typed, ...letters.slice(end, end + LONGEST_ENTITY)]))
  if (spoiled !== undefined) {
    const { shown: own } = letters[spoiled]
    typed.unshift({ shown: own, source: escapedText(own) }, ...letters.slice(spoiled + 1, start))
    start = spoiled
  }
  const place = sourceText(letters.slice(0, start)).length
  const gone = sourceText(letters.slice(start, end)).length
  return {
    letters: [...letters.slice(0, start), ...typed, ...letters.slice(end)],
    edit: { from: place, to: place + gone, insert: sourceText(typed) },
  }
}

const LONGEST_ENTITY = 32

/** Finds a bare "&" or "<", or an entity without a semicolon, whose meaning would change because of the text that now follows. */
function spoiledBefore(letters: readonly Letter[], start: number, next: string): number | undefined {
  let behind = next
  for (let at = start - 1; at >= 0 && at > start - LONGEST_ENTITY; at--) {
    const { source } = letters[at]
    if (source === '<') return at === start - 1 && /^[a-z/!?]/i.test(behind) ? at : undefined
    if (source.startsWith('&') && !source.endsWith(';')) {
      const read = entityAt(source + behind, 0)?.source
      return read === (source === '&' ? undefined : source) ? undefined : at
    }
    if (!/^[#\da-z]$/i.test(source)) return undefined
    behind = source + behind
  }
  return undefined
}

const ESCAPED: Record<string, string> = { '&': '&amp;', '<': '&lt;', '\u00A0': '&nbsp;' }
const escaped = (letter: string) => ESCAPED[letter] ?? letter
export const escapedText = (text: string): string => text.replace(/[&<\u00A0]/g, escaped)
