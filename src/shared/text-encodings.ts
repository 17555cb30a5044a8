// Converts text files between bytes and text. A valid Unicode file is saved in its own encoding. Files in older encodings can only be
// viewed, so that saving never converts a file.

const UTF_32 = ['utf-32le', 'utf-32be'] as const
type Utf32 = (typeof UTF_32)[number]
const SAVEABLE_ENCODINGS = ['utf-8', 'utf-16le', 'utf-16be'] as const
type SaveableEncoding = (typeof SAVEABLE_ENCODINGS)[number]
type FileEncoding =
  | SaveableEncoding
  | Utf32
  | 'iso-2022-jp'
  | 'shift_jis'
  | 'euc-jp'
  | 'euc-kr'
  | 'gb18030'
  | 'big5'
  | 'koi8-r'
  | 'windows-1251'
  | 'windows-1252'

export const isSaveableEncoding = (encoding: FileEncoding): encoding is SaveableEncoding =>
  SAVEABLE_ENCODINGS.some((one) => one === encoding)

type FileText = {
  /** Includes the file's byte order mark, if any, so that saving doesn't lose it. */
  text: string
  encoding: FileEncoding
  /** Whether `encodeFileText` gives exactly the same bytes as in the file. */
  saveable: boolean
}

/** The system's own decoder knows nearly every letter of these encodings. */
let Decoder: typeof TextDecoder = TextDecoder
/** Decodes with tables that know every letter. They are large, so only `file-text.ts` loads them. */
export const decodeWith = (better: typeof TextDecoder): void => void (Decoder = better)

const BOM = '\uFEFF'
/** How much of a file is used to guess an older encoding. */
const GUESS_BYTES = 64 * 1024

/** Decodes a file, or its beginning. With `cut`, leaves out an incomplete character at the end. */
export function decodeFileText(bytes: Uint8Array, cut = false): FileText {
  const disguised = disguisedText(bytes, cut)
  if (disguised) return { ...disguised, saveable: false }
  const encoding = encodingOfMark(bytes)
  const unmarked = encoding === 'utf-8' && unmarkedUtf16(bytes)
  if (unmarked) return { encoding: unmarked, saveable: false, text: decodeLoose(unmarked, bytes) }
  const text = decodeStrict(encoding, bytes, cut)
  if (text !== undefined) return { encoding, saveable: true, text }
  const shown = encoding === 'utf-8' && !isMostlyUtf8(bytes) ? guessLegacyEncoding(bytes.subarray(0, GUESS_BYTES)) : encoding
  return { encoding: shown, saveable: false, text: decodeLoose(shown, bytes) }
}

/** For places that only display a file. */
export const textToShow = (bytes: Uint8Array, cut?: boolean): string => decodeFileText(bytes, cut).text

/** UTF-16 always gets a byte order mark. Half a surrogate pair is replaced, since other programs couldn't read the file otherwise. */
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

/**
 * Detects encodings whose bytes are also valid UTF-8 or UTF-16, so that saving them as that would damage the file. UTF-32 comes first,
 * because its byte order mark begins like that of UTF-16.
 */
function disguisedText(bytes: Uint8Array, cut: boolean): Pick<FileText, 'encoding' | 'text'> | undefined {
  for (const encoding of UTF_32) {
    const text = decodeUtf32(encoding, bytes, cut)
    if (text !== undefined) return { encoding, text }
  }
  const text = switchesToKanji(bytes) ? decodeStrict('iso-2022-jp', bytes, cut) : undefined
  return text === undefined ? undefined : { encoding: 'iso-2022-jp', text }
}

/** Returns undefined for anything else, usually after the first four bytes. */
function decodeUtf32(encoding: Utf32, bytes: Uint8Array, cut: boolean): string | undefined {
  const count = Math.floor(bytes.length / 4)
  if (!count || (!cut && bytes.length % 4)) return undefined
  const view = new DataView(bytes.buffer, bytes.byteOffset)
  let text = ''
  for (let at = 0; at < count; at++) {
    const code = view.getUint32(at * 4, encoding === 'utf-32le')
    if (code > 0x10ffff || (code >= 0xd800 && code <= 0xdfff)) return undefined
    text += String.fromCodePoint(code)
  }
  return text
}

/** Looks for the escape sequences `ESC $ @` and `ESC $ B`. Logs of terminals contain others, such as `ESC ( B`. */
function switchesToKanji(bytes: Uint8Array): boolean {
  for (let at = bytes.indexOf(ESCAPE); at >= 0; at = bytes.indexOf(ESCAPE, at + 1))
    if (bytes[at + 1] === 0x24 && (bytes[at + 2] === 0x40 || bytes[at + 2] === 0x42)) return true
  return false
}
const ESCAPE = 0x1b

function encodingOfMark([first, second]: Uint8Array): SaveableEncoding {
  if (first === 0xff && second === 0xfe) return 'utf-16le'
  return first === 0xfe && second === 0xff ? 'utf-16be' : 'utf-8'
}

/**
 * Detects UTF-16 without a byte order mark, as some Windows programs write it. It is also valid UTF-8 with a zero next to every letter, but
 * saving it as that would damage the file.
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
    return new Decoder(encoding, { fatal: true, ignoreBOM: true }).decode(bytes, { stream: cut })
  } catch {
    // The bytes aren't valid in this encoding.
    return undefined
  }
}

const decodeLoose = (encoding: FileEncoding, bytes: Uint8Array): string => new Decoder(encoding, { ignoreBOM: true }).decode(bytes)

/** Accepts text that is mostly UTF-8, such as a log that begins in the middle of a character or contains a few other bytes. */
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

/** Returns the older encoding that fits best for bytes that aren't UTF-8. */
function guessLegacyEncoding(bytes: Uint8Array): FileEncoding {
  const fitting = GUESSES.find(({ also, encoding, share, test }) => {
    const text = decodeStrict(encoding, bytes, true)
    return text !== undefined && fits(text, test, share) && (also?.(bytes, text) ?? true)
  })
  return fitting?.encoding ?? 'windows-1252'
}

/**
 * Whether a decoded text really is in the expected script. If Western text is decoded wrongly, an accented letter and the one after it
 * become a single character between two Latin letters. Real text in that script has no such characters.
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

/** Leaves out half-width kana, since "©" alone would be decoded as one. */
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

/** Includes Chinese punctuation, which makes up much of a text. */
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
 * Both Cyrillic encodings have letters at the same codes, but different ones. The right encoding gives more of the most common letters. A
 * few words aren't enough to decide against the Windows encoding.
 */
const readsBetterThanWindows = (bytes: Uint8Array, text: string): boolean =>
  commonLetters(text) > 1.3 * commonLetters(decodeLoose('windows-1251', bytes))
const commonLetters = (text: string) => text.match(/[аеиноті]/gi)?.length ?? 0

/** Whether non-ASCII characters mostly stand next to each other. In English text with curly apostrophes or "20°C", each stands alone. */
function standsTogether(_: Uint8Array, text: string): boolean {
  const runs = text.match(/[^\0-\x7f]+/g) ?? []
  return Array.from(runs.join('')).length >= 1.25 * runs.length
}

/** Whether nearly all pairs of bytes are in GB 2312, the table of simplified Chinese that all programs support. */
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

/** Returns the average length of sequences of non-ASCII bytes. In non-Latin scripts these are whole words, elsewhere single letters. */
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
