import { existsSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { unwrap } from '@tesselwick/shared/result.ts'
import { resolveChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { isDiskFull } from '@tesselwick/workspace/lib/files/disk-refusal.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { type MessageId, type SessionId, StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { z } from 'zod'
import { commandName } from '../../src/shared/command-name.ts'
import { captureFor } from '../base/capture-exception.ts'
import { freeBytes, mayKeep } from '../base/disks/free-bytes.ts'
import { mkdirSync, readdir, readFile, rm, rmSync, writeFileSync } from '../base/files/own-data.ts'
import type { OfSession } from '../base/turns/turn-hook.ts'
import { beganAt, beginJournal, changesDir, forgetJournal, journalLength } from '../shell/changes/journal.ts'
import { recordsOf } from '../shell/processes/background/registry.ts'
import { jobOwning } from '../shell/processes/job-owning.ts'
import { readProcTable } from '../shell/processes/process-table.ts'
import { type JournalProgram, programsEnded, programsOf } from '../shell/processes/left/programs-of-journal.ts'
import { keepCopy, keepVersion, MAX_COPIED_BYTES, type OldContent } from './keep-version.ts'
import { notedVersions, type OwnVersion } from './noted-versions.ts'
import { createBuildOutputCheck } from './places/build-output.ts'
import { VERSIONS_FOLDER } from './trim-versions.ts'
import { followChanges, followedTurns, settleChanges, type TurnChanges, unfollow } from './turn-changes.ts'
import { keptOf, type OnReply, saveOriginals, saveUnclaimed, versionRecords } from './version-records.ts'
import { whatChanged } from './turn-end/what-changed.ts'

// What a turn has changed is in its journal, and is saved to its reply when the turn ends. Programs can go on after that, and the app can be
// killed at any moment. So a journal stays until all of it has been saved.

const capture = captureFor('file-versions')

/** What has to be known of a journal after the app was killed. */
const LeftSchema = z.object({
  chatId: z.string(),
  sessionId: StoreId.SessionSchema,
  from: z.number(),
  reply: StoreId.MessageSchema.optional(),
})
const leftDir = () => path.join(changesDir(), 'turns')
const leftOf = (journal: string) => path.join(leftDir(), `${journal}.json`)
function noteLeft({ chatId, from, journal, reply, sessionId }: TurnChanges) {
  mkdirSync(leftDir(), { recursive: true, mode: 0o700 })
  writeFileSync(leftOf(journal), JSON.stringify({ chatId, from, reply, sessionId } satisfies z.input<typeof LeftSchema>))
}

export async function beginChanges(of: OfSession): Promise<void> {
  noteLeft(await followChanges(of, beginJournal(of)))
}

/** Turns of which a full disk didn't take the notes. */
const unsaved = new Map<string, TurnChanges>()
/** The replies of a chat that can't be undone until there is room for their notes. */
export const repliesWithoutRoom = (chatId: ChatId): MessageId[] =>
  Array.from(unsaved.values()).flatMap((turn) => (turn.chatId === chatId && turn.reply !== undefined ? [turn.reply] : []))

/** Saves what a turn has changed to its reply, and again if one of its programs has changed more when it ends. */
export async function saveChanges(turn: TurnChanges, reply: OnReply): Promise<void> {
  try {
    await saveNow(turn, reply)
    unsaved.delete(turn.journal)
  } catch (error) {
    if (isDiskFull(error)) unsaved.set(turn.journal, turn)
    // The disk may be full. The next look at the chat tries again.
    unfollow(turn)
    throw error
  }
  if ((await stillRunning(turn)).length || turn.servers.size || commandsOf(turn).length) void forgetOnceEnded(turn).catch(capture)
  else {
    // The last program may have ended just while its changes were being saved.
    await saveNews(turn)
    await forgetChangesOf(turn)
  }
}

async function saveNow(turn: TurnChanges, reply: OnReply): Promise<void> {
  turn.reply = reply.messageId
  await settleChanges(turn, { isLast: true })
  const { end } = turn
  const { files, places } = await whatChanged(turn)
  await saveOriginals(reply, await amongVersions(turn, files), {
    ...places,
    journal: { name: turn.journal, from: turn.from, end },
  })
  turn.saved = end
  await keepOfServers(turn, reply)
}

/** An editor may only now learn of a program's last write, and ask whose it was (`writing-since.ts`). */
const ASKED_WITHIN_MS = 5000
/** A program may need this long before others can connect to it. */
const SERVES_AFTER_MS = 15_000

async function forgetOnceEnded(turn: TurnChanges): Promise<void> {
  noteLeft(turn)
  await Promise.race([programsEnded(turn.journal), pause(SERVES_AFTER_MS, undefined, { ref: false })])
  await stillRunning(turn)
  await Promise.all(commandsOf(turn).map(({ handle }) => handle.completion))
  await programsEnded(turn.journal)
  await saveNews(turn)
  await pause(ASKED_WITHIN_MS, undefined, { ref: false })
  await forgetChangesOf(turn)
}

export async function forgetChangesOf(turn: TurnChanges): Promise<void> {
  // From here on, nobody may take it for one that was cut off.
  rmSync(leftOf(turn.journal), { force: true })
  unfollow(turn)
  await forgetTurn(turn.journal)
}

async function forgetTurn(journal: string): Promise<void> {
  await forgetJournal(journal)
  await rm(leftOf(journal), { force: true })
}

/** The turn's commands that go on in the background. They may not have started their first program yet. */
const commandsOf = ({ journal, sessionId }: TurnChanges) =>
  recordsOf(sessionId).filter(({ handle, status }) => status === 'running' && handle.startedAt >= beganAt(journal))

async function stillRunning(turn: TurnChanges): Promise<JournalProgram[]> {
  const programs = await programsOf(turn.journal)
  turn.servers = turn.servers.union(new Set(programs.filter(({ isServer }) => isServer).map(({ call }) => call)))
  return programs.filter(({ isServer }) => !isServer)
}

/** What the chat calls the commands that programs belong to. A program that outlived its command has only its own line. */
function namesOf(turn: TurnChanges, programs: readonly JournalProgram[]): string[] {
  const commands = commandsOf(turn)
  const jobs = commands.map(({ handle, id }) => ({ id, ...handle.pids() }))
  const table = readProcTable()
  const named = programs.map((program) => {
    const owner = jobOwning(program.pid, jobs, table)
    return commands.find(({ id }) => id === owner?.id)?.handle ?? program
  })
  return Array.from(new Set(named), commandName)
}

const saveNews = (turn: TurnChanges): Promise<void> =>
  inTurn(`save ${turn.journal}`, async () => {
    const { chatId, journal, reply, sessionId } = turn
    if (reply !== undefined && journalLength(journal) > turn.saved) await saveNow(turn, { chatId, messageId: reply, sessionId })
  })

/**
 * Saves what the programs of a chat's ended turns have changed since, and what turns had changed that were cut off. Returns the names of what
 * still runs and may change more, by reply.
 */
export async function saveLateChanges(chatId: ChatId): Promise<Map<string, string[]>> {
  await saveCutOffTurns()
  const running = new Map<string, string[]>()
  for (const turn of followedTurns()) {
    if (turn.chatId !== chatId || turn.reply === undefined) continue
    running.set(turn.reply, namesOf(turn, await stillRunning(turn)))
    await saveNews(turn)
  }
  return running
}

/** After an undo, whatever the programs of a chat's replies change next is new. */
export function changesUndone(chatId: ChatId): void {
  for (const turn of followedTurns())
    if (turn.chatId === chatId && turn.reply !== undefined) {
      Object.assign(turn, { from: turn.saved, end: turn.saved, changes: [], settled: 0 })
      noteLeft(turn)
    }
}

/** Saves to their replies what cut-off turns had changed: of one session, before it gets another reply, or of all. */
export async function saveCutOffTurns(only?: SessionId): Promise<void> {
  // The folder doesn't exist before the first turn.
  for (const name of await readdir(leftDir()).catch(() => [])) {
    const journal = path.parse(name).name
    if (only === undefined || journal.startsWith(`${only}-`)) await inTurn(`cut off ${journal}`, () => saveCutOff(journal)).catch(capture)
  }
}

async function saveCutOff(journal: string): Promise<void> {
  if (followedTurns().some((turn) => turn.journal === journal)) return
  const left = LeftSchema.safeParse(JSON.parse(await readFile(leftOf(journal), 'utf8').catch(() => 'null'))).data
  const chatId = left && resolveChat(left.chatId)
  if (!chatId || journalLength(journal) <= left.from) return forgetTurn(journal)
  const of = { chatId, sessionId: left.sessionId }
  const last = async () =>
    unwrap(await ChatReads.transcript({ ...of, inherited: false, live: false })).findLast(({ role }) => role === 'assistant')?.id
  const messageId = left.reply ?? (await last())
  if (messageId === undefined) return forgetTurn(journal)
  await saveChanges(await followChanges(of, journal, left.from), { ...of, messageId })
}

const FILES_AT_ONCE = 8

/**
 * Puts copies of the originals among the chat's versions, where the person and its agents can open them. The originals stay in the store, which
 * is closed to agents.
 */
async function amongVersions(turn: TurnChanges, files: readonly OwnVersion[]): Promise<OwnVersion[]> {
  const folder = path.join(workDir(turn.chatId), VERSIONS_FOLDER)
  // More may have been read of the journal since these were saved.
  const before = (await notedVersions(turn.chatId)).filter(({ journal }) => journal?.name === turn.journal)
  const known = new Map(before.flatMap((note) => note.files.map((file) => [file.was?.copy, file.copy])))
  return fewAtOnce(files, FILES_AT_ONCE, async ({ copy: original = '', ...version }) => {
    const noted = known.get(original)
    if (noted !== undefined && existsSync(noted)) return { ...version, copy: noted }
    // Undo only needs the original.
    if (version.size <= MAX_COPIED_BYTES && !mayKeep(freeBytes(workDir(turn.chatId)), version.size)) return version
    // Copying a film would take long. It gets a further name instead.
    const content = { file: original, ...(version.size > MAX_COPIED_BYTES && { spare: original }) }
    const copy = await keepCopy(content, folder, { file: version.hostPath, mode: version.was?.mode }).catch((error: unknown) => {
      capture(error, { chatId: turn.chatId })
      return undefined
    })
    return { ...version, ...(copy !== undefined && { copy }) }
  })
}

/** Keeps what files held before servers changed them. The reply's Undo leaves these alone. */
async function keepOfServers(turn: TurnChanges, reply: OnReply): Promise<void> {
  const changes = turn.ofServers.splice(0)
  if (!changes.length) return
  const isOutput = createBuildOutputCheck()
  for (const change of changes) {
    const file = 'changed' in change ? change.changed : 'removed' in change ? change.removed : undefined
    const { copy, size = 0 } = 'original' in change ? change.original : {}
    if (file === undefined || copy === undefined || size > MAX_COPIED_BYTES) continue
    if (!turn.mightWrite(file) || turn.isOwn(file) || file.split(path.sep).includes('.git') || isOutput(path.dirname(file))) continue
    await keepUnclaimed(reply, file, { file: copy, spare: copy })
  }
}

/** Adds what a file held to its versions, without a turn to whose Undo it belongs. Returns the path of the copy. */
export async function keepUnclaimed(reply: OnReply, file: string, held: OldContent): Promise<string | undefined> {
  const known = keptOf(await versionRecords(reply.chatId), file)
  const version = await keepVersion({ file, folder: path.join(workDir(reply.chatId), VERSIONS_FOLDER), held, ...known })
  if (version) await saveUnclaimed(reply, { ...version, hostPath: file, path: path.basename(file) })
  return version?.copy
}
