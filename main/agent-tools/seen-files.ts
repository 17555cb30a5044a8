import type { Stats } from 'node:fs'
import { lstat } from 'node:fs/promises'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { keepLatest } from '../../src/shared/keep-latest.ts'
import { captureFor } from '../base/capture-exception.ts'
import { followPersonsFiles } from '../base/files/persons-files.ts'
import type { OfSession } from '../base/turns/turn-hook.ts'
import { notedVersions, type StepBack } from '../file-versions/noted-versions.ts'

// Remembers how each session has left files. So it is known when others have saved there since, and the agent hears which of its own words the
// person's editor didn't keep.

/** The files that a session wrote to last. */
const MOST_FILES = 200

type State = Pick<Stats, 'mtimeMs' | 'size'>

type Left = State & {
  /** When somebody else had last saved the file before. */
  savedAt?: number | undefined
  /** The lines that the session and its programs wrote there. */
  lines: ReadonlySet<string>
  /** Those that its tools wrote, and the name by which they know the file. */
  own?: { lines: readonly string[]; shown: string } | undefined
  /** What the person has saved there since. */
  saved?: string
}

type Session = {
  files: Map<string, Left>
  /** What the chat's replies had done to files before the session came to them, as after a start of the app. */
  earlier?: Promise<Map<string, StepBack>[]>
}

const sessions = new Map<SessionId, Session>()
/** What the person's saves have added to files since the app was started. */
const added = new Map<string, ReadonlySet<string>>()

followPersonsFiles(({ at, saved }) => {
  if (!saved) return
  const [text, had] = [saved.bytes, saved.had ?? saved.bytes].map((bytes) => Buffer.from(bytes).toString('utf8'))
  keepLatest(added, at, new Set(linesIn(text)).difference(new Set(linesIn(had))).union(added.get(at) ?? new Set()), MOST_FILES)
  for (const { files } of sessions.values()) {
    const left = files.get(at)
    if (left) left.saved = text
  }
})
const linesIn = (text: string): string[] => text.split(/\r?\n/)
export const linesOfPerson = (hostPath: string): ReadonlySet<string> => added.get(hostPath) ?? new Set<string>()

function session(sessionId: SessionId): Session {
  const found = sessions.get(sessionId) ?? { files: new Map<string, Left>() }
  sessions.set(sessionId, found)
  return found
}

/** Returns nothing if the path is missing or can't be read. */
export const statsOf = (hostPath: string): Promise<Stats | undefined> => lstat(hostPath).catch(() => undefined)

/**
 * When somebody else has last saved a file that the session finds like this, in milliseconds. Undefined if only the session has written there.
 * Without `found`, it is as the session has left it. Services that keep files the same on several computers set the time at which they were written elsewhere, so `ctimeMs` is better, where it is
 * known.
 */
export async function savedByOthersAt(of: OfSession, hostPath: string, found?: State & Partial<Stats>): Promise<number | undefined> {
  const known = session(of.sessionId)
  if (!known.files.has(hostPath)) await recall(known, of, hostPath)
  const left = known.files.get(hostPath)
  // It may have had another name then.
  const same = found && known.files.values().find(({ mtimeMs, size }) => mtimeMs === found.mtimeMs && size === found.size)
  return found ? savedAtOf(same ?? left, found) : left?.savedAt
}

/** In whole milliseconds, like the times of messages. */
const savedAtOf = (left: Left | undefined, { ctimeMs = 0, mtimeMs, size }: State & Partial<Stats>) =>
  left?.size === size && left.mtimeMs === mtimeMs ? left.savedAt : Math.floor(Math.max(ctimeMs, mtimeMs))

/** Learns from the notes for Undo how the chat's earlier replies have left a file. */
async function recall(known: Session, { chatId }: OfSession, hostPath: string): Promise<void> {
  known.earlier ??= notedVersions(chatId).then(
    (notes) => notes.map(({ steps = [] }) => new Map(steps.flatMap((step) => (step.at === undefined ? [] : [[step.at, step]])))),
    (error: unknown) => {
      // Nothing that is written may fail for that.
      captureFor('seen-files')(error)
      return []
    },
  )
  const steps = (await known.earlier).flatMap((each) => each.get(hostPath) ?? [])
  for (const { was, left } of steps.flatMap(({ before = [], ...last }) => [...before.toReversed(), last])) {
    if (left?.size === undefined || left.written === undefined) continue
    const savedAt =
      was?.size === undefined ? undefined : savedAtOf(known.files.get(hostPath), { mtimeMs: was.written ?? 0, size: was.size })
    keepLatest(known.files, hostPath, { mtimeMs: left.written, size: left.size, savedAt, lines: new Set<string>() }, MOST_FILES)
  }
}

/** The lines that the session and its programs have written into a file. */
export const linesOfSession = (sessionId: SessionId, hostPath: string): ReadonlySet<string> =>
  sessions.get(sessionId)?.files.get(hostPath)?.lines ?? new Set<string>()

type Written = {
  hostPath: string
  before: string
  text: string
  /** When somebody else had last saved the file, unless the model has just written all of it. */
  savedAt?: number | undefined
  /** The name by which a tool knows the file. Programs don't tell what they write. */
  shown?: string
}

/** Call this after a tool or a program of the session has written a text. */
export async function wroteFile(sessionId: SessionId, { before, hostPath, savedAt, shown, text }: Written): Promise<void> {
  const stats = await statsOf(hostPath)
  if (!stats) return
  const { files } = session(sessionId)
  const { lines, own } = files.get(hostPath) ?? {}
  const [had, has] = [before, text].map((each) => new Set(linesIn(each)))
  const written = has.difference(had)
  const kept = own?.lines.filter((line) => has.has(line)) ?? []
  const words = shown === undefined ? own && { ...own, lines: kept } : { lines: [...kept, ...written], shown }
  const all = written.union(has.intersection(lines ?? new Set()))
  // If somebody else has written there at the same moment, the size differs.
  const left = { mtimeMs: stats.mtimeMs, lines: all, own: words, savedAt, size: Buffer.byteLength(text) }
  keepLatest(files, hostPath, left, MOST_FILES)
}

/** What a file held until the person replaced it, in milliseconds. */
export type Replaced = { bytes: Uint8Array; until: number }
/** Of more, the first and the latest count. */
const MOST_REPLACED = 100

/** Follows what the person's saves replace from now on, by file. A program that runs meanwhile may have read that, or written it. */
export function followSaves(): { replaced: ReadonlyMap<string, readonly Replaced[]>; stop: () => void } {
  const replaced = new Map<string, Replaced[]>()
  const stop = followPersonsFiles(({ at, saved }) => {
    if (!saved?.had) return
    const all = replaced.getOrInsertComputed(at, () => [])
    all.push({ bytes: saved.had, until: Date.now() })
    if (all.length > MOST_REPLACED) all.splice(1, 1)
  })
  return { replaced, stop }
}

const MOST_LINES_TOLD = 10
const MOST_OF_A_LINE = 300

type NotKept = { text: string; /** Call this once the model has heard it. */ told: () => void }

/** Returns which of the session's words are gone from files that the person has saved since. */
export function wordsNotKept(sessionId: SessionId): NotKept | undefined {
  const found = Array.from(sessions.get(sessionId)?.files.values() ?? []).flatMap((left) => {
    const { own, saved } = left
    if (!own || saved === undefined) return []
    // Editors write the same text with other marks.
    const kept = wordsOf(saved)
    const gone = own.lines.filter((line) => !kept.includes(wordsOf(line)))
    return gone.length ? [{ gone, own, left }] : []
  })
  if (!found.length) return undefined
  const texts = found.map(({ gone, own }) => {
    const lines = gone.slice(0, MOST_LINES_TOLD).map((line) => `> ${startOfText(line, MOST_OF_A_LINE)}`)
    const rest = gone.length > lines.length ? [`> (and ${gone.length - lines.length} more lines)`] : []
    return [`${own.shown}:`, ...lines, ...rest].join('\n')
  })
  return {
    text: `The person has saved a file that you wrote to. Their own version was kept, and these words of yours are not in it:\n${texts.join('\n')}\nRead the file before you write there again, and only put back what they still need.`,
    told() {
      for (const { gone, left, own } of found) {
        if (left.own === own) left.own = { ...own, lines: own.lines.filter((line) => !gone.includes(line)) }
      }
    },
  }
}

const wordsOf = (text: string) => text.replace(/[^\p{L}\p{N}]+/gu, ' ').trim()
