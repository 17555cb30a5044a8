import { LINK_ENDS } from '../markdown/link-ends.ts'
import { splitBy, type TextSegment } from './split-by.ts'

/** `written` is the link exactly as it stands in the line, for callers that keep it as text. */
type LinkSegment = { kind: 'link'; label: string; href: string; written: string }

// A backslash escapes the next character. An address may contain balanced parentheses.
const MARKDOWN_LINK = String.raw`\[((?:\\.|[^\\[\]])+)\]\(((?:\\.|[^\s()\\]|\((?:\\.|[^\s()\\])*\))+)\)`
// Chinese and Japanese have no blank before it.
const BARE_ADDRESS = String.raw`(?<![a-z\d_])(?:https?:\/\/|www\.)[^\s<>"\x60${LINK_ENDS}]+`
const MARKDOWN_LINK_PATTERN = new RegExp(MARKDOWN_LINK, 'gu')
const LINK_PATTERN = new RegExp(`${MARKDOWN_LINK}|${BARE_ADDRESS}`, 'giu')

/** Writes a Markdown link that `splitMarkdownLinks` reads back unchanged. */
export function markdownLinkText(label: string, href: string): string {
  const address = href.replace(/\s/g, encodeURIComponent).replace(/[\\()]/g, String.raw`\$&`)
  return `[${label.replace(/[\\[\]]/g, String.raw`\$&`)}](${address})`
}

/** Splits a line into its Markdown links and the text between them. */
export function splitMarkdownLinks(line: string): (TextSegment | LinkSegment)[] {
  return splitBy(line, MARKDOWN_LINK_PATTERN, readMarkdownLink)
}

/** Splits a line at its Markdown links and at bare addresses, which are their own label. */
export function splitLinks(line: string): (TextSegment | LinkSegment)[] {
  const segments: (TextSegment | LinkSegment)[] = []
  let text = ''
  const flush = () => {
    if (text) segments.push({ kind: 'text', text })
    text = ''
  }
  for (const segment of splitBy(line, LINK_PATTERN, (match) =>
    match[1] === undefined ? readAddress(match[0]) : readMarkdownLink(match),
  )) {
    if (segment.kind === 'text') {
      text += segment.text
      continue
    }
    flush()
    const { rest, ...link } = { rest: '', ...segment }
    segments.push(link)
    text = rest
  }
  flush()
  return segments
}

/** Whether an address is a web page. Only such addresses become links in a prompt. */
export function isWebPage(href: string): boolean {
  const url = URL.parse(href)
  return (url?.protocol === 'http:' || url?.protocol === 'https:') && url.hostname !== ''
}

function readMarkdownLink(match: RegExpExecArray): LinkSegment {
  const unescaped = (text: string) => text.replace(/\\([\\[\]()])/g, '$1')
  return { kind: 'link', label: unescaped(match[1]), href: unescaped(match[2]), written: match[0] }
}

/** Separates an address from punctuation that belongs to the sentence around it, which is returned as `rest`. */
function readAddress(found: string): (LinkSegment & { rest: string }) | undefined {
  let end = found.length
  let unclosed = 0
  for (const character of found) unclosed += character === '(' ? 1 : character === ')' ? -1 : 0
  for (; end > 0; end--) {
    const last = found[end - 1]
    if (last === ')' && unclosed < 0) unclosed++
    else if (!/[.,;:!?'’\]}*_~]/.test(last)) break
  }
  const written = found.slice(0, end)
  const href = /^www\./i.test(written) ? `https://${written}` : written
  return isWebPage(href) ? { kind: 'link', label: written, href, written, rest: found.slice(end) } : undefined
}
