import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { escapeMarkup } from '@tesselwick/shared/escape-markup.ts'
import { oneLine } from '@tesselwick/shared/one-line.ts'

// Inserts text from elsewhere into a Markdown document, such as titles, commands, thoughts and page names, so that it always shows as plain
// words.

/** Shortens a text, and marks where something is missing. */
export function clip(text: string, length: number): string {
  return text.length > length ? `${startOfText(text, length).trimEnd()}…` : text
}
export const clipLine = (text: string, length: number): string => clip(oneLine(text), length)

const MARKS = /\\(?=[!-/:-@[-`{-~]|$)|[`*[\]|]|<(?!\s|$)|(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}])|~(?!\/)|&(?=#?\w{1,40};)/gu
/** Characters that would start a heading, a list, a quote, a line or an underline. */
const BLOCK_START = /^(?:[-+](?=[\s-]|$)|[=>]|#(?=#{0,5}(?:\s|$))|:(?=-))/

/** Escapes a text so that it shows as plain words, even at the start of a line. */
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

/** Creates a code block that its text can't end. */
export function fenced(info: string, text: string): string {
  const fence = '`'.repeat(Math.max(3, longestRun(text) + 1))
  return `${fence}${info}\n${text.toWellFormed()}\n${fence}`
}

function longestRun(text: string): number {
  let longest = 0
  for (const [run] of text.matchAll(/`+/g)) longest = Math.max(longest, run.length)
  return longest
}

/** Formats plain text as a quote. `lead` is Markdown to put before the first line. */
export function quote(text: string, lead = ''): string {
  const lines = text
    .trim()
    .split(/\r\n?|\n/)
    .map(words)
  if (lead) lines[0] = `${lead} ${lines[0]}`
  return lines.map((line, at) => (line ? `> ${line}${lines[at + 1] ? '  ' : ''}` : '>')).join('\n')
}

export const html = (text: string): string => escapeMarkup(oneLine(text))

/** `href` must come from `pageHref` or `fileHref`, whose results can't end the link. */
export const link = (label: string, href: string): string => `[${words(label)}](${href})`
export const picture = (label: string, href: string): string => `!${link(label, href)}`

const encoded = (text: string) => text.replace(/[()\\]/g, (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`)

/** Returns a web address for use in a link, or undefined if it isn't a web page's. */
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
