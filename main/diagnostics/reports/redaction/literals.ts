import { homeSpellings } from '../../exceptions/scrubber.ts'
import { SIZE_MARKS } from '../../../../src/shared/problem-reports/size-marks.ts'
import { spelled, type Span } from './readings.ts'

/** A text to remove wherever it is a word of its own or, with `anywhere`, also within other words. */
export type Literal = { text: string; token: string; anywhere?: true }

/** In UTF-8 bytes: two ideographs can be a name, but two Latin letters occur in nearly any text. */
const SHORTEST_BYTES = 3

/** The placeholders for removed texts. Redacting again leaves them alone, even if someone's login is "name". */
export const TOKENS = {
  name: '[name]',
  login: '[login]',
  emailName: '[email name]',
  email: '[email]',
  computer: '[computer]',
  otherChat: '[other chat]',
  topic: '[topic]',
} as const
const KEPT = [SIZE_MARKS.source, ...Object.values(TOKENS).map((token) => RegExp.escape(token)), String.raw`\[memory \d+\]`].join('|')

const [BEFORE, AFTER] = [String.raw`(?<![\w-])`, String.raw`(?![\w\u0300-\u036f-])`]
/** What may separate the words of a name in a text. */
const GAP = /[\s+._]+/g

/** Finds what to remove in one reading of a text. */
export type Finder = (reading: string) => Span[]

/**
 * Finds all literals in one pass. The word boundary is checked once for all of them together. With a thousand literals, separate checks
 * would be made a thousand times at every letter.
 */
export function literalFinder(literals: readonly Literal[]): Finder {
  const tokens = new Map<string, string>()
  const [anywhere, bounded]: [string[], string[]] = [[], []]
  for (const literal of literals) {
    const text = spelled(literal.text.trim())
    const key = keyOf(text)
    if (Buffer.byteLength(literal.text.trim()) < SHORTEST_BYTES || tokens.has(key)) continue
    tokens.set(key, literal.token)
    ;(literal.anywhere ? anywhere : bounded).push(text)
  }
  const patterns = [patternOf(anywhere, '', ''), patternOf(bounded, BEFORE, AFTER)].filter((pattern) => pattern !== undefined)
  return (reading) => patterns.flatMap((pattern) => allOf(pattern, reading, (found) => tokens.get(keyOf(found)) ?? ''))
}

/** Finds the home folder at path boundaries: `/rootfs` isn't below `/root`. A home folder such as `/` is ignored. */
export function homeFinder(home: string | undefined): Finder {
  if (!home || !homeSpellings(home).length) return () => []
  const steps = spelled(home)
    .split(/[/\\]+/)
    .filter(Boolean)
  const isWindows = /^[a-z]:/i.test(home)
  const path = steps.map((step) => RegExp.escape(step)).join(String.raw`[/\\]+`)
  const lead = isWindows ? '' : String.raw`[/\\]`
  // A home folder with more parts is also found within longer paths, such as a mounted copy.
  const before = steps.length < 2 ? String.raw`(?<![\w.-]|[\w.-][/\\])` : isWindows ? BEFORE : ''
  const flags = isWindows ? 'gi' : 'g'
  const pattern = new RegExp(`${before}(${lead}${path})(?![\\w-]|\\.\\w)`, flags)
  if (steps.length < 2) return (reading) => allOf(pattern, reading, () => '~')
  // Some programs name a folder's data after its path: "-home-nora-taxes".
  const dashed = new RegExp(
    String.raw`(?<!\w)(${RegExp.escape(
      spelled(home)
        .replace(/[/\\]+$/, '')
        .replace(/[^a-z\d]/gi, '-'),
    )})(?!\w)`,
    flags,
  )
  return (reading) => [pattern, dashed].flatMap((each) => allOf(each, reading, () => '~'))
}

/** Finds complete email addresses, in upper or lower case. */
export function addressFinder(addresses: readonly string[]): Finder {
  const whole = Array.from(new Set(addresses.map((address) => spelled(address.trim()).toLowerCase()))).filter((each) => each.includes('@'))
  if (!whole.length) return () => []
  const pattern = new RegExp(String.raw`(?<![\w.+-])(${whole.map((each) => RegExp.escape(each)).join('|')})(?![\w-]|\.\w)`, 'gi')
  return (reading) => allOf(pattern, reading, () => TOKENS.email)
}

function allOf(pattern: RegExp, reading: string, tokenOf: (found: string) => string): Span[] {
  const spans: Span[] = []
  pattern.lastIndex = 0
  for (let match = pattern.exec(reading); match; match = pattern.exec(reading)) {
    if (match[1] === undefined) continue
    spans.push({ start: match.index, end: pattern.lastIndex, token: tokenOf(match[1]) })
    // Another match may begin within this one and extend beyond it.
    pattern.lastIndex = match.index + 1
  }
  return spans
}

const keyOf = (text: string) => text.replace(GAP, ' ')

/** Longest first, so that no part of a longer name remains after a shorter one was found in it. */
function patternOf(texts: readonly string[], before: string, after: string): RegExp | undefined {
  if (!texts.length) return undefined
  const longestFirst = texts.toSorted((one, other) => other.length - one.length)
  const each = longestFirst.map((text) =>
    text
      .split(GAP)
      .map((word) => RegExp.escape(word))
      .join(String.raw`[\s+._]{1,9}`),
  )
  return new RegExp(`${KEPT}|${before}(${each.join('|')})${after}`, 'g')
}
