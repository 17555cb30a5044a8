import { startOfText } from '@tesselwick/shared/cut-text.ts'

// Outside text put into a Markdown document: titles, commands, thoughts and page names stay words, whatever they hold.

/** All on one line, and free of halves of characters. */
export const oneLine = (text: string): string => text.toWellFormed().replace(/\s+/g, ' ').trim()

/** A text cut to a length, with a mark where something is missing. */
export function clip(text: string, length: number): string {
  return text.length > length ? `${startOfText(text, length).trimEnd()}…` : text
}
export const clipLine = (text: string, length: number): string => clip(oneLine(text), length)

const MARKS = /\\(?=[!-/:-@[-`{-~]|$)|[`*[\]|]|<(?!\s|$)|(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}])|~(?!\/)|&(?=#?\w{1,40};)/gu
/** What would begin a heading, a list, a quote, a rule or an underline. */
const BLOCK_START = /^(?:[-+](?=[\s-]|$)|[=>]|#(?=#{0,5}(?:\s|$))|:(?=-))/

/** A text as words of a line, safe at the start of one too. */
export function words(text: string): string {
  return oneLine(text)
    .replace(MARKS, String.raw`\$&`)
    .replace(BLOCK_START, String.raw`\$&`)
    .replace(/^(\d{1,9})(?=[.)](?:\s|$))/, '$1\\')
}

export function code(text: string): string {
  const line = oneLine(text)
  const ticks = '`'.repeat(longestRun(line) + 1)
  const pad = /^`|`$/.test(line) ? ' ' : ''
  return line && `${ticks}${pad}${line}${pad}${ticks}`
}

/** A block of code that nothing in it can end. */
export function fenced(info: string, text: string): string {
  const fence = '`'.repeat(Math.max(3, longestRun(text) + 1))
  return `${fence}${info}\n${text.toWellFormed()}\n${fence}`
}

function longestRun(text: string): number {
  let longest = 0
  for (const [run] of text.matchAll(/`+/g)) longest = Math.max(longest, run.length)
  return longest
}

/** Lines of plain words as a quote. `lead` is Markdown that stands before the first. */
export function quote(text: string, lead = ''): string {
  const lines = text
    .trim()
    .split(/\r\n?|\n/)
    .map(words)
  if (lead) lines[0] = `${lead} ${lines[0]}`
  return lines.map((line, at) => (line ? `> ${line}${lines[at + 1] ? '  ' : ''}` : '>')).join('\n')
}

export const html = (text: string): string => oneLine(text).replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

/** `href` is an address from `pageHref` or `fileHref`, which hold nothing that could end it. */
export const link = (label: string, href: string): string => `[${words(label)}](${href})`
export const picture = (label: string, href: string): string => `!${link(label, href)}`

const encoded = (text: string) => text.replace(/[()\\]/g, (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`)

/** A web address as a link's target; nothing for an address that names no page of the web. */
export function pageHref(address: string): string | undefined {
  const url = URL.parse(address)
  if (!url?.host || !/^https?:$/.test(url.protocol)) return undefined
  return encoded(url.href).replace(/&(?=#?\w{1,40};)/g, '&amp;')
}

export const pathHref = (path: string): string =>
  path
    .toWellFormed()
    .split('/')
    .map((name) => encoded(encodeURIComponent(name)))
    .join('/')
