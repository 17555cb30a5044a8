import { existsSync } from 'node:fs'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { filesNamedIn } from '@tesselwick/workspace/lib/chat-list/rows/reply-links.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { decodeFileText } from '../../src/shared/text-encodings.ts'
import { captureFor } from '../base/capture-exception.ts'
import { hasMoved, placesAfter } from '../base/files/moves.ts'
import { beginNote, tellTurn } from '../base/turns/notes-under-way.ts'
import type { EndedTurn, OfSession, TurnHook } from '../base/turns/turn-hook.ts'
import type { KeepOriginal, OldContent, StepAt } from '../shell/file-system/original-keeping-fs.ts'
import { saveCutOffTurns } from './cut-off-turns.ts'
import { notedVersions, type OwnVersion } from './noted-versions.ts'
import { beginTurnFileVersions, keepOriginal, noteWhatIsLeft, takeOriginals } from './originals.ts'
import {
  keptOf,
  currentPlacesOf,
  saveUnclaimed,
  saveOriginals,
  saveVersions,
  type VersionRecord,
  versionRecords,
} from './version-records.ts'
import { hashOf, keepCopy, keepVersion, rememberedHash } from './keep-version.ts'
import { inOrder } from './places/in-order.ts'
import { realPathOfEntry } from './places/on-disk.ts'
import { placesOfChat, readerOfChat } from './read-by-rules.ts'
import { trimVersions, VERSIONS_FOLDER, versionsFoldersIn } from './trim-versions.ts'
import { MOST_READ } from './turn-journal.ts'

/** Keeps the originals of files that a turn changes, and a version of each file that its reply hands over. */
export const fileVersionsOfTurns: TurnHook = {
  async begins(turn) {
    await saveCutOffTurns(turn.sessionId)
    beginNote('files', turn)
    beginTurnFileVersions(turn, await handedOverBefore(turn))
  },
  callsEnd: ({ sessionId }) => noteWhatIsLeft(sessionId),
  ends: (turn) => tellTurn('files', turn, () => keepTurnFileVersions(turn)),
}

/** The shell and the file tools call this before they overwrite a file. */
export function keepOriginalOf({ chatId, messageId, sessionId }: OfSession & { messageId?: MessageId }): KeepOriginal {
  const followMoves = followMovesOfCall()
  return async (content, hostPath, step) => {
    if (step?.moves && (step.isDone || step.was)) await followMoves(step.moves)
    if (step?.isDone) return true
    if (!step?.isUnclaimed) return keepOriginal({ content, hostPath, sessionId, step })
    // The person may have deleted the chat since.
    if (content && messageId && existsSync(workDir(chatId)))
      await keepUnclaimed({ chatId, messageId, sessionId }, { content, file: hostPath, mode: step.mode }).catch(captureFor('file-versions'))
    return true
  }
}

/** Tells the app of the moves that a call makes, so that whatever is kept about the moved things follows them. */
function followMovesOfCall() {
  const began = Date.now()
  return async (moves: NonNullable<StepAt['moves']>) => {
    const found = moves.map(({ from, to }) => ({ from: realPathOfEntry(from), to: realPathOfEntry(to) }))
    for (const move of inOrder(found)) {
      // The shell tells its own moves at once. They are found again once the command has ended, together with those of programs.
      if (!placesAfter(move.from, began).includes(move.to)) await hasMoved({ ...move, kind: 'moved', by: 'agent' })
    }
  }
}

/** Keeps what a file held before a change that no turn claims. */
async function keepUnclaimed(
  reply: OfSession & { messageId: MessageId },
  { content, file, mode }: { content: OldContent; file: string; mode: number | undefined },
) {
  const folder = path.join(workDir(reply.chatId), VERSIONS_FOLDER)
  const version = await keepVersion({ file, folder, held: content, mode, ...keptOf(await versionRecords(reply.chatId), file) })
  if (version) await saveUnclaimed(reply, { ...version, hostPath: file, path: path.basename(file) })
}

/**
 * Finds the files in the chat's own folder that earlier replies handed over. The person may have edited them since, so their current
 * content is kept.
 */
async function handedOverBefore(of: OfSession): Promise<OwnVersion[]> {
  const work = workDir(of.chatId)
  const versions = (await notedVersions(of.chatId)).flatMap(({ files }) => files).filter(({ hostPath }) => isAtOrIn(work, hostPath))
  const last = Array.from(new Map(versions.map((version) => [version.hostPath, version])).values()).slice(-MOST_FILES)
  if (!last.length) return []
  const folder = path.join(work, VERSIONS_FOLDER)
  let read: ReturnType<typeof readerOfChat> | undefined
  let records: Promise<VersionRecord[]> | undefined
  const found = await fewAtOnce(last, FILES_AT_ONCE, async ({ from: _from, left: _left, ...version }) => {
    const file = version.hostPath
    const hash = await rememberedHash(file)
    if (hash === undefined) return []
    if (hash === version.hash) return [version]
    const bytes = async () => (await (read ??= readerOfChat(of)))(file)
    const known = keptOf(await (records ??= versionRecords(of.chatId)), file)
    const kept = await keepVersion({ file, folder, read: bytes, ...known }).catch(() => undefined)
    return kept ? [{ ...version, ...kept }] : []
  })
  return found.flat()
}
const FILES_AT_ONCE = 8

/** The most files of one reply that get a version. */
const MOST_FILES = 100

/** Leaves out messages after the turn's last step. They were written while it was ending, and nothing has answered them yet. */
function turnOf({ lastStep, messages }: Pick<EndedTurn, 'lastStep' | 'messages'>) {
  const last = messages.findLastIndex(({ id }) => id === lastStep)
  const own = last < 0 ? messages : messages.slice(0, last + 1)
  return own.slice(own.findLastIndex(({ role }) => role === 'user') + 1)
}

/** Saves to a finished turn's reply what its files held before it, and which versions it leaves. */
async function keepTurnFileVersions(turn: EndedTurn): Promise<void> {
  const { chatId, sessionId } = turn
  const reply = turnOf(turn).findLast(({ role }) => role === 'assistant')
  // Needed even without a reply: this ends the tracking.
  const { hasWritten, originals, places } = await takeOriginals(sessionId)
  const isRecorded = reply?.parts.some((part) => part.type === 'data-fileVersions' && part.data.kind === undefined)
  if (!reply || isRecorded) return
  const of = { chatId, messageId: reply.id, sessionId }
  await saveOriginals(of, await withLeftCopies(turn, originals), places)
  const named = await keepNamedFiles(turn, hasWritten)
  if (named.length) await saveVersions(of, { files: named })
  if (originals.length || named.length) await trimVersions(versionsFoldersIn(workDir(chatId)))
}

/** Larger texts are undone as a whole or not at all. */
const MOST_MERGED_BYTES = 1024 * 1024

/** Keeps how a turn left the texts that it changed, which are no versions for the person to choose from. */
async function withLeftCopies(of: OfSession, originals: readonly OwnVersion[]): Promise<OwnVersion[]> {
  const folder = path.join(workDir(of.chatId), VERSIONS_FOLDER)
  let read: ReturnType<typeof readerOfChat> | undefined
  return fewAtOnce(originals.entries(), FILES_AT_ONCE, async ([index, original]) => {
    const { copy, hostPath: file, left, size } = original
    // Of the rest, only size and time are known.
    if (copy === undefined || !left || size > MOST_MERGED_BYTES || index >= MOST_READ) return original
    const bytes = await (await (read ??= readerOfChat(of)))(file).catch(() => undefined)
    if (!bytes || bytes.length > MOST_MERGED_BYTES || hashOf(bytes) !== left || !decodeFileText(bytes).saveable) return original
    const leftCopy = await keepCopy(bytes, folder, { file, mode: 0o600 }).catch(() => undefined)
    return leftCopy === undefined ? original : { ...original, leftCopy }
  })
}

/** Keeps a version of every file that the reply hands over. */
async function keepNamedFiles(turn: EndedTurn, hasWritten: (file: string) => boolean): Promise<OwnVersion[]> {
  const { chatId, sessionId } = turn
  const text = turnOf(turn)
    .filter(({ role }) => role === 'assistant')
    .flatMap(({ parts }) => parts.flatMap((part) => (part.type === 'text' ? part.text : [])))
    .join('\n\n')
  const named = [...new Set(await filesNamedIn(text))].filter((each) => !each.endsWith('/')).slice(0, MOST_FILES)
  if (!named.length) return []
  const [places, records, read] = await Promise.all([
    currentPlacesOf(chatId, named),
    versionRecords(chatId),
    readerOfChat({ chatId, sessionId }),
  ])
  const work = workDir(chatId)
  const folder = path.join(work, VERSIONS_FOLDER)
  const done = new Set<string>()
  const kept: OwnVersion[] = []
  const placeOf = placesOfChat({ chatId })
  const changed = new Set((await notedVersions(chatId)).flatMap(({ files }) => files.map(({ real }) => real)))
  for (const written of named) {
    const file = places.get(written)
    if (file === undefined || done.has(file) || versionsFoldersIn(work).some((each) => isAtOrIn(each, file))) continue
    done.add(file)
    const version = await keepVersion({ file, folder, read: () => read(file), ...keptOf(records, file) }).catch(() => undefined)
    if (!version) continue
    const real = await placeOf(file)
    // A file that the chat only points to belongs to the person.
    const isChanged = real !== undefined && (hasWritten(file) || changed.has(real))
    kept.push({ ...version, hostPath: file, path: written, ...(isChanged && { real }) })
  }
  return kept
}
