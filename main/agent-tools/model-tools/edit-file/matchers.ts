import { isDisproportionateMatch } from './disproportion.ts'

/** Yields the texts in the content that the model may have meant by `find`, one at a time. The matchers run from strict to loose. */
type Matcher = (content: string, find: string) => Iterable<string>

const SINGLE_CANDIDATE_SIMILARITY_THRESHOLD = 0.65
const MULTIPLE_CANDIDATES_SIMILARITY_THRESHOLD = 0.65
const MATCHING_MIDDLE_LINES = 0.5

export const SimpleReplacer: Matcher = (_content, find) => [find]

/** Ignores white space at the start and end of each line. */
const LineTrimmedReplacer: Matcher = function* (content, find) {
  const lines = linesOf(content)
  const wanted = withoutTrailingLine(find.split('\n'))
  for (const start of runsOf(lines.texts.map(trim), wanted.map(trim))) yield lines.block(start, wanted.length)
}

/** Finds a block whose first and last lines match those of `find`, and whose lines in between are similar. */
const BlockAnchorReplacer: Matcher = function* (content, find) {
  const wanted = withoutTrailingLine(find.split('\n')).map(trim)
  const [first, last] = [wanted.at(0), wanted.at(-1)]
  if (wanted.length < 2 || !first || !last) return
  const lines = linesOf(content)
  const trimmed = lines.texts.map(trim)
  const ends = nextIndexes(trimmed, last)
  const middle = wanted.slice(1, -1)

  const candidates: { text: string; similarity: number; isTooLarge: boolean }[] = []
  for (const [start, line] of trimmed.entries()) {
    const end = line === first ? ends[start + 1] : undefined
    if (end === undefined || end < 0) continue
    // Lines this common can't identify a block.
    if (candidates.length === MAX_ANCHORED_BLOCKS) return
    const text = lines.block(start, end - start + 1)
    const isTooLarge = isDisproportionateMatch(text, find)
    // Compare only as much of an oversized block as `find` has. The block is still returned, so that the edit is refused for that reason.
    const between = trimmed.slice(start + 1, isTooLarge ? start + 1 + middle.length : end)
    candidates.push({ text, similarity: similarityOf(middle, between), isTooLarge })
  }
  const threshold = candidates.length === 1 ? SINGLE_CANDIDATE_SIMILARITY_THRESHOLD : MULTIPLE_CANDIDATES_SIMILARITY_THRESHOLD
  const alike = candidates.filter(({ similarity }) => similarity >= threshold)
  const fitting = alike.filter(({ isTooLarge }) => !isTooLarge)
  const likely = fitting.length ? fitting : alike
  const best = Math.max(...likely.map(({ similarity }) => similarity))
  for (const { similarity, text } of likely) if (similarity === best) yield text
}
const MAX_ANCHORED_BLOCKS = 200

/** Treats all white space as equal, whatever its kind and length. It must still be where `find` has some. */
const WhitespaceNormalizedReplacer: Matcher = function* (content, find) {
  const wanted = collapse(find)
  if (!wanted) return
  const lines = linesOf(content)
  const collapsed = lines.texts.map(collapse)
  let words: RegExp | undefined
  for (const [index, line] of collapsed.entries()) {
    const text = lines.texts[index] ?? ''
    if (line === wanted) yield text
    else if (line.includes(wanted)) {
      words ??= new RegExp(wanted.split(' ').map(escapeForPattern).join('\\s+'))
      const stretch = words.exec(text)
      if (stretch) yield stretch[0]
    }
  }
  const count = find.split('\n').length
  if (count < 2 || !collapsed.filter(Boolean).join(' ').includes(wanted)) return
  for (let start = 0; start + count <= collapsed.length; start++)
    if (joinsTo(collapsed, start, count, wanted)) yield lines.block(start, count)
}

/** Allows the whole block to be indented differently. */
const IndentationFlexibleReplacer: Matcher = function* (content, find) {
  const lines = linesOf(content)
  const wanted = find.split('\n')
  const flush = withoutIndentation(find)
  const starts = runsOf(
    lines.texts.map((line) => line.trimStart()),
    wanted.map((line) => line.trimStart()),
  )
  for (const start of starts) {
    const block = lines.block(start, wanted.length)
    if (withoutIndentation(block) === flush) yield block
  }
}

/** Treats typographic quotes, dashes and spaces as their plain forms, and the other way round. */
const UnicodeNormalizedReplacer: Matcher = function* (content, find) {
  const wanted = plainText(find)
  if (!wanted || !plainText(content).includes(wanted)) return
  const { sourceOf, text } = traceablePlainText(content)
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + wanted.length))
    yield content.slice(sourceOf(at).start, sourceOf(at + wanted.length - 1).end)
}

/** Ignores white space before and after `find` as a whole. */
const TrimmedBoundaryReplacer: Matcher = function* (content, find) {
  const wanted = find.trim()
  if (!wanted || wanted === find) return
  if (content.includes(wanted)) yield wanted
  const lines = linesOf(content)
  const count = find.split('\n').length
  for (let start = 0; start + count <= lines.texts.length; start++) {
    // A look at the first line with words rules out most blocks before they are cut out.
    const begins = lines.texts[start]?.trimStart()
    if (begins && !wanted.startsWith(begins.slice(0, wanted.length).trimEnd())) continue
    const block = lines.block(start, count)
    if (block.trim() === wanted) yield block
  }
}

/** Finds a block with the same number of lines, whose first line, last line and half of the others match. */
const ContextAwareReplacer: Matcher = function* (content, find) {
  const given = find.split('\n')
  const wanted = withoutTrailingLine(given).map(trim)
  const [first, last] = [wanted.at(0), wanted.at(-1)]
  if (given.length < 3 || !first || !last) return
  const lines = linesOf(content)
  const trimmed = lines.texts.map(trim)
  const ends = nextIndexes(trimmed, last)
  for (const [start, line] of trimmed.entries()) {
    if (line !== first || ends[start + 2] !== start + wanted.length - 1) continue
    let [same, compared] = [0, 0]
    for (let middle = 1; middle < wanted.length - 1; middle++) {
      const [there, asked] = [trimmed[start + middle], wanted[middle]]
      if (!there && !asked) continue
      compared++
      if (there === asked) same++
    }
    if (!compared || same / compared >= MATCHING_MIDDLE_LINES) yield lines.block(start, wanted.length)
  }
}

const MultiOccurrenceReplacer: Matcher = function* (content, find) {
  if (!find) return
  for (let at = content.indexOf(find); at >= 0; at = content.indexOf(find, at + find.length)) yield find
}

export const MATCHERS: readonly Matcher[] = [
  SimpleReplacer,
  LineTrimmedReplacer,
  BlockAnchorReplacer,
  WhitespaceNormalizedReplacer,
  IndentationFlexibleReplacer,
  UnicodeNormalizedReplacer,
  TrimmedBoundaryReplacer,
  ContextAwareReplacer,
  MultiOccurrenceReplacer,
]

const trim = (line: string) => line.trim()
const collapse = (text: string) => text.replaceAll(/\s+/g, ' ').trim()
const escapeForPattern = (word: string) => word.replaceAll(/[.*+?^${}()|[\]\\]/g, '\\$&')
const withoutTrailingLine = (lines: string[]) => (lines.length > 1 && lines.at(-1) === '' ? lines.slice(0, -1) : lines)

type Lines = {
  texts: string[]
  /** Returns the exact text of some lines, without the newline of the last one. */
  block: (start: number, count: number) => string
}

function linesOf(content: string): Lines {
  const texts = content.split('\n')
  const starts = new Uint32Array(texts.length + 1)
  for (const [index, text] of texts.entries()) starts[index + 1] = (starts[index] ?? 0) + text.length + 1
  return { texts, block: (start, count) => content.slice(starts[start], (starts[start + count] ?? 0) - 1) }
}

/** For each line, returns the index of the next line that equals `wanted`, counting the line itself, or -1. */
function nextIndexes(lines: readonly string[], wanted: string): Int32Array {
  const next = new Int32Array(lines.length + 3).fill(-1)
  for (let index = lines.length - 1; index >= 0; index--) next[index] = lines[index] === wanted ? index : (next[index + 1] ?? -1)
  return next
}

/** Whether some lines, joined with single spaces, make up the wanted text. */
function joinsTo(lines: readonly string[], start: number, count: number, wanted: string): boolean {
  let at = 0
  for (let index = start; index < start + count; index++) {
    const line = lines[index]
    if (!line) continue
    if (at > 0 && wanted[at++] !== ' ') return false
    if (!wanted.startsWith(line, at)) return false
    at += line.length
  }
  return at === wanted.length
}

function withoutIndentation(text: string): string {
  const lines = text.split('\n')
  const depth = lines.reduce((least, line) => (line.trim() ? Math.min(least, line.length - line.trimStart().length) : least), Infinity)
  return depth === Infinity ? text : lines.map((line) => (line.trim() ? line.slice(depth) : line)).join('\n')
}

const PLAIN: readonly [RegExp, string][] = [
  [/[\u2018-\u201B]/g, "'"],
  [/[\u201C-\u201F]/g, '"'],
  [/[\u2010-\u2015\u2212]/g, '-'],
  [/[\u00A0\u2002-\u200A\u202F\u205F\u3000]/g, ' '],
]
const toPlain = (text: string) => PLAIN.reduce((plain, [kind, one]) => plain.replaceAll(kind, one), text.normalize('NFKC'))

/** Gives texts that look the same one form: composed characters, plain quotes, dashes and spaces, and no trailing white space. */
const plainText = (text: string): string =>
  toPlain(text)
    .split('\n')
    .map((line) => line.trimEnd())
    .join('\n')

type Traceable = {
  text: string
  /** Returns which part of the original text a character of the plain text came from. */
  sourceOf: (at: number) => { start: number; end: number }
}

/** Units that must be composed and decomposed together: a character with its marks, or the letters of a Korean syllable. */
const UNITS = /[\u1100-\u11FF\uA960-\uA97C\uD7B0-\uD7FB]+\p{M}*|\P{M}\p{M}*|\p{M}+/gsu

/** Like `plainText`, but keeps track of each character, so that a match can be found in the original text. */
function traceablePlainText(given: string): Traceable {
  const characters: string[] = []
  const starts: number[] = []
  const ends: number[] = []
  const dropTrailingSpace = () => {
    while (/^[^\S\n]$/.test(characters.at(-1) ?? '')) for (const list of [characters, starts, ends]) list.pop()
  }
  for (const { 0: unit, index } of given.matchAll(UNITS)) {
    if (unit === '\n') dropTrailingSpace()
    const plain = unit.length === 1 && unit < '\u0080' ? unit : toPlain(unit)
    for (const character of plain.split('')) {
      characters.push(character)
      starts.push(index)
      ends.push(index + unit.length)
    }
  }
  dropTrailingSpace()
  return { text: characters.join(''), sourceOf: (at) => ({ start: starts[at] ?? 0, end: ends[at] ?? 0 }) }
}

/**
 * Yields where `wanted` occurs as a run in `lines`, including overlapping runs. Looks at each line at most twice, however often the
 * beginning of `wanted` repeats (Knuth–Morris–Pratt).
 */
function* runsOf(lines: readonly string[], wanted: readonly string[]): Generator<number> {
  if (!wanted.length) return
  const fallbacks = fallbacksOf(wanted)
  let matched = 0
  for (const [index, line] of lines.entries()) {
    while (matched > 0 && line !== wanted[matched]) matched = fallbacks[matched - 1] ?? 0
    if (line === wanted[matched]) matched++
    if (matched < wanted.length) continue
    yield index - wanted.length + 1
    matched = fallbacks[matched - 1] ?? 0
  }
}

/** For each prefix of `wanted`, returns the length of the longest shorter prefix that it ends with. */
function fallbacksOf(wanted: readonly string[]): Uint32Array {
  const fallbacks = new Uint32Array(wanted.length)
  let matched = 0
  for (let index = 1; index < wanted.length; index++) {
    while (matched > 0 && wanted[index] !== wanted[matched]) matched = fallbacks[matched - 1] ?? 0
    if (wanted[index] === wanted[matched]) matched++
    fallbacks[index] = matched
  }
  return fallbacks
}

/**
 * Returns how similar two lists of lines are, from 0 to 1, compared line by line from the top. Lines that only one list has count as
 * different.
 */
function similarityOf(lines: readonly string[], others: readonly string[]): number {
  const count = Math.max(lines.length, others.length)
  if (!count) return 1
  let alike = 0
  for (let index = 0; index < Math.min(lines.length, others.length); index++) alike += likeness(lines[index] ?? '', others[index] ?? '')
  return alike / count
}

/** Returns the share of neighbouring character pairs that two texts have in common. The cost grows only with their length. */
function likeness(text: string, other: string): number {
  if (text === other) return 1
  if (text.length < 2 || other.length < 2) return 0
  const pairs = new Map<string, number>()
  for (let at = 0; at < text.length - 1; at++) {
    const pair = text.slice(at, at + 2)
    pairs.set(pair, (pairs.get(pair) ?? 0) + 1)
  }
  let common = 0
  for (let at = 0; at < other.length - 1; at++) {
    const pair = other.slice(at, at + 2)
    const left = pairs.get(pair) ?? 0
    if (!left) continue
    common++
    pairs.set(pair, left - 1)
  }
  return (2 * common) / (text.length + other.length - 2)
}
