/** The style that a terminal was told to write in. `color` is a colour of the window's theme, or null for that of the surrounding text. */
type AnsiStyle = { readonly bold: boolean; readonly color: string | null }
type AnsiSegment = { readonly text: string; readonly style: AnsiStyle }
export type AnsiLine = readonly AnsiSegment[]

export const PLAIN_STYLE: AnsiStyle = { bold: false, color: null }

/** The eight terminal colours in tones that are readable in both themes. "White" and "black" use the text's own tones. */
const COLORS = [
  'var(--foreground)',
  'var(--destructive-ink)',
  'var(--success-ink)',
  'var(--warning-ink)',
  'var(--code-function)',
  'var(--code-keyword)',
  'var(--code-type)',
  'var(--soft-foreground)',
]
const ANSI_COLORS: ReadonlyMap<number, string> = new Map([
  ...COLORS.map((color, index) => [30 + index, color] as const),
  ...COLORS.map((color, index) => [90 + index, color] as const),
  [90, 'var(--muted-foreground)'],
])

const ESCAPE = '\u001b'
const MARKS = new RegExp(`\\n|${ESCAPE}\\[`, 'g')

/** Parses a terminal's text into styled lines. Codes that move the cursor or clear the screen are dropped. */
export function parseAnsi(text: string): AnsiLine[] {
  const lines: AnsiSegment[][] = [[]]
  let style = PLAIN_STYLE
  let from = 0
  const endSegment = (at: number) => {
    if (at > from) lines.at(-1)!.push({ style, text: text.slice(from, at) })
  }
  const marks = new RegExp(MARKS)
  for (let mark = marks.exec(text); mark; mark = marks.exec(text)) {
    endSegment(mark.index)
    from = marks.lastIndex
    if (mark[0] === '\n') {
      lines.push([])
      continue
    }
    const end = findSequenceEnd(text, from)
    if (end < 0) {
      from = text.length
      break
    }
    if (text[end] === 'm') style = applySgr(style, text.slice(from, end))
    from = marks.lastIndex = end + 1
  }
  endSegment(text.length)
  if (lines.length > 1 && !lines.at(-1)!.length) lines.pop()
  return lines
}

/** The index of the final character of the sequence that began before `from`, or -1 if the text ends first. */
function findSequenceEnd(text: string, from: number): number {
  for (let at = from; at < text.length; at++) {
    const code = text.charCodeAt(at)
    if (code >= 0x40 && code <= 0x7e) return at
  }
  return -1
}

/** Applies one list of style codes to a style. */
function applySgr(style: AnsiStyle, parameters: string): AnsiStyle {
  if (!parameters) return PLAIN_STYLE
  const codes = parameters.split(';').map((code) => (code ? Number(code) : Number.NaN))
  let next = style
  for (let at = 0; at < codes.length; at++) {
    const code = codes[at]!
    const color = ANSI_COLORS.get(code)
    if (code === 38 || code === 48) at += extendedColorSpan(codes[at + 1])
    else if (code === 0) next = PLAIN_STYLE
    else if (code === 1 || code === 22) next = { ...next, bold: code === 1 }
    else if (code === 39) next = { ...next, color: null }
    else if (color) next = { ...next, color }
  }
  return next
}

/** How many codes follow to name a colour other than the eight. */
const extendedColorSpan = (kind: number | undefined): number => (kind === 5 ? 2 : kind === 2 ? 4 : 0)

/** Returns what stays visible of text that returns to the start of its line and overwrites it, as a progress bar does. */
export function applyCarriageReturns(text: string): string {
  return text.includes('\r') ? text.split('\n').map(lastWritten).join('\n') : text
}

const SEQUENCE = new RegExp(`${ESCAPE}\\[[\\d;?]*[@-~]`, 'g')
const ERASE_LINE = `${ESCAPE}[2K`
const ERASE_REST = new RegExp(`${ESCAPE}\\[0?K`)

/** If a line was overwritten, keeps the last text and whatever earlier texts left beyond its end. */
function lastWritten(line: string): string {
  const writings = line.split('\r')
  let shown = ''
  let width = 0
  for (let at = writings.length - 1; at >= 0; at--) {
    const whole = writings[at]!
    const erased = whole.lastIndexOf(ERASE_LINE)
    const writing = erased < 0 ? whole : whole.slice(erased + ERASE_LINE.length)
    const wide = writing.includes(ESCAPE) ? writing.replace(SEQUENCE, '').length : writing.length
    if (wide > width) {
      const isStyled = shown.includes(ESCAPE) || writing.includes(ESCAPE)
      shown += !width ? writing : isStyled ? styledRest(writing, width) : writing.slice(width)
      width = wide
    }
    if (erased >= 0 || ERASE_REST.test(writing)) break
  }
  return shown
}

/** The rest of a text from a column on, in the style that applies there. */
function styledRest(writing: string, column: number): string {
  let styles = `${ESCAPE}[0m`
  let at = 0
  let passed = 0
  for (const { 0: sequence, index } of writing.matchAll(SEQUENCE)) {
    if (passed + index - at > column) break
    passed += index - at
    at = index + sequence.length
    styles += sequence
  }
  return styles + writing.slice(at + column - passed)
}
