import type { Token, Tokens } from 'marked'

/**
 * Where the end of a long block can be read by itself: its last item, row, quoted paragraph or line of code. What comes before can
 * only be added to from there on.
 */
export type OpenEnd = {
  /** Where that end begins in the block's source, always at the beginning of a line. */
  at: number
  /** Lines that open what the end stands in. Read after them, it stands where it does in the whole block. */
  opening: string
  /** How many elements around the end were there before it. */
  depth: number
}

/** Stands for what an item held before its end. No list, paragraph or mender takes it for a part of what follows. */
const STAND_IN = '___'
/** Where the item itself breaks into a paragraph, such a number is a word of it. Alone it would begin a list. */
const NUMBER_IN_ITEM = /^[ \t>]*(?:[-*+]|\d{1,9}[.)])[ \t]+\d{1,9}[.)][ \t]/
/** An end of more letters is worth being cut again within its last item. */
const SHORT_END = 400

/** The open end of a text that begins with a token and has nothing after it; nothing for a token that is read as a whole. */
export function openEndOf(token: Token, text: string): OpenEnd | undefined {
  // A block of code alone is read without a parser.
  if (token.type === 'code') return undefined
  const lines = text.split('\n')
  let found: OpenEnd | undefined
  let [opening, depth, line] = ['', 0, 0]
  for (let node: Token | undefined = token; node;) {
    const parts = partsOf(node, lines, line)
    if (!parts) return found
    opening += parts.opening
    depth += parts.levels
    // A line that is still being written may become anything.
    const last = parts.starts.findLastIndex((start) => start + 1 < lines.length)
    if (last < 0) return found
    line = parts.starts[last]
    const isShort = found && text.length - found.at < SHORT_END
    const breaksIn = hasText(lines[line - 1] ?? '') && NUMBER_IN_ITEM.test(lines[line])
    if (last > 0 && !isShort && !breaksIn) found = { at: lines.slice(0, line).join('\n').length + 1, opening, depth }
    if (last < parts.starts.length - 1) return found
    node = parts.inside?.[last]
  }
  return found
}

/** What a token is made of: the lines on which its parts start, and the lines and elements around them. */
type Parts = { starts: number[]; inside?: Token[]; opening: string; levels: number }

function partsOf(token: Token, lines: string[], line: number): Parts | undefined {
  const [first] = token.raw.split('\n', 1)
  if (!lines[line].endsWith(first)) return undefined
  // Of what stands before the token on its line, lists are opened by lines of their own, and the marks of quotes are kept.
  const marks = lines[line].slice(0, lines[line].length - first.length).replace(/[^>\t]/g, ' ')
  if (isOf('list', token)) return { ...startsOf(token.items, line), opening: '', levels: 1 }
  if (isOf('blockquote', token)) return { ...startsOf(token.tokens, line), opening: '', levels: 1 }
  if (isOf('list_item', token)) {
    const [, mark, gap = ' '] = /^( *(?:[-*+]|\d{1,9}[.)]))( {1,4}(?=\S))?/.exec(first) ?? []
    return mark === undefined ? undefined : { ...startsOf(token.tokens, line), opening: `${marks}${mark}${gap}${STAND_IN}\n`, levels: 1 }
  }
  if (isOf('table', token))
    return { starts: token.rows.map((_, row) => line + 2 + row), opening: `${marks}${first}\n${lines[line + 1]}\n`, levels: 2 }
  if (isOf('code', token) && /^ {0,3}[`~]/.test(first)) {
    // Empty lines at the ends of a part would be left out.
    const own = token.raw
      .trimEnd()
      .split('\n')
      .map((_, at) => line + at)
    const starts = own.slice(1).filter((at) => hasText(lines[at - 1]) && hasText(lines[at]))
    return { starts, opening: `${marks}${first}\n`, levels: 2 }
  }
  return undefined
}

const isOf = <Type extends keyof TokenTypes>(type: Type, token: Token): token is TokenTypes[Type] => token.type === type
type TokenTypes = {
  blockquote: Tokens.Blockquote
  code: Tokens.Code
  list: Tokens.List
  list_item: Tokens.ListItem
  table: Tokens.Table
}

const hasText = (line: string) => /[^\s>]/.test(line)

function startsOf(tokens: Token[], line: number): Pick<Parts, 'inside' | 'starts'> {
  const inside: Token[] = []
  const starts: number[] = []
  for (const token of tokens) {
    // The box of a task stands on the line of its words.
    if (token.type !== 'space' && token.type !== 'checkbox') {
      inside.push(token)
      starts.push(line)
    }
    line += token.raw.split('\n').length - 1
  }
  return { inside, starts }
}
