import type { Token, Tokens } from 'marked'

/**
 * Where the end of a long block can be parsed separately. It is the last item, row, quoted paragraph or line of code. New text can only
 * change the block from there on.
 */
export type OpenEnd = {
  /** The start of that end in the block's source, always at the start of a line. */
  at: number
  /** Lines that open the elements around the end. Parsed after them, the end is in the same place as in the whole block. */
  opening: string
  /** The number of elements around the end that already existed before it. */
  depth: number
}

/**
 * Replaces the earlier content of an item. Neither a list, a paragraph nor the repair of open markup mistakes it for part of the following
 * text.
 */
const STAND_IN = '___'
/** Such a number is part of the item's paragraph. Parsed separately, it would start a list. */
const NUMBER_IN_ITEM = /^[ \t>]*(?:[-*+]|\d{1,9}[.)])[ \t]+\d{1,9}[.)][ \t]/
/** A longer end is split again within its last item. */
const SHORT_END = 400

/** The open end of a text that consists of one token. Undefined if the token can only be parsed as a whole. */
export function openEndOf(token: Token, text: string): OpenEnd | undefined {
  // A plain code block doesn't need the parser.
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

/** The parts of a token: the lines on which they start, and the lines and elements around them. */
type Parts = { starts: number[]; inside?: Token[]; opening: string; levels: number }

function partsOf(token: Token, lines: string[], line: number): Parts | undefined {
  const [first] = token.raw.split('\n', 1)
  if (!lines[line].endsWith(first)) return undefined
  // Keep only the quote markers before the token on its line, because lists are opened by separate lines.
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
    // Empty lines at the ends of a part would be lost.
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
    // A task's checkbox is on the same line as its text.
    if (token.type !== 'space' && token.type !== 'checkbox') {
      inside.push(token)
      starts.push(line)
    }
    line += token.raw.split('\n').length - 1
  }
  return { inside, starts }
}
