import { LINK_ENDS } from './markdown/link-ends.ts'

/**
 * Turns Markdown into plain text, for the one line that lists show of a reply. Keeps line breaks and trims nothing. Replies can have any
 * length, so every step takes linear time: it must not search for the end of an unclosed delimiter again and again.
 */
export function stripMarkdown(markdown: string): string {
  const text = dropFenceLines(markdown)
    .replace(IMAGE, '')
    .replace(INLINE_LINK, '$1')
    .replace(REFERENCE_LINK, '$1')
    .replace(/^ {0,3}#{1,6}\s+/gm, '')
    .replace(/^ {0,3}> ?/gm, '')
    .replace(/^ {0,3}(?:[-*_]\s*){3,}$/gm, '')
    .replace(/^ {0,3}(?:[-*+]|\d+[.)])\s+/gm, '')
  return withoutStyles(text)
}

/** Markdown as plain text to send, such as in an email. Lists and quotes stay as written, and links keep their addresses. */
export function plainMessage(markdown: string): string {
  const addresses: string[] = []
  // Takes addresses out of the text, so that nothing in them is read as emphasis.
  const held = (address: string) => `\uE000${addresses.push(address) - 1}\uE001`
  const text = dropFenceLines(markdown.replace(/[\uE000\uE001]/g, ''))
    .replace(LINK_WITH_ADDRESS, (_link, words: string, target: string) => {
      const [, address, plain] = /^\s*<?((?:https?:\/\/|mailto:|tel:)([^\s<>]+))/i.exec(target.slice(1, -1)) ?? []
      // Links to files or to places in the text itself would lead nowhere from a message.
      if (address === undefined) return words
      return [address, plain, ''].includes(words) ? held(words || address) : `${words} (${held(address)})`
    })
    .replace(/<((?:https?|mailto):[^\s<>]+)>/gi, (_link, address: string) => held(address))
    .replace(BARE_ADDRESS, held)
    .replace(/^ {0,3}#{1,6}[ \t]+/gm, '')
  return withoutStyles(text).replace(/\uE000(\d+)\uE001/g, (_mark, index: string) => addresses[Number(index)])
}

const IN_ADDRESS = String.raw`^\s<>\uE000\uE001${LINK_ENDS}`
const BARE_ADDRESS = new RegExp(String.raw`https?:\/\/[${IN_ADDRESS}]*[${IN_ADDRESS}*_~.,;:!?)\]'"]`, 'gi')

function withoutStyles(styled: string): string {
  let text = styled
  // Run twice to remove nested emphasis.
  for (let pass = 0; pass < 2; pass++) text = unwrap(text, ['***', '**', '*', '~~'], () => true)
  text = unwrap(text, ['___', '__', '_'], (before, after) => !WORD.test(before) && !WORD.test(after))
  return text.replace(/(?<!`)`+([^`]+)`+/g, '$1')
}

// Brackets and parentheses may contain one nested pair of their own kind: "[see [1]](a_(b))".
const IN_BRACKETS = String.raw`\[([^[\]]*(?:\[[^[\]]*\][^[\]]*)*)\]`
const IN_PARENTHESES = String.raw`\([^()]*(?:\([^()]*\)[^()]*)*\)`
const IMAGE = new RegExp(`!${IN_BRACKETS}${IN_PARENTHESES}`, 'g')
const INLINE_LINK = new RegExp(`${IN_BRACKETS}${IN_PARENTHESES}`, 'g')
const LINK_WITH_ADDRESS = new RegExp(`!?${IN_BRACKETS}(${IN_PARENTHESES})`, 'g')
const REFERENCE_LINK = new RegExp(String.raw`${IN_BRACKETS}\[[^[\]]*\]`, 'g')
const WORD = /[\p{L}\p{N}_]/u

/** Empties the lines that open or close a fence, together with the blank lines right before them. */
function dropFenceLines(text: string): string {
  const kept: string[] = []
  let blanks = 0
  for (const line of text.split('\n')) {
    const start = line.trimStart()
    if (start.startsWith('```') || start.startsWith('~~~')) {
      kept.length -= blanks
      kept.push('')
      blanks = 0
    } else {
      kept.push(line)
      blanks = start ? 0 : blanks + 1
    }
  }
  return kept.join('\n')
}

/**
 * Removes the nearest pair of equal delimiters around text that stays on one line and doesn't begin or end with white space. `delimiters`
 * are tried in order, so put the longest first. `stands` checks the characters around the pair.
 */
function unwrap(text: string, delimiters: string[], stands: (before: string, after: string) => boolean): string {
  const first = new Set(delimiters.map((delimiter) => delimiter[0]))
  const closings = new Map(delimiters.map((delimiter) => [delimiter, -1]))
  const isBlank = (at: number) => !text[at]?.trim()
  const outside = (at: number) => text[at] ?? ' '

  // `from` only ever increases, so each delimiter is searched for in the text only once.
  function closingFrom(delimiter: string, from: number): number {
    let at = closings.get(delimiter)!
    if (at >= from) return at
    at = text.indexOf(delimiter, from)
    while (at >= 0 && (isBlank(at - 1) || !stands(' ', outside(at + delimiter.length)))) at = text.indexOf(delimiter, at + 1)
    if (at < 0) at = Infinity
    closings.set(delimiter, at)
    return at
  }

  let result = ''
  let done = 0
  let lineEnd = -1
  for (let at = 0; at < text.length; at++) {
    if (!first.has(text[at]) || !stands(outside(at - 1), ' ')) continue
    if (lineEnd < at) lineEnd = text.indexOf('\n', at)
    if (lineEnd < 0) lineEnd = text.length
    for (const delimiter of delimiters) {
      const inner = at + delimiter.length
      if (!text.startsWith(delimiter, at) || isBlank(inner)) continue
      const closing = closingFrom(delimiter, inner + 1)
      if (closing >= lineEnd) continue
      result += text.slice(done, at) + text.slice(inner, closing)
      done = closing + delimiter.length
      at = done - 1
      break
    }
  }
  return result + text.slice(done)
}
