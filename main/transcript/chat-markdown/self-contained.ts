import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import { endsFence } from '@tesselwick/shared/code-fences.ts'
import type { Nodes, RootContent } from 'mdast'
import remarkParse from 'remark-parse'
import { unified } from 'unified'
import type { Pause } from '../../base/pauses.ts'
import { fenced } from './markdown-text.ts'

/**
 * Keeps a message's Markdown from affecting the text after it or from looking like somebody else's words. A reply that was cut off may
 * leave a code block or a fold open, which would swallow everything that follows. A heading that looks like the document's own would put
 * words into another's mouth. Link definitions apply to the whole document, so those that other messages use (`shared`) are escaped.
 */
export function selfContained(text: string, shared: ReadonlySet<string> = new Set()): string {
  const { isSure, open, safe } = scan(text, shared)
  if (isSure) return open ? `${safe}\n${open}` : safe
  return text.length > LONGEST_PARSED ? fenced('markdown', text) : closed(safe)
}

/**
 * Longer texts aren't parsed, because that takes milliseconds for every ten thousand characters. Few messages need parsing at all, and none
 * this long.
 */
const LONGEST_PARSED = 100_000

type Scan = {
  /** The text, with such headings escaped. */
  safe: string
  /** Closes the block that the text leaves open. */
  open: string
  /** False if surrounding lists or tags make it unclear what is a block. */
  isSure: boolean
}

const LIST_ITEM = /^\s*(?:[-+*]|\d{1,9}[.)])(?:\s|$)/
const BLOCK = /^( {0,3})(?:(`{3,})[^`]*$|(~{3,})|<)/
const RAW_TAG_END = /<\/(?:script|pre|style|textarea)>/i

/** Elements that may hide their contents. */
const TAKES_IN =
  /<(\/?)(details|dialog|div|iframe|noscript|object|script|section|select|style|summary|svg|table|template|textarea|title|video)\b/gi

/** Scans the lines once. Only blocks that may contain blank lines can extend past the end of a message. */
function scan(text: string, shared: ReadonlySet<string>): Scan {
  let fence = ''
  /** How far the fence's lines are indented, if they may belong to a list. As long as all are, both interpretations agree. */
  let margin = 0
  let end: { by: string; pattern: RegExp } | undefined
  let isSure = text.search(TAKES_IN) < 0 && !text.includes('<!--')
  let isInTag = false
  let hasList = false
  let paragraph = ''
  const lines = text.split('\n').map((line) => {
    if (fence) {
      if (margin && /\S/.test(line) && line.search(/[^ ]/) < margin) isSure = false
      if (/^ {0,3}\S/.test(line) && endsFence(line, fence)) fence = ''
      return line
    }
    if (end) {
      if (end.pattern.test(line)) end = undefined
      return line
    }
    if (!/\S/.test(line)) {
      isInTag = false
      paragraph = ''
      return line
    }
    const block = BLOCK.exec(line)
    if (block) {
      fence = block[2] ?? block[3] ?? ''
      margin = hasList && block[1].length > 1 ? block[1].length : 0
      if (isInTag || (margin && !fence)) isSure = false
      end = fence ? undefined : endOfTag(line)
      isInTag = !fence && !end
      if (end?.pattern.test(line.slice(line.indexOf('<') + 2))) end = undefined
      paragraph = ''
      return line
    }
    hasList ||= LIST_ITEM.test(line)
    const heading = /^ {0,3}(#{1,6})[ \t]/.exec(line)
    const isUnderline = /^ {0,3}-+\s*$/.test(line)
    const isOurs = heading ? isOwnHeading(heading[1].length, line) : isUnderline && isOwnHeading(2, paragraph)
    paragraph = heading || isUnderline ? '' : `${paragraph.slice(0, LONGEST_OWN_HEADING)} ${line.slice(0, LONGEST_OWN_HEADING)}`
    if (isOurs) return line.replace(/[#-]/, String.raw`\$&`)
    const defined = !isInTag && DEFINITION.exec(line)
    return defined && shared.has(labelOf(defined[1])) ? line.replace('[', String.raw`\[`) : line
  })
  return { safe: lines.join('\n'), open: fence || (end?.by ?? ''), isSure: isSure && !(fence && margin) }
}

/** The definition of a link or a footnote, which may be inside a quote or a list. */
const DEFINITION = /^(?: {0,3}(?:>|[-+*]|\d{1,9}[.)]))* {0,3}\[([^[\]]+)\]:/
const labelOf = (written: string) => written.trim().replace(/\s+/g, ' ').toLowerCase()

/** Returns the labels in brackets that occur in more than one of the texts. */
export async function sharedLabels(texts: readonly string[], pause: Pause): Promise<Set<string>> {
  const known = new Set<string>()
  const shared = new Set<string>()
  for (const text of texts) {
    const own = new Set(Array.from(text.matchAll(/\[([^[\]]+)\]/g), ([, label]) => labelOf(label)))
    for (const label of own) (known.has(label) ? shared : known).add(label)
    await pause()
  }
  return shared
}

/** Returns what ends a block that begins with a tag. Returns nothing for a block that ends at the next blank line. */
function endOfTag(line: string): { by: string; pattern: RegExp } | undefined {
  const source = line.trimStart()
  const raw = /^<(script|pre|style|textarea)(?=[\s>]|$)/i.exec(source)
  if (raw) return { by: `</${raw[1]}>`, pattern: RAW_TAG_END }
  if (source.startsWith('<!--')) return { by: '-->', pattern: /-->/ }
  if (source.startsWith('<?')) return { by: '?>', pattern: /\?>/ }
  if (source.startsWith('<![CDATA[')) return { by: ']]>', pattern: /\]\]>/ }
  return /^<![a-z]/i.test(source) ? { by: '>', pattern: />/ } : undefined
}

/** Headings that name the speaker and time, and those that name the day. */
const SPEAKER = new RegExp(`^(?:you|${APP_NAME})at\\d`, 'i')
const DAY = /^[a-z]+day\d{1,2}[a-z]+\d{4}$/i
const LONGEST_OWN_HEADING = 300
const inlineParser = unified().use(remarkParse)

/** Whether a heading looks like one of the document's own, however it is written or emphasized. */
function isOwnHeading(depth: number, source: string): boolean {
  if ((depth !== 2 && depth !== 3) || source.length > LONGEST_OWN_HEADING) return false
  const words = /[&*<[\\_`]/.test(source) ? wordsIn(inlineParser.parse(source)) : source
  return (depth === 3 ? SPEAKER : DAY).test(words.replace(/[^\p{L}\p{N}]/gu, ''))
}

const wordsIn = (node: Nodes): string => ('children' in node ? node.children.map(wordsIn).join('') : 'value' in node ? node.value : '')

/** Appended to a text. It becomes a separate paragraph unless something is still open. */
const PROBE = 'x'
/** Inline Markdown isn't parsed, because only blocks matter here. */
const INLINE = `attention autolink characterEscape characterReference codeText hardBreakEscape htmlText labelEnd labelStartImage
  labelStartLink`.split(/\s+/)
const blockParser = unified()
  .data('micromarkExtensions', [{ disable: { null: INLINE } }])
  .use(remarkParse)

/** Closes everything that the text leaves open. */
function closed(text: string): string {
  const { children } = blockParser.parse(`${text}\n\n${PROBE}`)
  const last = children.at(-1)
  const source = text.slice(last?.position?.start.offset)
  const open = last?.type === 'code' ? (/^ {0,3}(`+|~+)/.exec(source)?.[1] ?? '') : last?.type === 'html' ? endOfTag(source)?.by : ''
  return [open ? `${text}\n${open}` : text, ...endTags(children)].join('\n\n')
}

/**
 * Returns end tags for whatever is still open. Extra end tags are invisible. So text that may be code or a comment counts if it opens a
 * tag, but not if it closes one.
 */
function endTags(blocks: readonly RootContent[]): string[] {
  const open: string[] = []
  let isComment = false
  const read = (block: RootContent) => {
    if ('children' in block) block.children.forEach(read)
    else if (block.type === 'text' || block.type === 'html') {
      const isMarkup = block.type === 'html' && !/<[!?]/.test(block.value)
      // A comment that starts inside an HTML block continues after that block and after blank lines.
      if (block.type === 'html' && /<!--|-->/.test(block.value)) {
        isComment = block.value.lastIndexOf('<!--') > block.value.lastIndexOf('-->')
      }
      for (const [, closing, name] of block.value.matchAll(TAKES_IN)) {
        const tag = name.toLowerCase()
        const at = closing ? open.lastIndexOf(tag) : -1
        if (!closing) open.push(tag)
        else if (isMarkup && at >= 0) open.splice(at, 1)
      }
    }
  }
  blocks.forEach(read)
  return [...(isComment ? ['<!-- -->'] : []), ...open.toReversed().map((name) => `</${name}>`)]
}
