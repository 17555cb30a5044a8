/*
 * Turns the first 16 KiB of a file into markup and puts it on a sheet. `documentOf` reads the head
 * once and then chooses by kind: Markdown goes through a parser and a writer with its front matter
 * as a panel, delimited data becomes a table, and text and code are cut to their first lines.
 * Whether the file goes on beyond the head matters for tables, whose last record may be torn.
 * Input that can't be parsed as JSON or YAML is shown as written instead of failing.
 */
import { readBounded } from '@tesselwick/shared/bounded-markup.ts'
import { escapeMarkup } from '@tesselwick/shared/escape-markup.ts'
import { extensionOf } from '@tesselwick/shared/file-extensions.ts'
import { listIndent } from '@tesselwick/shared/markdown/item-numbers.ts'
import { MARKDOWN_SYNTAX } from '@tesselwick/shared/markdown/syntax.ts'
import { splitFrontMatter } from '@tesselwick/shared/split-front-matter.ts'
import type { Element } from 'hast'
import type { List } from 'mdast'
import rehypeStringify from 'rehype-stringify'
import remarkParse from 'remark-parse'
import remarkRehype, { defaultHandlers } from 'remark-rehype'
import { unified } from 'unified'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { parse } from 'yaml'
import { delimiterOf } from '../../../../src/shared/delimited-text/delimiter-of.ts'
import { parseCsv, tableRecords } from '../../../../src/shared/delimited-text/parse-csv.ts'
import { textToShow } from '../../../../src/shared/file-text.ts'
import type { RenderedKind } from '../../../../src/shared/rendered-kinds.ts'
import { highlightLines } from '../../../../src/shared/syntax-highlight.ts'
import type { Disk } from '../../disk/disk.ts'
import { readStart } from './page-files.ts'
import type { PictureTheme } from './render-picture.ts'
import { plainCode, sheet } from './sheet.ts'

/** Several times what fits on a sheet, and still quick to read. */
const READ_BYTES = 16 * 1024
/**
 * Also the limit for plain text. Further lines are dropped before highlighting, so they cost
 * nothing there.
 */
const CODE_LINES = 80
/**
 * A single line beyond this length turns highlighting off for the whole sheet.
 */
const HIGHLIGHT_LINE_MAX = 1000
const JSON_PRETTY_MAX = 512 * 1024

type Services = { disk: Disk }

/** The beginning of a file as an HTML document that looks as in the windows. It runs no scripts and loads nothing. */
export async function documentOf(
  hostPath: string,
  kind: Exclude<RenderedKind, 'page' | 'picture'>,
  theme: PictureTheme,
  services: Services,
): Promise<string> {
  const { cut, text } = await readHead(hostPath, services)
  const extension = extensionOf(hostPath)
  switch (kind) {
    case 'markdown': {
      // Split off first, or Markdown would read the `---` lines as rules or headings.
      const { body, fm } = splitFrontMatter(text)
      return sheet('markdown', frontMatterPanel(fm) + htmlOf(body), theme)
    }
    case 'table': {
      const table = parseCsv(text, delimiterOf(hostPath, text))
      const records = tableRecords(table).map((record) => table.values[record])
      // The head can end in the middle of a record. A last row that reads `Ghent;40` may really be
      // `Ghent;400`, so a cut file loses its last record, even one that happens to be whole.
      return sheet('table', tableOf(cut ? records.slice(0, -1) : records), theme)
    }
    case 'text':
      return sheet('text', escapeMarkup(firstLines(text)), theme)
    case 'code': {
      const code = firstLines(extension === 'json' ? await prettyJson(hostPath, text, services) : text)
      const isLong = code.split('\n').some((line) => line.length > HIGHLIGHT_LINE_MAX)
      const lines = isLong ? undefined : await highlightLines(code, extension)
      // Plain code serves both lines that are too long and a highlighter that returns nothing.
      return sheet('code', lines?.join('\n') ?? plainCode(code), theme)
    }
  }
}

async function readHead(hostPath: string, services: Services): Promise<{ cut: boolean; text: string }> {
  const { bytes, cut } = await readStart(hostPath, READ_BYTES, services)
  return { cut, text: textToShow(bytes, cut) }
}

/**
 * The split also turns Windows line ends into `\n`.
 */
const firstLines = (text: string) =>
  text
    .split(/\r?\n/, CODE_LINES)
    .join('\n')
    // The byte order mark isn't part of the text.
    .replace(/^\uFEFF/, '')

/** Formats JSON that is written on one line. Other JSON stays as it is. */
async function prettyJson(hostPath: string, head: string, services: Services): Promise<string> {
  // Two line breaks are enough to count as formatted. `{"a":1}` with a final line break gives two
  // parts and goes on; an object spread over three lines gives three and is returned.
  if (head.split('\n', 3).length > 2) return head
  // Read again with a higher limit, because the head may stop inside the value and half a value
  // can't be parsed.
  const { bytes, cut } = await readStart(hostPath, JSON_PRETTY_MAX, services)
  if (cut) return head
  try {
    // The decoder drops a byte order mark, which `JSON.parse` would refuse.
    return JSON.stringify(unwrapped(JSON.parse(new TextDecoder().decode(bytes))), undefined, 2)
  } catch {
    return head // The file isn't valid JSON, whatever its name says.
  }
}

/** Some programs store JSON inside a JSON string. */
function unwrapped(value: unknown): unknown {
  // Opens one layer only: a string inside the inner JSON stays a string.
  if (typeof value !== 'string') return value
  try {
    return JSON.parse(value)
  } catch {
    return value // The value is plain text.
  }
}

const parser = unified().use(remarkParse).use(MARKDOWN_SYNTAX).freeze()
/**
 * Both steps need `allowDangerousHtml`: the first keeps HTML written in the Markdown, the second
 * writes it out unescaped. The sheet's policy then keeps its scripts from running.
 */
const writer = unified()
  .use(remarkRehype, { allowDangerousHtml: true, handlers: { list: indentedList } })
  .use(rehypeStringify, { allowDangerousHtml: true })
  .freeze()

/**
 * Makes room for wide numbers. Items numbered 28 and 5 give `calc(0.85em + 2ch)`, enough for two
 * digits. Unordered lists keep the indent of the style sheet.
 */
function indentedList(state: State, node: List): Element {
  const list = defaultHandlers.list(state, node)
  const items = list.children.filter((child) => child.type === 'element')
  const indent = node.ordered && listIndent(items.map(({ properties }) => Number(properties.value)))
  if (indent) list.properties.style = `padding-inline-start:${indent}`
  return list
}
type State = Parameters<typeof defaultHandlers.list>[0]

function htmlOf(markdown: string): string {
  const tree = readBounded(markdown, (text) => parser.parse(text))
  // `runSync` throws if a plugin works asynchronously, so plugins added to the writer must be
  // synchronous.
  return writer.stringify(writer.runSync(tree))
}

/** The keys that may hold a document's title, in order of preference. */
const TITLE_KEYS = ['title', 'name'] as const

/** Front matter as a window first shows it: folded into one line with the title. */
function frontMatterPanel(fm: string): string {
  // Removes the opening and closing marker lines: `---`, `- one`, `---` leaves `- one`. With
  // nothing between the markers the result is empty and no panel is drawn.
  const source = fm.replace(/^\uFEFF?---.*\n/, '').replace(/(?:^|\n)---[ \t]*(?:\r?\n)?$/, '')
  if (!source.trim()) return ''
  const read = readYaml(source)
  if (read === null) return ''
  // A list, a single value or source that came back unread has no keys to count, so it is shown as
  // code.
  if (!isRecord(read)) return plainCode(source)
  const count = Object.keys(read).length
  const words = count === 1 ? '1 property' : `${count} properties`
  const title = escapeMarkup(frontMatterTitle(read) ?? 'Properties')
  return `<div class="front-matter"><span class="caret"></span><span class="title">${title}</span><span class="count">${words}</span></div>`
}

function frontMatterTitle(read: Record<string, unknown>): string | undefined {
  const titles = TITLE_KEYS.map((key) => read[key])
  // Blank or non-text values are passed over: with `title: "  "` and `name: Plan` the title is
  // `Plan`.
  return titles.find((title): title is string => typeof title === 'string' && title.trim() !== '')
}

function readYaml(source: string): unknown {
  try {
    return parse(source, { logLevel: 'silent' })
  } catch {
    // The returned string isn't a record, which makes `frontMatterPanel` show it as code.
    return source
  }
}

const TABLE_ROWS = 40
const TABLE_COLUMNS = 12

/** The first rows of delimited data as a table. The first record is the header. */
function tableOf(records: readonly (readonly string[])[]): string {
  const [header = [], ...rest] = records
  const rows = rest.slice(0, TABLE_ROWS)
  // The longest shown row sets the width, up to the limit. A header of two cells above a row of
  // three gives three columns, and shorter rows are filled with empty cells.
  const width = Math.min(TABLE_COLUMNS, Math.max(header.length, ...rows.map((row) => row.length)))
  // Judged by the shown body rows alone, so the header cell is aligned with its numbers.
  const columns = Array.from({ length: width }, (_, at) => ({ at, isNumeric: isNumeric(rows.map((row) => row[at] ?? '')) }))
  const rowOf = (cells: readonly string[], tag: 'th' | 'td') =>
    `<tr>${columns.map(({ at, isNumeric }) => `<${tag}${isNumeric ? ' class="num"' : ''}>${escapeMarkup(cells[at] ?? '')}</${tag}>`).join('')}</tr>`
  return `<table><thead>${rowOf(header, 'th')}</thead><tbody>${rows.map((row) => rowOf(row, 'td')).join('')}</tbody></table>`
}

/**
 * Empty cells don't count, but a column of nothing else isn't numeric. Blank cells are ruled out
 * by hand, because `Number(' ')` is 0.
 */
function isNumeric(values: string[]): boolean {
  const given = values.filter((value) => value !== '')
  return given.length > 0 && given.every((value) => value.trim() !== '' && Number.isFinite(Number(value)))
}
