import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { z } from 'zod'
import { lineChanges } from '../../src/shared/text-merge/line-diff.ts'
import type { OfSession } from '../base/turns/turn-hook.ts'
import { readModelWindow, readSession } from './capabilities/session-view.ts'
import { shellPath } from '../shell/paths/spelling.ts'
import { MAX_LINE_LENGTH } from './model-tools/read-file/read-text.ts'
import { linesOfPrograms, type LinesMade } from './seen-files.ts'

// What a model knows is on record: the messages that it was sent, and what it has written itself. So it doesn't matter how it had read a file.

export type OfCall = OfSession & { messageId: MessageId }

type SentText = {
  text: string
  isOwn: boolean
  /** For a result, when its call began: what was saved after that may be missing in it. */ at: Date
}

/** What a model had been sent when it wrote a call, the latest last. */
export type Sent = {
  texts: readonly SentText[]
  byPrograms: LinesMade
}

export async function sentBefore({ messageId, ...of }: OfCall): Promise<Sent | undefined> {
  const session = await readSession(of)
  if (!session) return undefined
  // Of what was left out of a long history, the model knows the latest summary.
  const summary = session.history.findLast(({ parts }) => parts.some(isSummary))?.parts.filter(isSummary) ?? []
  const earlier = session.window.filter(({ id }) => id < messageId)
  return {
    texts: [
      ...summary.flatMap((part) => textsOf(part, false)),
      ...earlier.flatMap(({ parts, role }) => parts.flatMap((part) => textsOf(part, role === 'assistant'))),
    ],
    byPrograms: linesOfPrograms(of.sessionId),
  }
}

const isSummary = ({ type }: SessionMessagePart) => type === 'data-contextRollover'

function textsOf(part: SessionMessagePart, isReply: boolean): SentText[] {
  const { createdAt, startedAt = createdAt } = part.metadata
  // Nobody knows when the model had read what a summary tells.
  const at = isSummary(part) ? new Date(0) : startedAt
  const sent = (value: unknown, isOwn: boolean) => stringsIn(value).map((text) => ({ at, isOwn, text }))
  if (!isToolPart(part)) return 'text' in part ? sent(part.text, isReply) : 'data' in part ? sent(part.data, false) : []
  // The model isn't shown the lines around its edits.
  const output = part.type === `tool-${TOOL_NAMES.editFile}` ? undefined : part.output
  // What a refused call was to write never stood anywhere.
  return [...sent(part.errorText === undefined && part.input, true), ...sent([output, part.errorText], false)]
}

function stringsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value]
  return typeof value === 'object' && value !== null ? Object.values(value).flatMap(stringsIn) : []
}

const FileOutputSchema = z.object({ filePath: z.string(), isNewFile: z.boolean().optional(), state: z.string().optional() })

/**
 * Whether the model knows a file at a path that it has neither made nor removed itself. The path is given as its shell spells it, and as its
 * tools show it.
 */
export async function knowsFile(of: OfSession, { file, shown }: { file: string; shown: string }): Promise<boolean> {
  const parts = (await readModelWindow(of))?.flatMap((message) => message.parts) ?? []
  const known = parts.flatMap((part) => {
    if (part.type === 'data-stepFacts') return part.data.files.flatMap(({ change, path }) => (shellPath(path) === file ? change : []))
    const output = FileOutputSchema.safeParse(isToolPart(part) && part.output).data
    return output?.filePath !== shown ? [] : output.isNewFile ? 'created' : (output.state ?? 'changed')
  })
  return known.length > 0 && !known.some((how) => ['created', 'deleted', 'does-not-exist'].includes(how))
}

type Overwriting = {
  /** What the file held right before. */
  before: string
  /** What the agent puts in its place. */
  now: string
  /** When somebody else last saved the file, in milliseconds. */
  savedAt: number
}

/** No text that is compared contains it. */
const BETWEEN_TEXTS = '\0'

/**
 * The text that an agent overwrites, as its model knows it: without what others have saved and it was never sent since. Equals `before` if it knows
 * everything. Empty if it knows too little of the text, and undefined if it never read the file. Line breaks have to be `\n`.
 */
export function knownText(sent: Sent, { before, now, savedAt }: Overwriting): string | undefined {
  const parts = changedParts(before, now).map(({ from, fromNow, to, toNow }) => ({
    from,
    to,
    replaced: { gone: before.slice(from, to), come: now.slice(fromNow, toNow), ...linesAround(before, from, to) },
  }))
  const lines = longestLines(before)
  const looked = parts.flatMap(({ replaced: { end, gone, start } }) => linesOf(`${start}\n${gone}\n${end}`))
  const changes = changesByPrograms(new Set([...lines, ...looked]), sent.byPrograms)
  const joined = (texts: readonly SentText[]) =>
    changes.reduce(
      (text, [source, line]) => text.replaceAll(source, () => line),
      texts.map(({ text }) => `${BETWEEN_TEXTS}\n${text.trimEnd()}\n`).join(''),
    )
  const { earlier = [], later = [] } = Object.groupBy(sent.texts, ({ at }) => (at.getTime() < savedAt ? 'earlier' : 'later'))
  const [read, since] = [joined(earlier), joined(later) + BETWEEN_TEXTS]
  const all = read + since
  const told = joined(later.filter(({ isOwn }) => !isOwn)) + BETWEEN_TEXTS
  // `cat -n` and `nl` print the numbers of lines.
  const [seen, stands] = [(read + told).replace(/^ *\d+\t/gm, ''), new Set(linesOf(before))]
  let seenAt: ReadonlyMap<string, number> | undefined
  const isIn = (texts: string) => (line: string) => lastPlaceOf(line, texts) >= 0
  const isByProgram = (line: string) => isMadeByProgram(line, sent.byPrograms)
  if (![...lines, ...longestLines(now)].some(isIn(read)) && !lines.some(isByProgram)) return undefined
  // A few lines can be in any text.
  if (!isMostly(lines, (line) => isByProgram(line) || isIn(all)(line))) return ''
  let [searches, places]: [number, ReadonlyMap<string, number>] = [0, new Map()]
  const isSentSince = (line: string, place: number) => {
    if (isByProgram(line) || (places.get(line) ?? -1) >= place) return true
    // For many lines, it pays to know where all are.
    if (++searches === MANY_SEARCHES) places = lastPlaces(all)
    if (searches > MOST_SEARCHES || lastPlaceOf(line, all) >= place) return true
    // Tools cut very long lines. What follows may have changed since.
    return line.length > MAX_LINE_LENGTH && since.includes(line.slice(0, MAX_LINE_LENGTH))
  }

  /** What the model knows of `gone`, which it replaces by `come` between `start` and `end`. */
  function knownPart({ come, end, gone, start }: Replaced): string {
    const most = 2 * (gone.length + come.length) + MOST_BETWEEN
    const repeated = start || end || !come.trim() ? -1 : all.lastIndexOf(come.trim())
    const found = repeated < 0 ? lastBetween(all, { end, most, start }) : { place: repeated, text: come }
    const has = new Set(linesOf(gone))
    // Beside the first and the last line of a file, what was sent can hold other things, such as the command that wrote it.
    const others = new Set(start && end ? [] : linesOf(found?.text ?? '').filter((line) => !has.has(line) && !linesOf(come).includes(line)))
    const there = found && { ...found, text: withoutLines(found.text, others) }
    const had = new Set(linesOf(there?.text ?? ''))
    const unread = new Set(has.values().filter((line) => !had.has(line) && !isSentSince(line, there?.place ?? 0)))
    return unread.size ? (there?.text ?? withoutLines(gone, unread)) : withTakenOut({ come, end, gone, start })
  }

  /** Puts in again what somebody has taken out, unless the model was told of that. What it writes itself doesn't tell it. */
  function withTakenOut({ come, end, gone, start }: Replaced): string {
    const comes = new Set(linesOf(come))
    let [known, above] = [start, start.trim()]
    const addTaken = (below: string) => {
      seenAt ??= lastPlaces(seen)
      const at = seenAt.get(above) ?? seen.length
      const near = above ? seen.slice(at, at + above.length + below.length + MOST_BETWEEN) : seen
      const text = lastBetween(near, { end: below, most: MOST_BETWEEN, start: above && `${above}\n` })?.text ?? ''
      // Short lines stand in other texts, too.
      const isSure = Math.min(above.length, below.length) > SHORT_LINE
      const others = linesOf(text).filter((line) => stands.has(line) || isIn(told)(line) || !(isSure || comes.has(line)))
      const taken = withoutLines(text, new Set(others))
      if (taken.trim()) known += known.endsWith('\n\n') ? taken.replace(/^\n+/, '') : taken
      above = below.trim()
    }
    for (const line of gone.match(EACH_LINE) ?? []) {
      if (line.trim()) addTaken(line.trimEnd())
      known += line
    }
    addTaken(end.slice(end.lastIndexOf('\n') + 1))
    return known.slice(start.length)
  }

  let [text, copied] = ['', 0]
  // What the agent leaves as it is can't get lost.
  for (const { from, replaced, to } of parts) {
    text += before.slice(copied, from) + knownPart(replaced)
    copied = to
  }
  return text + before.slice(copied)
}

/** Whether a text was written by the model, in this command or earlier, or by its programs. Otherwise it comes from the disk. */
export function isFromMemory(text: string, command: string, sent: Sent | undefined): boolean {
  const own = [command, ...(sent?.texts ?? []).flatMap(({ isOwn, text: each }) => (isOwn ? each : []))].join(BETWEEN_TEXTS)
  return isMostly(longestLines(text), (line) => (sent && isMadeByProgram(line, sent.byPrograms)) || own.includes(line))
}

/** What the line was before programs changed it, the latest first. Ends with undefined if a program had written it anew. */
function* sourcesOf(line: string, made: LinesMade): Generator<string | undefined> {
  const seen = new Set<string | undefined>()
  for (let each: string | undefined = line; each !== undefined && made.has(each) && !seen.has(each);) {
    seen.add(each)
    yield (each = made.get(each))
  }
}

const isMadeByProgram = (line: string, made: LinesMade) => Array.from(sourcesOf(line, made)).at(-1) === undefined && made.has(line)

/** What programs have changed in lines that the model may know. It counts as known, but what others had written there doesn't. */
function changesByPrograms(lines: ReadonlySet<string>, made: LinesMade): [source: string, line: string][] {
  const all = Array.from(lines).flatMap((line) =>
    Array.from(sourcesOf(line, made)).flatMap((source): [string, string][] =>
      source === undefined || source === line ? [] : source.length > SHORT_LINE ? [[source, line]] : [[`\n${source}\n`, `\n${line}\n`]],
    ),
  )
  return all.slice(0, MOST_SEARCHES)
}

const isMostly = (lines: readonly string[], test: (line: string) => boolean) => lines.filter(test).length * 2 >= lines.length

const LINES_LOOKED_FOR = 20
/** Other texts don't have these, so they are enough to recognize a text. */
const longestLines = (text: string): string[] =>
  linesOf(text)
    .toSorted((one, other) => other.length - one.length)
    .slice(0, LINES_LOOKED_FOR)

const linesOf = (text: string): string[] =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)

const EACH_LINE = /[^\n]*\n|[^\n]+$/g

/** A line goes with the blank one after it. */
const withoutLines = (text: string, lines: ReadonlySet<string>): string =>
  (text.match(EACH_LINE) ?? [])
    .filter((line, index, all) => !lines.has(line.trim()) && (line.trim() || !lines.has(all[index - 1]?.trim() ?? '')))
    .join('')

/** Where two texts differ, with at least one line of words between the parts. */
function changedParts(before: string, now: string) {
  const parts: { from: number; to: number; fromNow: number; toNow: number }[] = []
  lineChanges(before, now, '\n').iterChangedRanges((from, to, fromNow, toNow) => {
    const last = parts.at(-1)
    if (last && !before.slice(last.to, from).trim()) Object.assign(last, { to, toNow })
    else parts.push({ from, to, fromNow, toNow })
  })
  return parts
}

type Replaced = { gone: string; come: string; start: string; end: string }

/** The nearest lines with words on both sides, with what is between. */
function linesAround(text: string, from: number, to: number): Pick<Replaced, 'start' | 'end'> {
  const [head, tail] = [text.slice(0, from), text.slice(to)]
  const [words, blanks] = [head.trimEnd().length, tail.length - tail.trimStart().length]
  return {
    start: words ? head.slice(head.lastIndexOf('\n', words - 1) + 1) : '',
    end: blanks < tail.length ? tail.slice(0, blanks) + tail.slice(blanks).split('\n', 1).join('') : '',
  }
}

/** Where the lines of a text stand last, as they are. */
function lastPlaces(text: string): ReadonlyMap<string, number> {
  let place = 0
  return new Map(
    text.split('\n').map((line) => {
      const start = place
      place += line.length + 1
      return [line.trim(), start]
    }),
  )
}

const MANY_SEARCHES = 50
/** More lines than others write in a text between two looks at it. */
const MOST_SEARCHES = 500

/** Much faster than looking from the end on. */
function* placesOf(part: string, text: string): Generator<number> {
  for (let place = text.indexOf(part); place >= 0; place = text.indexOf(part, place + part.length)) yield place
}

/** Longer lines can't be part of another by chance. Commands print shorter ones with numbers or signs around them. */
const SHORT_LINE = 16

function lastPlaceOf(line: string, text: string): number {
  const isLine = (place: number) => {
    const [start, end] = [text.lastIndexOf('\n', place), text.indexOf('\n', place)]
    return line.length > SHORT_LINE || !/\p{L}/u.test(text.slice(start, place) + text.slice(place + line.length, end))
  }
  return Array.from(placesOf(line, text)).findLast(isLine) ?? -1
}

const MOST_BETWEEN = 1000

/** What stood between two passages when they were last sent together. If one is empty, a text begins or ends there. */
function lastBetween(text: string, { end, most, start }: { start: string; end: string; most: number }) {
  // Without anything that stays, nothing tells where it stood.
  if (!start && !end) return undefined
  const [first, last] = [start || `${BETWEEN_TEXTS}\n`, end || BETWEEN_TEXTS]
  for (const place of Array.from(placesOf(first, text)).toReversed()) {
    const from = place + first.length
    const after = text.slice(from, from + most + last.length)
    const between = after.startsWith(last) ? '' : after.slice(0, after.indexOf(`\n${last}`) + 1)
    if ((between || after.startsWith(last)) && !between.includes(BETWEEN_TEXTS)) return { place, text: between }
  }
  return undefined
}
