/** A range of a text and its replacement. */
export type Span = { start: number; end: number; token: string }

/** One way to read a text, in which every name has a single spelling. */
type Reading = {
  text: string
  /** Converts a range of the reading to one of the original text. */
  placeOf: (start: number, end: number) => { start: number; end: number }
}

/**
 * The ways in which a text can be read: as written and, if it contains any, with the escapes of JSON, shells and addresses decoded. Both
 * count, since `C:\Users\nora` can't be told from a line feed before "ora". Letters are normalized in each.
 */
export function decodedReadingsOf(text: string): Reading[] {
  const plain = /[^\0-\x7f]/.test(text) ? readingOf(text, UNUSUAL) : asItStands(text)
  return /[\\%&]/.test(text) ? [plain, readingOf(text, ENCODED)] : [plain]
}

/** Replaces spans of a text. Overlapping spans are removed together and replaced by the first one's token. */
export function replaced(text: string, spans: readonly Span[]): string {
  if (!spans.length) return text
  const inOrder = spans.toSorted((one, other) => one.start - other.start || other.end - one.end)
  let [result, end] = ['', 0]
  for (const span of inOrder) {
    if (span.start >= end) result += text.slice(end, span.start) + span.token
    end = Math.max(end, span.end)
  }
  return result + text.slice(end)
}

/** Normalizes a name to its spelling in readings. */
export const spelled = (name: string): string => readingOf(name, UNUSUAL).text

const asItStands = (text: string): Reading => ({ text, placeOf: (start, end) => ({ start, end }) })

/** A letter with its combining marks. Ideographs, dashes and quotation marks have only one form. */
const LETTER = String.raw`(?:[^\0-\x7f\u2012-\u2017\u201a-\u2027\u3400-\u9fff]\p{M}*)`
const UNUSUAL = new RegExp(LETTER, 'gu')
const [PERCENT, SLASHES] = ['%(?:25)*', String.raw`\\+`]
const ENCODED = new RegExp(
  [
    // Letters of several bytes: percent-encoded in addresses, as programs print bytes, and as git prints names.
    `${PERCENT}[c-f][\\da-f](?:${PERCENT}[89ab][\\da-f]){1,3}`,
    `${SLASHES}x[c-f][\\da-f](?:${SLASHES}x[89ab][\\da-f]){1,3}`,
    `${SLASHES}3[0-7]{2}(?:${SLASHES}2[0-7]{2}){1,3}`,
    `${PERCENT}[0-7][\\da-f]`,
    `${SLASHES}(?:u[\\da-f]{4}|u\\{[\\da-f]{1,6}\\}|x[\\da-f]{2}|[nrtbfv]|[^\\p{L}\\p{N}\\\\])?`,
    '&(?:amp;)*(?:#\\d{1,7}|#x[\\da-f]{1,6}|amp|lt|gt|quot|apos|nbsp);',
    LETTER,
  ].join('|'),
  'giu',
)

/** The ranges in which a reading differs from the original text, in order, with their start and length in both. */
type Change = { at: number; length: number; from: number; size: number }

function readingOf(text: string, pattern: RegExp): Reading {
  const changes: Change[] = []
  let [read, done] = ['', 0]
  for (const { 0: written, index } of text.matchAll(pattern)) {
    const letters = oneForm(decoded(written))
    if (letters === written) continue
    read += text.slice(done, index)
    changes.push({ at: read.length, length: letters.length, from: index, size: written.length })
    read += letters
    done = index + written.length
  }
  if (!changes.length) return asItStands(text)
  return {
    text: read + text.slice(done),
    placeOf(start, end) {
      const [first, last] = [lastBefore(changes, start), lastBefore(changes, end - 1)]
      return {
        start: first ? (start < first.at + first.length ? first.from : start - first.at - first.length + first.from + first.size) : start,
        end: last ? (end <= last.at + last.length ? last.from + last.size : end - last.at - last.length + last.from + last.size) : end,
      }
    },
  }
}

/** The last change that starts at or before a position in the reading. */
function lastBefore(changes: readonly Change[], place: number): Change | undefined {
  let [low, high] = [0, changes.length]
  while (low < high) {
    const middle = (low + high) >> 1
    if (changes[middle].at <= place) low = middle + 1
    else high = middle
  }
  return changes[low - 1]
}

const NAMED: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ' }
const CONTROLS: Readonly<Record<string, string>> = { n: '\n', r: '\n', t: '\t', b: ' ', f: ' ', v: ' ' }

function decoded(written: string): string {
  const [sign] = written
  if (sign === '%') return ofBytes(written.replaceAll(/%(?:25)*(?=[\da-f]{2})/gi, ' '), 16)
  if (sign === '&') {
    const name = written.slice(written.lastIndexOf('&') + 1, -1).replace(/^(?:amp;)+/, '')
    if (!name.startsWith('#')) return NAMED[name.toLowerCase()] ?? written
    return ofCode(/^#x/i.test(name) ? Number.parseInt(name.slice(2), 16) : Number.parseInt(name.slice(1), 10))
  }
  if (sign !== '\\') return written
  const rest = written.replace(/^\\+/, '')
  if (rest.includes('\\')) return /^x/i.test(rest) ? ofBytes(rest.replaceAll(/\\*x/gi, ' '), 16) : ofBytes(rest.replaceAll(/\\+/g, ' '), 8)
  if (rest.length > 2) return ofCode(Number.parseInt(rest.replace(/^[ux]\{?/i, ''), 16))
  return CONTROLS[rest] ?? (/^\p{L}?$/u.test(rest) ? `\\${rest}` : rest)
}

const ofCode = (code: number) => (code <= 0x10ffff ? String.fromCodePoint(code) : '')
const ofBytes = (bytes: string, base: number) =>
  Buffer.from(
    bytes
      .trim()
      .split(/ +/)
      .map((byte) => Number.parseInt(byte, base)),
  ).toString()

/** Invisible characters. */
const UNSEEN = /\p{Default_Ignorable_Code_Point}/gu

/** Normalizes letters: accents become separate marks, and wide or styled letters become plain ones. */
const oneForm = (letters: string): string =>
  letters <= '\x7f'
    ? letters
    : letters
        .replace(UNSEEN, '')
        .normalize('NFKD')
        .replace(/[\u2018\u2019\u02bc]/g, "'")
        .replace(/[\u2010\u2011]/g, '-')
