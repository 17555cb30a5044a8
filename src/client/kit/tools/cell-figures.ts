/** What is known of a cell's value beyond its text: that it is a text, or the decimal mark of its number. */
export type CellKind = 'text' | DecimalMark
type DecimalMark = '.' | ','

const UNIT = String.raw`\p{Sc}|CHF|EUR|GBP|USD|Kč|kr|zł`
const FIGURE = new RegExp(
  String.raw`^(?<sign>[-+−]?)(?<before>(?:(?:${UNIT})\s?)?)(?<inner>[-−]?)(?<digits>\d(?:[\d\s.,'’]*\d)?)(?<after>(?:\s?(?:%|${UNIT}))?)$`,
  'u',
)
/** Digits that a spreadsheet would change by taking them for a number: codes, phone numbers, and more digits than it can keep. */
const CODE = /^(?:0\d+|\+\d+|\d{16,})$/

/** How numbers are written, with the code by which office programs know a language that writes them so. */
const WRITTEN = [
  { digits: /^\d+(?:\.\d+)?$/, group: '', language: 1033, mark: '.' },
  { digits: /^[1-9]\d{0,2}(?:,\d{3})+(?:\.\d+)?$/, group: ',', language: 1033, mark: '.' },
  { digits: /^[1-9]\d{0,2}(?:['’]\d{3})+(?:\.\d+)?$/, group: '’', language: 2055, mark: '.' },
  { digits: /^\d+(?:,\d+)?$/, group: '', language: 1031, mark: ',' },
  { digits: /^[1-9]\d{0,2}(?:\.\d{3})+(?:,\d+)?$/, group: '.', language: 1031, mark: ',' },
  { digits: /^[1-9]\d{0,2}(?:\s\d{3})+(?:,\d+)?$/, group: '\u00A0', language: 1036, mark: ',' },
] as const

/**
 * What spreadsheets must be told of a copied cell, as the attributes of its element. By themselves, they take "0099812" for a number and
 * "614.05 €" for a text, which then is missing in sums. The number's format is for word processors, which draw it anew. Without a known kind,
 * only what can't be anything else is a number.
 */
export function cellAttributes(text: string, kind?: CellKind): Readonly<Record<string, string>> {
  if (kind === 'text' || CODE.test(text)) return { sdnum: '1033;0;@', style: String.raw`mso-number-format:'\@'` }
  const { after = '', before = '', digits = '', inner = '', sign = '' } = FIGURE.exec(text)?.groups ?? {}
  const ways = waysOf(digits)
  const way = ways.find(({ mark }) => mark === kind) ?? ways[0]
  // All programs read whole numbers.
  if (!way || text === digits.replace(/\D/g, '') || /^0\d/.test(digits)) return {}
  const [whole = '', decimals = ''] = digits.split(way.mark)
  const isOtherwise = ways.some(({ mark }) => mark !== way.mark) && /\D/.test(digits)
  // Groups of digits with spaces between can be a phone number.
  if ((isOtherwise && way.mark !== kind) || (way.language === 1036 && !decimals && !before && !after)) return {}

  const isNegative = /[-−]/.test(sign + inner)
  const amount = Number(`${whole.replace(/\D/g, '')}.${decimals || 0}`)
  const value = after.includes('%') ? Number((amount / 100).toPrecision(15)) : amount
  const pattern = (way.group ? `#${way.group}##0` : '0') + (decimals && way.mark + '0'.repeat(decimals.length))
  const format = (start: string) => quoted(start) + pattern + (after.includes('%') ? after : quoted(after))
  const written = sign + before + inner
  return {
    sdval: `${isNegative ? '-' : ''}${value}`,
    sdnum: `1033;${way.language};${isNegative ? `${format(before)};` : ''}${format(written)}`,
  }
}

/** Tells the same of all cells in copied elements. */
export function markFigures(copied: ParentNode): void {
  for (const cell of copied.querySelectorAll('td')) {
    const { style, ...figure } = cellAttributes(cell.textContent.trim())
    for (const [name, value] of Object.entries(figure)) cell.setAttribute(name, value)
    if (style) cell.setAttribute('style', [style, cell.getAttribute('style')].filter(Boolean).join(';'))
  }
}

const quoted = (words: string) => words && `"${words}"`

/** The decimal mark in a list of values, if they tell: "9,50" has a comma, and "1.200" could have either. */
export function decimalMarkIn(texts: readonly (string | null | undefined)[]): DecimalMark | undefined {
  const told = texts.flatMap((text) => {
    const { digits = '' } = FIGURE.exec(text ?? '')?.groups ?? {}
    const marks = new Set(/\D/.test(digits) ? waysOf(digits).map(({ mark }) => mark) : [])
    return marks.size === 1 ? [...marks] : []
  })
  const [mark, other] = new Set(told)
  return other ? undefined : mark
}

const waysOf = (digits: string) => WRITTEN.filter((way) => way.digits.test(digits))
