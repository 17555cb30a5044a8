import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { filesNamedIn, shownFilePaths } from '@tesselwick/workspace/lib/chat-list/rows/reply-links.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { MessageId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { EndedTurn, TurnHook } from '../base/turns/turn-hook.ts'
import { endJournal, journalOf, placesOf } from '../shell/changes/journal.ts'
import { keepVersion } from './keep-version.ts'
import { notedVersions, noteVersions, type OwnVersion } from './noted-versions.ts'
import { realPathOfEntry } from './places/on-disk.ts'
import { placesOfChat, readerOfChat } from './read-by-rules.ts'
import { beginChanges, forgetChangesOf, saveChanges, saveCutOffTurns } from './save-changes.ts'
import { trimVersions, VERSIONS_FOLDER, versionsFoldersIn } from './trim-versions.ts'
import { followedTurns, settleChanges } from './turn-changes.ts'
import { currentPlacesOf, keptOf, saveVersions, versionRecords } from './version-records.ts'

/** Keeps what a turn changes, so that it can be undone, and a version of each file that its reply hands over. */
export const fileVersionsOfTurns: TurnHook = {
  async begins(turn) {
    await saveCutOffTurns(turn.sessionId)
    await beginChanges(turn)
  },
  async callsEnd({ sessionId }) {
    const turn = runningTurn(sessionId)
    if (turn) await settleChanges(turn)
  },
  ends: (turn) => keepTurnFileVersions(turn),
}

const runningTurn = (sessionId: SessionId) => followedTurns().find((turn) => turn.journal === journalOf(sessionId))

/** The most files of one reply that get a version. */
const MOST_FILES = 100

/** Leaves out messages after the turn's last step. They were written while it was ending, and nothing has answered them yet. */
function turnOf({ lastStep, messages }: Pick<EndedTurn, 'lastStep' | 'messages'>) {
  const last = messages.findLastIndex(({ id }) => id === lastStep)
  const own = last < 0 ? messages : messages.slice(0, last + 1)
  return own.slice(own.findLastIndex(({ role }) => role === 'user') + 1)
}

/** Saves to a finished turn's reply what it has changed, and which versions it leaves. */
async function keepTurnFileVersions(turn: EndedTurn): Promise<void> {
  const { chatId, sessionId, journal = journalOf(sessionId) } = turn
  const changes = followedTurns().find((each) => each.journal === journal)
  if (journalOf(sessionId) === journal) endJournal(sessionId)
  const reply = turnOf(turn).findLast(({ role }) => role === 'assistant')
  const isRecorded = reply?.parts.some((part) => part.type === 'data-fileVersions' && part.data.kind === undefined)
  if (!reply || isRecorded) return changes && forgetChangesOf(changes)
  const of = { chatId, messageId: reply.id, sessionId }
  if (changes) await saveChanges(changes, of)
  const written = new Set(changes?.changes.flatMap((change) => placesOf(change)))
  await noteShownFiles(turn, of.messageId)
  const named = await keepNamedFiles(turn, (file) => written.has(realPathOfEntry(file)))
  if (named.length) await saveVersions(of, { files: named })
  if (written.size || named.length) await trimVersions(versionsFoldersIn(workDir(chatId)))
}

/** The person may write in whatever they can open from the reply, also in the chat's own folder. From then on, it is theirs. */
async function noteShownFiles(turn: EndedTurn, reply: MessageId): Promise<void> {
  const { chatId } = turn
  const paths = await Promise.all(turnOf(turn).flatMap((message) => (message.role === 'assistant' ? shownFilePaths(message) : [])))
  const places = await currentPlacesOf(chatId, [...new Set(paths.flatMap((each) => [...each]))].slice(0, MOST_FILES))
  const shown = Array.from(places.values()).filter((file) => isAtOrIn(workDir(chatId), file))
  if (shown.length) await noteVersions(chatId, { reply, kind: 'shown', shown })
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
