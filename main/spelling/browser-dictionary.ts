import { createHash } from 'node:crypto'

/** A dictionary in Hunspell's format: its `.aff` and `.dic` files. */
export type DictionaryText = { affixes: string; words: string }

/** Bits in a node's first byte. Leaves have none of the upper ones set. */
const LEAF = { hasRest: 0x40, hasMore: 0x20, number: 0x1f }
const LIST = { mask: 0xe0, isWide: 0x10, count: 0x0f }
const TABLE = { mask: 0xfc, kind: 0xc0, hasOwn: 0x01, isWide: 0x02 }
const NO_MORE = 0xffff

/**
 * Reads a dictionary in the browser's format ("BDic"): the lines of a Hunspell dictionary, with the words as a tree of their bytes. A word
 * ends at a leaf, which names the groups of endings that the word can take.
 */
export function readBrowserDictionary(file: Uint8Array): DictionaryText {
  const bytes = Buffer.from(file.buffer, file.byteOffset, file.byteLength)
  if (bytes.toString('latin1', 0, 4) !== 'BDic' || bytes.readUInt16LE(4) !== 2) throw new Error('No dictionary of the browser')
  const [head, tree] = [bytes.readUInt32LE(8), bytes.readUInt32LE(12)]
  // In a damaged dictionary, the tree could contain loops.
  if (!createHash('md5').update(bytes.subarray(head)).digest().equals(bytes.subarray(16, 32))) throw new Error('A damaged dictionary')
  const [groups, endings, replacements, others] = [0, 4, 8, 12].map((at) => linesAt(bytes, bytes.readUInt32LE(head + at)))
  const pairs = replacements.flatMap((text, index) => (index % 2 ? [] : [`REP ${text} ${replacements[index + 1]}`]))
  // The type of the flags must be known before the first one is read.
  const first = others.filter((line) => line.startsWith('FLAG'))
  const lines = ['SET UTF-8', ...first, ...others.filter((line) => !first.includes(line)), ...groups]
  if (pairs.length) lines.push(`REP ${pairs.length}`, ...pairs)
  const words = wordsIn(bytes, tree)
  const text = Buffer.from([words.length, ...words, ''].join('\n'), 'latin1').toString('utf8')
  return { affixes: [...lines, ...endings, ''].join('\n'), words: text }
}

/** Each line ends with a zero byte, and the last one with two. */
function linesAt(bytes: Buffer, at: number): string[] {
  const end = bytes[at] ? bytes.indexOf('\0\0', at) : at
  return end > at ? bytes.toString('utf8', at, end).split('\0') : []
}

/** Uses one character per byte, so that all words can be decoded at once. That takes a tenth of the time. */
function wordsIn(bytes: Buffer, root: number): string[] {
  const words: string[] = []
  const open: { at: number; begin: string }[] = [{ at: root, begin: '' }]
  for (let node = open.pop(); node; node = open.pop()) {
    const { at, begin } = node
    const kind = bytes[at]
    const go = (to: number, byte?: number) => open.push({ at: to, begin: byte ? begin + String.fromCharCode(byte) : begin })
    if ((kind & LIST.mask) === LIST.mask) {
      const count = kind & LIST.count
      const size = kind & LIST.isWide ? 3 : 2
      const end = at + 1 + count * size
      for (let entry = at + 1; entry < end; entry += size)
        go(end + (size === 3 ? bytes.readUInt16LE(entry + 1) : bytes[entry + 1]), bytes[entry])
    } else if ((kind & TABLE.mask) === TABLE.kind) {
      const size = kind & TABLE.isWide ? 4 : 2
      const placeOf = (entry: number) =>
        size === 4 ? bytes.readUInt32LE(entry) : bytes.readUInt16LE(entry) && at + bytes.readUInt16LE(entry)
      const own = kind & TABLE.hasOwn ? size : 0
      if (own && placeOf(at + 3)) go(placeOf(at + 3))
      for (let index = 0; index < bytes[at + 2]; index++) {
        const to = placeOf(at + 3 + own + index * size)
        if (to) go(to, bytes[at + 1] + index)
      }
    } else {
      const hasRest = kind & LEAF.hasRest
      const end = hasRest ? bytes.indexOf(0, at + 2) : at + 2
      const word = (begin + bytes.toString('latin1', at + 2, end)).replaceAll('/', '\\/')
      const numbers = [((kind & LEAF.number) << 8) | bytes[at + 1]]
      if (kind & LEAF.hasMore)
        for (let next = hasRest ? end + 1 : end; bytes.readUInt16LE(next) !== NO_MORE; next += 2) numbers.push(bytes.readUInt16LE(next))
      for (const number of numbers) words.push(number ? `${word}/${number}` : word)
    }
  }
  return words
}
