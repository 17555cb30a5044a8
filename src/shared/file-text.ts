import { TextDecoder } from '@exodus/bytes/encoding-browser.js'

// How the bytes of a text file become text and bytes again. A file that reads cleanly in Unicode is saved in the very encoding it
// is in; one in an older encoding is only shown, so that no save ever turns it into another.

const SAVEABLE_ENCODINGS = ['utf-8', 'utf-16le', 'utf-16be'] as const
type SaveableEncoding = (typeof SAVEABLE_ENCODINGS)[number]
type FileEncoding = SaveableEncoding | 'shift_jis' | 'euc-jp' | 'euc-kr' | 'gb18030' | 'big5' | 'koi8-r' | 'windows-1251' | 'windows-1252'

export const isSaveableEncoding = (encoding: FileEncoding): encoding is SaveableEncoding =>
  SAVEABLE_ENCODINGS.some((one) => one === encoding)

type FileText = {
  /** With the byte order mark that the file begins with, if any: a save must not lose it. */
  text: string
  encoding: FileEncoding
  /** Whether `encodeFileText` gives the file's very bytes back. */
  saveable: boolean
}

/** The byte order mark. */
const BOM = '\uFEFF'
/** What the guess of an older encoding reads of a file. */
const GUESS_BYTES = 64 * 1024

/** Reads a file's bytes, or its first ones: `cut` leaves out a character that they end in the middle of. */
export function decodeFileText(bytes: Uint8Array, cut = false): FileText {
  const encoding = encodingOfMark(bytes)
  const unmarked = encoding === 'utf-8' && unmarkedUtf16(bytes)
  if (unmarked) return { encoding: unmarked, saveable: false, text: decodeLoose(unmarked, bytes) }
  const text = decodeStrict(encoding, bytes, cut)
  if (text !== undefined) return { encoding, saveable: true, text }
  const shown = encoding === 'utf-8' && !isMostlyUtf8(bytes) ? guessLegacyEncoding(bytes.subarray(0, GUESS_BYTES)) : encoding
  return { encoding: shown, saveable: false, text: decodeLoose(shown, bytes) }
}

/** For places that only show a file. */
export const textToShow = (bytes: Uint8Array, cut?: boolean): string => decodeFileText(bytes, cut).text

/** UTF-16 always begins with its mark. Half a character becomes a whole one, since it would make the file unreadable to others. */
export function encodeFileText(text: string, encoding: SaveableEncoding): Uint8Array {
  const whole = text.toWellFormed()
  const saved = encoding === 'utf-8' || whole.startsWith(BOM) ? whole : BOM + whole
  if (encoding === 'utf-8') return new TextEncoder().encode(saved)
  const bytes = new Uint8Array(saved.length * 2)
  const [low, high] = encoding === 'utf-16le' ? [0, 1] : [1, 0]
  for (let at = 0; at < saved.length; at++) {
    const unit = saved.charCodeAt(at)
    bytes[at * 2 + low] = unit & 0xff
    bytes[at * 2 + high] = unit >> 8
  }
  return bytes
}

function encodingOfMark([first, second]: Uint8Array): SaveableEncoding {
  if (first === 0xff && second === 0xfe) return 'utf-16le'
  return first === 0xfe && second === 0xff ? 'utf-16be' : 'utf-8'
}

/**
 * UTF-16 that lacks its mark, as some programs of Windows write it. It is valid UTF-8 too, with a zero beside every letter, and
 * what a person added to that would spoil the file.
 */
function unmarkedUtf16(bytes: Uint8Array): SaveableEncoding | undefined {
  const sample = bytes.subarray(0, GUESS_BYTES)
  if (!sample.includes(0) || sample.length < 4) return undefined
  const zeros = [0, 0]
  for (let at = 0; at < sample.length; at++) if (sample[at] === 0) zeros[at % 2]++
  const isMost = Math.max(...zeros) > 0.7 * (sample.length / 2)
  return isMost && Math.min(...zeros) === 0 ? (zeros[0] ? 'utf-16be' : 'utf-16le') : undefined
}

function decodeStrict(encoding: FileEncoding, bytes: Uint8Array, cut: boolean): string | undefined {
  try {
    return new TextDecoder(encoding, { fatal: true, ignoreBOM: true }).decode(bytes, { stream: cut })
  } catch {
    // Not in this encoding.
    return undefined
  }
}

const decodeLoose = (encoding: FileEncoding, bytes: Uint8Array): string => new TextDecoder(encoding, { ignoreBOM: true }).decode(bytes)

/** A log that begins in the middle of a letter, or holds a few bytes of something else, is read as what all the rest of it is. */
function isMostlyUtf8(bytes: Uint8Array): boolean {
  const text = decodeLoose('utf-8', bytes)
  let whole = 0
  let gaps = 0
  for (let at = 0; at < text.length; at++) {
    if (text[at] !== UNREADABLE) whole += Number(text.charCodeAt(at) > 127)
    else if (text[at - 1] !== UNREADABLE) gaps++
  }
  return whole >= 4 * gaps
}
const UNREADABLE = '\uFFFD'

type Guess = { encoding: FileEncoding; test: (code: number) => boolean; share: number; also?: (bytes: Uint8Array, text: string) => boolean }

const GUESSES: readonly Guess[] = [
  { encoding: 'shift_jis', test: isKana, share: 0.3 },
  { encoding: 'euc-jp', test: isKana, share: 0.3 },
  { encoding: 'euc-kr', test: isHangul, share: 0.8, also: standsTogether },
  { encoding: 'gb18030', test: isHan, share: 0.9, also: inGb2312 },
  { encoding: 'big5', test: isHan, share: 0.9, also: standsTogether },
  {
    encoding: 'koi8-r',
    test: isCyrillic,
    share: 0.8,
    also: (bytes, text) => meanHighRun(bytes) >= 3 && readsBetterThanWindows(bytes, text),
  },
  { encoding: 'windows-1251', test: isCyrillic, share: 0.8, also: (bytes) => meanHighRun(bytes) >= 3 },
]

/** The older encoding in which bytes that are no UTF-8 read best. */
export function guessLegacyEncoding(bytes: Uint8Array): FileEncoding {
  const fitting = GUESSES.find(({ also, encoding, share, test }) => {
    const text = decodeStrict(encoding, bytes, true)
    return text !== undefined && fits(text, test, share) && (also?.(bytes, text) ?? true)
  })
  return fitting?.encoding ?? 'windows-1252'
}

/**
 * Whether a text came out in one script. Western text that is misread takes the letter after an accented one into a single
 * character, which then stands between two Latin letters, where the script's own text has none.
 */
function fits(text: string, test: (code: number) => boolean, share: number): boolean {
  let wide = 0
  let passing = 0
  let inWord = 0
  for (let at = 0; at < text.length; at++) {
    const code = text.codePointAt(at)!
    if (code < 128) continue
    const end = code > 0xffff ? at + 1 : at
    wide++
    if (test(code)) passing++
    if (isLetter(text[at - 1]) && isLetter(text[end + 1])) inWord++
    at = end
  }
  return wide > 0 && passing / wide >= share && inWord / wide < 0.2
}

const isLetter = (character: string | undefined) => character !== undefined && /[a-z]/i.test(character)
const within = (code: number, ranges: readonly (readonly [number, number])[]) => ranges.some(([from, to]) => code >= from && code <= to)

/** Not the half-width ones: "©" alone reads as one of these. */
function isKana(code: number): boolean {
  return code >= 0x3041 && code <= 0x30ff
}

function isHangul(code: number): boolean {
  return within(code, HANGUL)
}
const HANGUL = [
  [0xac00, 0xd7a3],
  [0x1100, 0x11ff],
  [0x3131, 0x318e],
] as const

/** With the punctuation of Chinese, which is a good part of its prose. */
function isHan(code: number): boolean {
  return within(code, HAN)
}
const HAN = [
  [0x4e00, 0x9fff],
  [0x3400, 0x4dbf],
  [0x20000, 0x3ffff],
  [0xf900, 0xfaff],
  [0x3000, 0x301f],
  [0xff01, 0xff5e],
  [0x2014, 0x2026],
] as const

function isCyrillic(code: number): boolean {
  return code >= 0x400 && code <= 0x52f
}

/**
 * Both Cyrillic encodings have letters in the same places, but not the same ones: the right one has more of those that every
 * language uses most. A few words must not be enough to take text of Windows for the other.
 */
const readsBetterThanWindows = (bytes: Uint8Array, text: string): boolean =>
  commonLetters(text) > 1.3 * commonLetters(decodeLoose('windows-1251', bytes))
const commonLetters = (text: string) => text.match(/[аеиноті]/gi)?.length ?? 0

/** Whether the characters beyond ASCII have others beside them. In English with curly apostrophes, or "20°C", each is alone. */
function standsTogether(_: Uint8Array, text: string): boolean {
  const runs = text.match(/[^\0-\x7f]+/g) ?? []
  return Array.from(runs.join('')).length >= 1.25 * runs.length
}

/** Whether nearly every pair of bytes is in the table of simplified Chinese that all programs know. */
function inGb2312(bytes: Uint8Array): boolean {
  let pairs = 0
  let inRows = 0
  for (let at = 0; at < bytes.length; at++) {
    const lead = bytes[at]
    if (lead < 0x81) continue
    const trail = bytes[++at] ?? 0
    pairs++
    if (lead >= 0xa1 && lead <= 0xf7 && trail >= 0xa1 && trail <= 0xfe) inRows++
  }
  return pairs > 0 && inRows / pairs >= 0.95
}

/** How many bytes beyond ASCII stand together, on average: in scripts of their own whole words, elsewhere single letters. */
function meanHighRun(bytes: Uint8Array): number {
  let high = 0
  let runs = 0
  for (let at = 0; at < bytes.length; at++) {
    if (bytes[at] < 0x80) continue
    high++
    if (at === 0 || bytes[at - 1] < 0x80) runs++
  }
  return runs ? high / runs : 0
}
