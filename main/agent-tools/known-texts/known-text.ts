import { isUtf8 } from 'node:buffer'
import { lineChanges } from '../../../src/shared/text-merge/line-diff.ts'
import type { SentTexts } from './sent-texts.ts'

/** People don't write longer texts, and models don't write them anew. */
const MAX_TEXT_BYTES = 1024 * 1024

/** Returns the text of a file in which people can write. */
export const textOf = (bytes: Uint8Array | undefined): string | undefined =>
  bytes && bytes.length <= MAX_TEXT_BYTES && isUtf8(bytes) && !bytes.includes(0) ? Buffer.from(bytes).toString('utf8') : undefined

type Overwriting = {
  /** What the file held right before. */
  before: string
  /** What the agent puts in its place. */
  now: string
  /** When somebody else last saved the file, in milliseconds. */
  savedAt: number
  sent: SentTexts
}

/**
 * The text that an agent overwrites, as its model knows it: without what others have saved and the model was never sent since. Equals `before`
 * if it knows everything. Undefined if it hadn't read the file before that. Line breaks have to be `\n`.
 */
export function knownText({ before, now, savedAt, sent }: Overwriting): string | undefined {
  if (savedAt < sent.began || !wasSent([before, now], savedAt, sent)) return undefined
  let [known, copied] = ['', 0]
  // What the agent leaves as it is can't get lost.
  lineChanges(before, now, '\n').iterChanges((from, to, fromNow, toNow) => {
    const replaced = { gone: before.slice(from, to), come: now.slice(fromNow, toNow), ...linesAround(before, from, to) }
    known += before.slice(copied, from) + knownPart(replaced, savedAt, sent)
    copied = to
  })
  return known + before.slice(copied)
}

/** Whether the model had been sent anything of these texts before that time. */
export const wasSent = (texts: readonly string[], time: number, sent: SentTexts): boolean =>
  texts.some((text) => longestLines(text).some((line) => sent.wasSentBefore(line, time)))

const LINES_LOOKED_FOR = 20
/** Other texts don't have these, so they are enough to recognize a text. */
export const longestLines = (text: string): string[] =>
  linesOf(text)
    .toSorted((one, other) => other.length - one.length)
    .slice(0, LINES_LOOKED_FOR)

const linesOf = (text: string) =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)

/** `gone` is replaced by `come` between `start` and `end`, which stay. */
type Replaced = { gone: string; come: string; start: string; end: string }

/** The nearest lines with words on both sides, with what is between. */
function linesAround(text: string, from: number, to: number): Pick<Replaced, 'start' | 'end'> {
  const [head, tail] = [text.slice(0, from), text.slice(to)]
  const [words, blanks] = [head.trimEnd().length, tail.length - tail.trimStart().length]
  const lineEnd = tail.indexOf('\n', blanks)
  return {
    start: words ? head.slice(head.lastIndexOf('\n', words - 1) + 1) : '',
    end: blanks === tail.length ? '' : tail.slice(0, lineEnd < 0 ? undefined : lineEnd),
  }
}

const MOST_BETWEEN = 1000

function knownPart({ come, end, gone, start }: Replaced, savedAt: number, sent: SentTexts): string {
  const [comes, has] = [come, gone].map((text) => new Set(linesOf(text)))
  const earlier =
    start && end
      ? sent.lastBetween(start, end, 2 * (gone.length + come.length) + MOST_BETWEEN)
      : sent.lastBeside({ start, end }, (line) => comes.has(line) || has.has(line))
  const had = new Set(linesOf(earlier?.text ?? ''))

  const isUnread = (line: string) => {
    const place = sent.lastPlaceOf(line, savedAt)
    return place === undefined || (earlier !== undefined && place < earlier.place && !had.has(line))
  }
  const unread = new Set(has.values().filter(isUnread))
  if (unread.size) return earlier?.text ?? withoutLines(gone, unread)
  // Nothing that was sent shows what somebody has taken out. But asked since, the agent may be meant to bring it back.
  const isBack = linesOf(come).some((line) => had.has(line) && !has.has(line))
  return earlier && isBack && savedAt > sent.askedAt ? earlier.text : gone
}

/** A line goes with the blank one after it. */
const withoutLines = (text: string, lines: ReadonlySet<string>): string =>
  (text.match(/[^\n]*\n|[^\n]+$/g) ?? [])
    .filter((line, index, all) => !lines.has(line.trim()) && (line.trim() || !lines.has(all[index - 1]?.trim() ?? '')))
    .join('')
