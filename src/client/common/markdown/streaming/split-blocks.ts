import { Lexer, type Token } from 'marked'
import { boundMarkup } from '@tesselwick/shared/bounded-markup.ts'
import { splitFrontMatter } from '@tesselwick/shared/split-front-matter.ts'
import { sanitizeSchema } from '../pipeline/sanitize-schema.ts'
import { cutParagraph } from './long-paragraphs.ts'
import { openEndOf, type OpenEnd } from './open-end.ts'

/** A block as written. A long one has an `end` from which parsing can continue. */
export type SourceBlock = { source: string; end?: OpenEnd; /** The block continues the paragraph before it. */ goesOn?: true }

/** The blocks of a text, and what is needed to continue from the point that no further text can change. */
export type BlockReading = { text: string; blocks: readonly SourceBlock[]; settled: Fold }

type Fold = {
  /** The length of the text that the blocks contain. */
  length: number
  blocks: readonly SourceBlock[]
  /** Set if the last block is only included up to its open end. */
  isOpen?: boolean
  /** HTML elements that are still open. */
  openTags: readonly string[]
  isAfterCode: boolean
}
const NOTHING: Fold = { length: 0, blocks: [], openTags: [], isAfterCode: false }

/** How far to look for the end of front matter. Without an end, it is only a horizontal line at the top. */
const MAX_FRONT_MATTER_LENGTH = 20_000
const FRONT_MATTER_OPENING = /^\uFEFF?---[ \t]*(?:\r?\n|$)/

/**
 * Splits a text into its top-level blocks, so that a growing text renders again only at its end. Joined together, the blocks are the whole
 * text. What one block needs from another, such as link definitions and footnotes, is handled in `references.ts`.
 */
export function readBlocks(text: string, before?: BlockReading, isGrowing = false): BlockReading {
  const from = before && text.startsWith(before.text) ? before.settled : NOTHING
  const start = from.length === 0 ? withFrontMatter(text) : from
  const tokens = lex(openingOf(start) + text.slice(start.length))
  const settledCount = from.length === 0 && mayBecomeFrontMatter(text, start) ? 0 : countSettled(tokens)
  const settled = settledCount ? takeTokens(start, tokens.slice(0, settledCount)) : from
  const rest = tokens.slice(settledCount)
  const whole = takeTokens(settledCount ? settled : start, rest)
  const open = isGrowing ? upToOpenEnd(settledCount ? settled : start, rest, text) : undefined
  if (!open) return { text, blocks: whole.blocks, settled }
  const last = { source: whole.blocks.at(-1)!.source, end: open.blocks.at(-1)!.end }
  return { text, blocks: [...whole.blocks.slice(0, -1), last], settled: open }
}

/** What must come before the rest of a text, so that it is parsed as in the whole text. */
const openingOf = ({ blocks, isOpen }: Fold): string => (isOpen && blocks.at(-1)?.end?.opening) || ''

/** Includes the part of the last block that no further text can change, if it is a kind of block that can get long. */
function upToOpenEnd(from: Fold, tokens: Token[], text: string): Fold | undefined {
  const [token, ...more] = tokens
  if (!token || more.some(({ type }) => type !== 'space') || from.openTags.length || text.includes('\r')) return undefined
  // If the text had to be changed before parsing, only its blocks are known.
  if (!('tokens' in token || 'items' in token || 'rows' in token)) return undefined
  const before = from.isOpen ? undefined : from.blocks.at(-1)
  if (before && goesOn(before.source, token.raw, from.isAfterCode)) return undefined
  const opening = openingOf(from)
  const end = openEndOf(token, tokens.map(({ raw }) => raw).join(''))
  if (!end || end.at <= opening.length) return undefined
  const length = from.length + end.at - opening.length
  const [blocks, begun] = from.isOpen ? [from.blocks.slice(0, -1), from.blocks.at(-1)!.source] : [from.blocks, '']
  const source = begun + text.slice(from.length, length)
  const block = { source, end: { ...end, at: source.length } }
  return { length, blocks: [...blocks, block], openTags: [], isAfterCode: false, isOpen: true }
}

/** Longer texts may contain code, which is faster to parse as a separate block. */
const MAX_PLAIN_LENGTH = 2000

/**
 * Whether a text contains no HTML, formula, definition or front matter. Such a text renders the same as a whole, and is then parsed only
 * once.
 */
export const isPlainAndShort = (text: string): boolean =>
  text !== '' && text.length <= MAX_PLAIN_LENGTH && !/<|\$\$|\]:|^\uFEFF?---/.test(text)

export const asOneBlock = (text: string): BlockReading => ({ text, blocks: [{ source: text }], settled: NOTHING })

function withFrontMatter(text: string): Fold {
  if (!FRONT_MATTER_OPENING.test(text)) return NOTHING
  const { fm } = splitFrontMatter(text.slice(0, MAX_FRONT_MATTER_LENGTH))
  return fm ? { ...NOTHING, length: fm.length, blocks: [{ source: fm }] } : NOTHING
}

const mayBecomeFrontMatter = (text: string, { length }: Fold) =>
  length === 0 && text.length < MAX_FRONT_MATTER_LENGTH && FRONT_MATTER_OPENING.test(text)

function lex(text: string): Token[] {
  // The lexer only knows line feeds, but the blocks must return the original text.
  const source = text.includes('\r') ? text.replace(/\r\n|\r/g, '\n') : text
  const bounded = boundMarkup(source)
  const tokens: Token[] = new Lexer({ gfm: true }).blockTokens(bounded, [])
  if (bounded === text) return tokens
  let at = 0
  return tokens.map(({ raw, type }) => {
    const begin = at
    for (let index = 0; index < raw.length; index++) at += text[at] === '\r' && text[at + 1] === '\n' ? 2 : 1
    return { type, raw: text.slice(begin, at) }
  })
}

/**
 * The number of tokens that no further text can change: all before the last one whose first line is complete. An incomplete line may still
 * belong to the block before it, as when "2" becomes "2. and".
 */
function countSettled(tokens: Token[]): number {
  let last = tokens.findLastIndex(({ type }) => type !== 'space')
  if (last < 0) return 0
  const rest = tokens.slice(last).map(({ raw }) => raw)
  if (!rest.join('').trimStart().includes('\n')) last = tokens.slice(0, last).findLastIndex(({ type }) => type !== 'space')
  return Math.max(0, last)
}

function takeTokens(from: Fold, tokens: Token[]): Fold {
  const blocks = [...from.blocks]
  let { isAfterCode, length, openTags } = from
  let opening = openingOf(from)
  let isOpen = from.isOpen ?? false
  for (const { raw: read, type } of tokens) {
    const raw = read.slice(opening.length)
    length += raw.length
    const last = blocks.at(-1)
    const tag = openTags.at(-1)
    // A block of Markdown ends an open paragraph by itself.
    const isInside = last !== undefined && tag !== undefined && (tag !== 'p' || type === 'html' || type === 'space')
    if (isInside) openTags = type === 'code' ? openTags : openTagsAfter(raw, openTags, tag)
    else if (type !== 'space') openTags = type === 'html' ? openedBy(raw) : []
    if (last !== undefined && (isOpen || isInside || type === 'space' || goesOn(last.source, raw, isAfterCode)))
      blocks[blocks.length - 1] = { ...last, source: last.source + raw }
    else {
      const [first, ...more] = type === 'paragraph' ? cutParagraph(raw) : [raw]
      blocks.push({ source: first }, ...more.map((source) => ({ source, goesOn: true as const })))
      if (type !== 'space') isAfterCode = type === 'code'
    }
    opening = ''
    isOpen = false
  }
  return { blocks, isAfterCode, length, openTags, isOpen }
}

/** Whether a block includes the next token: a display formula that isn't closed yet, or a footnote with several paragraphs. */
const goesOn = (block: string, next: string, isCode: boolean): boolean =>
  (!isCode && countDisplayMathMarkers(block) % 2 === 1) || (/^(?: {4}|\t)/.test(next) && /^ {0,3}\[\^[^\]\s]+\]:/.test(block))

function openTagsAfter(source: string, openTags: readonly string[], tag: string): readonly string[] {
  const stack = [...openTags, ...Array.from({ length: countTags(source, tag, 'opening') }, () => tag)]
  for (let left = countTags(source, tag, 'closing'); left > 0 && stack.at(-1) === tag; left--) stack.pop()
  return stack
}

/** Elements that are always empty. Otherwise an `<img>` would include the rest of the text in its block. */
const VOID = new Set(['br', 'hr', 'img', 'input'])
/** Elements that the sanitizer keeps. Of all others only the content stays, so it may be in any block. */
const DRAWN = new Set(sanitizeSchema.tagNames)
const OPENING_TAG = /<([a-z][a-z\d-]*)(?=[\s/>])/i
const COMMENT = /<!--[^]*?(?:-->|$)/g

function openedBy(html: string): string[] {
  const tag = OPENING_TAG.exec(html.replace(COMMENT, ''))?.[1].toLowerCase()
  if (!tag || VOID.has(tag) || !DRAWN.has(tag)) return []
  const open = countTags(html, tag, 'opening') - countTags(html, tag, 'closing')
  return Array.from({ length: Math.max(0, open) }, () => tag)
}

function countTags(source: string, tag: string, kind: 'opening' | 'closing'): number {
  const pattern = kind === 'closing' ? `</${tag}\\s*>` : `<${tag}(?=[\\s>])(?:"[^"]*"|'[^']*'|[^"'<>])*?(?<!/)>`
  return source.replace(COMMENT, '').match(new RegExp(pattern, 'gi'))?.length ?? 0
}

/** Counts the lines on which a display formula starts or ends. Dollar signs within a line don't count. */
const countDisplayMathMarkers = (block: string): number => block.match(/^ {0,3}\${2,}[^$\n]*$/gm)?.length ?? 0
