import { isUtf8 } from 'node:buffer'
import type { Stats } from 'node:fs'
import { lstat } from 'node:fs/promises'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { EditFileOutputSchema, ReadFileOutputSchema, WriteFileOutputSchema } from '@tesselwick/workspace/lib/agent-tools/tools/files.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { openJudged } from '@tesselwick/workspace/lib/files/judged-file.ts'
import { withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { FileTouch } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import type { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { keepLatest } from '../../src/shared/keep-latest.ts'
import { followPersonsFiles } from '../base/files/persons-files.ts'
import type { OfSession } from '../base/turns/turn-hook.ts'
import { readModelWindow } from './capabilities/session-view.ts'

// Remembers how each session last saw its files. So it doesn't overwrite what somebody else has written there since, and hears which of its
// own words the person's editor didn't keep.

/** Of larger files, only the time and size are remembered. */
export const MAX_TEXT_BYTES: number = 256 * 1024
/** The files that a session used last. */
const MOST_FILES = 200

type Seen = {
  /** When the file had last been written to by then. */
  writtenAt: number
  /** Unknown for files that were seen before the app's last start. */
  size?: number
  text?: string | undefined
  /** The lines that the session's tools wrote there, and the name by which they know the file. */
  own?: { lines: readonly string[]; shown: string } | undefined
  /** What the person has saved there since, with the time. */
  saved?: { at: number; text: string }
}

/** Follows the person's work from the first file on. */
const sessions = new Map<SessionId, Map<string, Seen>>()
let unfollow: (() => void) | undefined

function filesOf(sessionId: SessionId): Map<string, Seen> {
  unfollow ??= followPersonsFiles(({ at, saved }) => {
    if (!saved) return
    for (const files of sessions.values()) {
      const seen = files.get(at)
      if (seen) seen.saved = { at: Date.now(), text: Buffer.from(saved.bytes).toString('utf8') }
    }
  })
  const files = sessions.get(sessionId) ?? new Map<string, Seen>()
  sessions.set(sessionId, files)
  return files
}

const remember = (sessionId: SessionId, hostPath: string, seen: Seen): void => keepLatest(filesOf(sessionId), hostPath, seen, MOST_FILES)

/** The text of a file as the session last saw it. `isWhole` is false if it saw the file, but not its text. */
export function textSeenBy(sessionId: SessionId, hostPath: string): { text?: string; isWhole: boolean } | undefined {
  const seen = sessions.get(sessionId)?.get(hostPath)
  return seen && { isWhole: seen.text !== undefined, ...(seen.text !== undefined && { text: seen.text }) }
}

const isTold = (seen: Seen, { mtime, size }: Stats) => seen.writtenAt === mtime.getTime() && (seen.size ?? size) === size

const textOf = (bytes: Uint8Array) =>
  bytes.length <= MAX_TEXT_BYTES && isUtf8(bytes) && !bytes.includes(0) ? Buffer.from(bytes).toString('utf8') : undefined

/** Returns nothing if the path is missing or can't be read. */
export const statsOf = (hostPath: string): Promise<Stats | undefined> => lstat(hostPath).catch(() => undefined)

/** Call this after the model was shown a file. `writtenAt` is the file's time before its bytes were read. */
export function sawFile(sessionId: SessionId, hostPath: string, { bytes, writtenAt }: { bytes: Uint8Array; writtenAt: number }): void {
  const own = filesOf(sessionId).get(hostPath)?.own
  remember(sessionId, hostPath, { own, size: bytes.length, text: textOf(bytes), writtenAt })
}

/** Call this after a tool has written a text. `before` is what the file held, if the session knew more of it than it had read. */
export async function wroteFile(
  sessionId: SessionId,
  { before, hostPath, shown, text }: { before?: string | undefined; hostPath: string; shown: string; text: string },
): Promise<void> {
  const stats = await statsOf(hostPath)
  if (!stats) return
  const seen = filesOf(sessionId).get(hostPath)
  const earlier = seen?.own?.lines ?? []
  const [had, has] = [before ?? seen?.text ?? '', text].map((each) => new Set(each.split(/\r?\n/)))
  const lines = text.length > MAX_TEXT_BYTES ? [] : [...earlier.filter((line) => has.has(line)), ...has.difference(had)]
  const known = text.length > MAX_TEXT_BYTES ? undefined : text
  // If somebody else has written there at the same moment, the size differs.
  remember(sessionId, hostPath, { own: { lines, shown }, size: Buffer.byteLength(text), text: known, writtenAt: stats.mtime.getTime() })
}

/** Call this after a tool has edited a text in which somebody else had written. The model knows its own edit, but still not their words. */
export function editedUnread(sessionId: SessionId, hostPath: string, edit: (text: string) => string | undefined): void {
  const seen = sessions.get(sessionId)?.get(hostPath)
  if (seen?.text !== undefined) seen.text = edit(seen.text) ?? seen.text
}

/**
 * Takes over what a finished command has read and written. What the person saved in the meantime was not its doing, even if it changed the
 * file as well.
 */
export async function commandTouched(
  sessionId: SessionId,
  { mayRead, startedAt, touches }: { touches: readonly FileTouch[]; startedAt: number; mayRead: (hostPath: string) => boolean },
): Promise<void> {
  const files = filesOf(sessionId)
  await fewAtOnce(touches, LOOKED_AT_ONCE, async ({ change, path: hostPath }) => {
    const saved = files.get(hostPath)?.saved
    if (change === 'deleted' || (saved && (change !== 'read' || saved.at >= startedAt)) || !mayRead(hostPath)) return
    const judge = (real: string) => {
      if (!mayRead(real)) throw withCode('EACCES', `${real} is closed to the chat`)
    }
    try {
      await using file = await openJudged(hostPath, { follow: false, judge })
      const { mtime, size } = file.stats
      const writtenAt = mtime.getTime()
      if (size > MAX_TEXT_BYTES) remember(sessionId, hostPath, { size, writtenAt })
      else sawFile(sessionId, hostPath, { bytes: await file.handle.readFile(), writtenAt })
    } catch {
      // It is gone, closed or no file, so the session knows nothing of it.
    }
  })
}
const LOOKED_AT_ONCE = 8

/**
 * Returns how the session last saw a file that somebody else has written to since, or undefined if nobody has or the session never saw it.
 */
export async function seenBeforeChange(
  of: OfSession,
  { hostPath, shown }: { hostPath: string; shown: string },
): Promise<{ text?: string | undefined } | undefined> {
  const now = await statsOf(hostPath)
  const seen = filesOf(of.sessionId).get(hostPath) ?? (await seenBeforeStart(of, shown))
  return now && seen && !isTold(seen, now) ? seen : undefined
}

/** Finds in the session's messages how its tools last saw a file. Nothing is known if a later command used it. */
async function seenBeforeStart(of: OfSession, shown: string): Promise<Seen | undefined> {
  const parts = (await readModelWindow(of))?.flatMap((message) => message.parts) ?? []
  for (const part of parts.toReversed()) {
    if (part.type === 'data-stepFacts' && part.data.files.some((file) => file.path.endsWith(shown.replace(/^\.(?=\/)/, ''))))
      return undefined
    const seen = seenIn(part, shown)
    if (seen) return seen
  }
  return undefined
}

function seenIn(part: SessionMessagePart, shown: string): Seen | undefined {
  if (!isToolPart(part) || part.state !== 'output-available') return undefined
  const schemas = {
    [`tool-${TOOL_NAMES.editFile}`]: EditFileOutputSchema,
    [`tool-${TOOL_NAMES.readFile}`]: ReadFileOutputSchema,
    [`tool-${TOOL_NAMES.writeFile}`]: WriteFileOutputSchema,
  }
  const output = schemas[part.type]?.safeParse(part.output).data
  if (!output || output.filePath !== shown || !('modifiedAt' in output)) return undefined
  const isWhole = 'isNewFile' in output || ('totalLines' in output && output.firstLine === 1 && !output.stoppedAt && !output.linesCut)
  return { writtenAt: output.modifiedAt, ...(isWhole && 'content' in output && { text: output.content }) }
}

const MOST_LINES_TOLD = 10
const MOST_OF_A_LINE = 300

type NotKept = { text: string; /** Call this once the model has heard it. */ told: () => void }

/** Returns which of the session's words are gone from files that the person has saved since. */
export function wordsNotKept(sessionId: SessionId): NotKept | undefined {
  const found = Array.from(sessions.get(sessionId)?.values() ?? []).flatMap((seen) => {
    const { own, saved } = seen
    if (!own || !saved) return []
    // Editors write the same text with other marks.
    const kept = wordsOf(saved.text)
    const gone = own.lines.filter((line) => !kept.includes(wordsOf(line)))
    return gone.length ? [{ gone, own, seen }] : []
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
      for (const { gone, own, seen } of found) {
        if (seen.own === own) seen.own = { ...own, lines: own.lines.filter((line) => !gone.includes(line)) }
      }
    },
  }
}

const wordsOf = (text: string) => text.replace(/[^\p{L}\p{N}]+/gu, ' ').trim()
