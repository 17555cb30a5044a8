import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { readModelWindow } from '../capabilities/session-view.ts'
import { MAX_LINE_LENGTH } from '../model-tools/read-file/read-text.ts'
import { linesOfPrograms } from '../seen-files.ts'

// What a model knows is on record: the messages that it was sent. Here, lines and passages are found in them.

export type OfCall = OfSession & { messageId: MessageId }

type SentPassage = { place: number; text: string }

/** All texts of a model's window, one after the other. What the session's programs have written counts as sent. Times are in milliseconds. */
export type SentTexts = {
  /** When the window begins. */
  began: number
  /** When the model was last asked for anything. */
  askedAt: number
  /** Where a line was sent last. Tools cut very long lines: the model knows the rest of one only if it was sent the line since `savedAt`. */
  lastPlaceOf: (line: string, savedAt: number) => number | undefined
  wasSentBefore: (line: string, time: number) => boolean
  /** What stood between two passages when they were last sent together. It has at most `most` characters. */
  lastBetween: (start: string, end: string, most: number) => SentPassage | undefined
  /** What stood after `start`, or before `end`, when that was last sent: as many lines as are part of the same text. */
  lastBeside: (beside: { start: string; end: string }, isPart: (line: string) => boolean) => SentPassage | undefined
  /** Whether the model or its programs have written this line. */
  isOwn: (line: string) => boolean
}

/** What the model had been sent when it wrote a call. Undefined if nothing is on record. */
export async function sentBefore({ messageId, ...of }: OfCall): Promise<SentTexts | undefined> {
  const window = (await readModelWindow(of)) ?? []
  const earlier = window.filter(({ id }) => id < messageId)
  const [first, last] = [earlier.at(0), window.find(({ id }) => id === messageId) ?? earlier.at(-1)]
  if (!first || !last) return undefined
  const texts = earlier.flatMap(({ parts, role }) => parts.flatMap((part) => textsOf(part, role === 'assistant')))
  return sentTexts(texts, {
    askedAt: last.metadata.createdAt.getTime(),
    began: first.metadata.createdAt.getTime(),
    byPrograms: linesOfPrograms(of.sessionId),
  })
}

type SentText = {
  text: string
  /** For a result, when its call began: what was saved after that may be missing in it. */
  at: number
  /** The model has written it. */
  isOwn: boolean
}

function textsOf(part: SessionMessagePart, isReply: boolean): SentText[] {
  const { createdAt, startedAt = createdAt } = part.metadata
  const sent = (value: unknown, isOwn: boolean) => stringsIn(value).map((text) => ({ text, at: startedAt.getTime(), isOwn }))
  if (!isToolPart(part)) return 'text' in part ? sent(part.text, isReply) : 'data' in part ? sent(part.data, false) : []
  // The model isn't shown the lines around its edits.
  const output = part.type === `tool-${TOOL_NAMES.editFile}` ? undefined : part.output
  return [...sent(part.input, true), ...sent([output, part.errorText], false)]
}

function stringsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value]
  return typeof value === 'object' && value !== null ? Object.values(value).flatMap(stringsIn) : []
}

/** No text that is compared contains it. */
const BETWEEN_TEXTS = '\0'
const MOST_TRIES = 100
const MOST_BESIDE = 10_000

type Sending = Pick<SentTexts, 'askedAt' | 'began'> & { byPrograms: ReadonlySet<string> }

/** Takes the texts in the order in which they were sent. */
export function sentTexts(texts: readonly SentText[], { askedAt, began, byPrograms }: Sending): SentTexts {
  const join = (each: readonly SentText[]) => each.map(({ text }) => text).join(BETWEEN_TEXTS)
  // Most callers need none of it.
  let [joined, joinedOwn]: (string | undefined)[] = []
  const all = () => (joined ??= join(texts))
  const own = () => (joinedOwn ??= join(texts.filter(({ isOwn }) => isOwn)))
  const starts: number[] = []
  let length = 0
  for (const { text } of texts) {
    starts.push(length)
    length += text.length + BETWEEN_TEXTS.length
  }
  const timeAt = (place: number) => texts[starts.findLastIndex((start) => start <= place)]?.at ?? Infinity

  return {
    askedAt,
    began,
    lastPlaceOf(line, savedAt) {
      if (byPrograms.has(line)) return Infinity
      const cut = line.length > MAX_LINE_LENGTH ? linesLike(line.slice(0, MAX_LINE_LENGTH), all()) : []
      const places = [...linesLike(line, all()), ...Array.from(cut).filter((place) => timeAt(place) > savedAt)]
      return places.length ? Math.max(...places) : undefined
    },
    wasSentBefore: (line, time) => byPrograms.has(line) || linesLike(line, all()).some((place) => timeAt(place) < time),
    lastBetween(start, end, most) {
      const text = all()
      if (!text.includes(start)) return undefined
      for (let place = text.lastIndexOf(start), tries = 0; place >= 0 && tries < MOST_TRIES; tries++) {
        const from = place + start.length
        const isNext = text.startsWith(end, from)
        const between = isNext ? '' : text.slice(from, from + text.slice(from, from + most + end.length).indexOf(`\n${end}`) + 1)
        if ((isNext || between) && !between.includes(BETWEEN_TEXTS)) return { place, text: between }
        place = place > 0 ? text.lastIndexOf(start, place - 1) : -1
      }
      return undefined
    },
    lastBeside({ end, start }, isPart) {
      const place = all().lastIndexOf(start || `\n${end}`)
      if (place < 0 || !(start || end)) return undefined
      const from = place + start.length
      const text = start ? all().slice(from, from + MOST_BESIDE) : all().slice(Math.max(0, place + 1 - MOST_BESIDE), place + 1)
      const lines =
        text
          .split(BETWEEN_TEXTS)
          .at(start ? 0 : -1)
          ?.match(/[^\n]*\n|[^\n]+$/g) ?? []
      const isOther = (line: string) => line.trim() !== '' && !isPart(line.trim())
      const [first, last] = [lines.findLastIndex(isOther), lines.findIndex(isOther)]
      return { place, text: (start ? lines.slice(0, last < 0 ? undefined : last) : lines.slice(first + 1)).join('') }
    },
    isOwn: (line) => byPrograms.has(line) || linesLike(line, own()).some(() => true),
  }
}

/** These can't be part of another line by chance. */
const LONG_LINE = 60
/** Commands print lines with numbers, names, quotes or signs around them. */
const BEFORE_A_LINE = /(?:^|[\n\0])[^\p{L}\n\0]*$|(?:[:|"'`]|\\n)\s*$/u
const AFTER_A_LINE = /^[^\S\n]*(?:[\n\0"'`|]|\\[nr]|$)/
const MOST_AROUND = 20

/** Where a text has this line, from its beginning on. */
function* linesLike(line: string, text: string): Generator<number> {
  for (let place = text.indexOf(line); place >= 0; place = text.indexOf(line, place + line.length)) {
    const end = place + line.length
    const isLine =
      line.length >= LONG_LINE ||
      (BEFORE_A_LINE.test(text.slice(Math.max(0, place - MOST_AROUND), place)) && AFTER_A_LINE.test(text.slice(end, end + MOST_AROUND)))
    if (isLine) yield place
  }
}
