import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import { endsFence } from '@tesselwick/shared/code-fences.ts'
import type { Nodes, RootContent } from 'mdast'
import remarkParse from 'remark-parse'
import { unified } from 'unified'
import type { Pause } from '../../base/pauses.ts'
import { fenced } from './markdown-text.ts'

/**
 * A message's own Markdown, kept from reaching past its end or from speaking as somebody else. A reply
 * that was cut off may leave a code block or a fold open, which would take in all that follows; and a
 * heading that reads like one of the document's would put words into another's mouth. What it defines for
 * links holds in the whole document too, so a definition that other messages would follow (`shared`) stays words.
 */
export function selfContained(text: string, shared: ReadonlySet<string> = new Set()): string {
  const { isSure, open, safe } = scan(text, shared)
  if (isSure) return open ? `${safe}\n${open}` : safe
  return text.length > LONGEST_PARSED ? fenced('markdown', text) : closed(safe)
}

/** Parsing takes milliseconds for each ten thousand characters. Few messages need it, and none this long. */
const LONGEST_PARSED = 100_000

type Scan = {
  /** The text with a backslash before what makes such headings. */
  safe: string
  /** What ends the block that the text leaves open. */
  open: string
  /** False where lists and tags around a block decide whether it is one. */
  isSure: boolean
}

const LIST_ITEM = /^\s*(?:[-+*]|\d{1,9}[.)])(?:\s|$)/
const BLOCK = /^( {0,3})(?:(`{3,})[^`]*$|(~{3,})|<)/
const RAW_TAG_END = /<\/(?:script|pre|style|textarea)>/i

/** Elements that may hide what stands in them. */
const TAKES_IN =
  /<(\/?)(details|dialog|div|iframe|noscript|object|script|section|select|style|summary|svg|table|template|textarea|title|video)\b/gi

/** Goes through the lines once. Only blocks that may hold blank lines can reach past a message's end. */
function scan(text: string, shared: ReadonlySet<string>): Scan {
  let fence = ''
  /** How far the lines of a fence stand in that may belong to a list. As long as all do, both readings agree. */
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

/** A link's or a footnote's definition, which may stand in a quote or a list. */
const DEFINITION = /^(?: {0,3}(?:>|[-+*]|\d{1,9}[.)]))* {0,3}\[([^[\]]+)\]:/
const labelOf = (written: string) => written.trim().replace(/\s+/g, ' ').toLowerCase()

/** The labels in brackets that more than one of the texts hold. */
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

/** What ends a block that begins with a tag; nothing for those that end at the next blank line. */
function endOfTag(line: string): { by: string; pattern: RegExp } | undefined {
  const source = line.trimStart()
  const raw = /^<(script|pre|style|textarea)(?=[\s>]|$)/i.exec(source)
  if (raw) return { by: `</${raw[1]}>`, pattern: RAW_TAG_END }
  if (source.startsWith('<!--')) return { by: '-->', pattern: /-->/ }
  if (source.startsWith('<?')) return { by: '?>', pattern: /\?>/ }
  if (source.startsWith('<![CDATA[')) return { by: ']]>', pattern: /\]\]>/ }
  return /^<![a-z]/i.test(source) ? { by: '>', pattern: />/ } : undefined
}

/** Who speaks at what time, and the day. */
const SPEAKER = new RegExp(`^(?:you|${APP_NAME})at\\d`, 'i')
const DAY = /^[a-z]+day\d{1,2}[a-z]+\d{4}$/i
const LONGEST_OWN_HEADING = 300
const inlineParser = unified().use(remarkParse)

/** Whether a heading reads like one of the document's, however it is spelled or emphasised. */
function isOwnHeading(depth: number, source: string): boolean {
  if ((depth !== 2 && depth !== 3) || source.length > LONGEST_OWN_HEADING) return false
  const words = /[&*<[\\_`]/.test(source) ? wordsIn(inlineParser.parse(source)) : source
  return (depth === 3 ? SPEAKER : DAY).test(words.replace(/[^\p{L}\p{N}]/gu, ''))
}

const wordsIn = (node: Nodes): string => ('children' in node ? node.children.map(wordsIn).join('') : 'value' in node ? node.value : '')

/** Put after a text: it is a paragraph of its own unless something is still open. */
const PROBE = 'x'
/** Blocks are all that matters here. */
const INLINE = `attention autolink characterEscape characterReference codeText hardBreakEscape htmlText labelEnd labelStartImage
  labelStartLink`.split(/\s+/)
const blockParser = unified()
  .data('micromarkExtensions', [{ disable: { null: INLINE } }])
  .use(remarkParse)

/** The text with everything ended that it leaves open. */
function closed(text: string): string {
  const { children } = blockParser.parse(`${text}\n\n${PROBE}`)
  const last = children.at(-1)
  const source = text.slice(last?.position?.start.offset)
  const open = last?.type === 'code' ? (/^ {0,3}(`+|~+)/.exec(source)?.[1] ?? '') : last?.type === 'html' ? endOfTag(source)?.by : ''
  return [open ? `${text}\n${open}` : text, ...endTags(children)].join('\n\n')
}

/**
 * The end tags of what is left open. One too many shows as nothing, so words that may be code or a comment count
 * where they open a tag, and not where they close one.
 */
function endTags(blocks: readonly RootContent[]): string[] {
  const open: string[] = []
  let isComment = false
  const read = (block: RootContent) => {
    if ('children' in block) block.children.forEach(read)
    else if (block.type === 'text' || block.type === 'html') {
      const isMarkup = block.type === 'html' && !/<[!?]/.test(block.value)
      // In the middle of a block of tags, a comment ends with neither the block nor a blank line.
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
