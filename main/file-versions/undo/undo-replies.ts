import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { type MessageId, StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { hashOf, keepVersion, readCopy } from '../keep-version.ts'
import { noteVersions, type Moved, type Noted, type OwnVersion, type StepBack } from '../noted-versions.ts'
import { carried, type Moves, movesFrom } from '../places/carried.ts'
import { foldersAround } from '../places/on-disk.ts'
import { placesOfChat, readerOfChat } from '../read-by-rules.ts'
import { CLOSED, openChat, type OpenChat, putBack, RestoreRefusal, writeDown } from '../restore.ts'
import { watchRepositories } from '../../shell/commands/git/made-repositories.ts'
import { sessionLayout } from '../../shell/paths/session-layout.ts'
import { changesUndone, saveLateChanges } from '../save-changes.ts'
import { trimVersions, VERSIONS_FOLDER, versionsFoldersIn } from '../trim-versions.ts'
import { keptOf, MOST_TOLD, saveOnLastReply } from '../version-records.ts'
import { findThings } from './find-things.ts'
import { moveBack } from './move-back.ts'
import { notesOf } from './notes-of-chat.ts'
import { permit, takeUnitBack } from './take-back.ts'
import { Things } from './things.ts'
import { trashMade, wholeOnes } from './trash-made.ts'
import { type Back, type UndoOfReply, whatGoesBack } from './what-goes-back.ts'
import { type Stays, UNKNOWN_CHANGE, WHY_IT_STAYS, WHY_LOST } from './stays-words.ts'
import { withoutPart } from './without-part.ts'

/** `was` is the place of something that is gone. */
type GoesBack = { file: string; to: string | null; copy?: string; isFolder?: boolean; was?: string }

/** `opens` is the path of what the file held before the reply, or of the file itself. */
type Stay = { name: string; reason: string; opens?: string }

/** A reply that changed files, and what Undo would do with them. */
type UndoableReply = {
  messageId: MessageId
  /** `to` is where the file goes, null for the trash. `copy` holds the content that it gets. */
  back: GoesBack[]
  /** What stays as it is, and why, in words for the person. */
  stay: Stay[]
  isUndone: boolean
}

const FILES_AT_ONCE = 8
const RECORDED_TOGETHER = 100

/** The replies that changed files on this computer, the oldest first. */
export async function undoableReplies(chatId: ChatId): Promise<UndoableReply[]> {
  const running = await saveLateChanges(chatId)
  const { notes, ...looked } = await look(chatId)
  const undos = await readUndos({ notes, ...looked })
  return undos.map(({ back, isUndone, reply, stay }) => {
    const programs = running.get(reply) ?? []
    const lost = notes.flatMap((note) => (note.reply === reply ? (note.lost ?? []) : []))
    return {
      messageId: StoreId.MessageSchema.parse(reply),
      back: back.map(toGoBack),
      stay: [
        ...stay.map(toStay),
        ...lost.map(({ at, why }) => ({ name: path.basename(at) || 'Other files', reason: WHY_LOST[why] ?? UNKNOWN_CHANGE })),
        ...programs.map((name) => ({ name, reason: 'Still running, and may change more' })),
      ],
      isUndone: isUndone && !programs.length && !lost.length,
    }
  })
}

const toGoBack = ({ file, isFolder, to, version, was }: Back): GoesBack => ({
  file,
  to,
  ...(version?.copy !== undefined && { copy: version.copy }),
  ...(isFolder && { isFolder }),
  ...(was !== undefined && { was }),
})

function toStay({ file, isThere, version, why }: UndoOfReply['stay'][number]): Stay {
  const copy = why !== 'already' && version?.copy !== undefined && existsSync(version.copy) ? version.copy : undefined
  const opens = copy ?? (isThere ? file : undefined)
  const reason = (why === 'no copy' && WHY_LOST[version?.was?.lost ?? '']) || WHY_IT_STAYS[why]
  return { name: path.basename(file), reason, ...(opens !== undefined && { opens }) }
}

async function look(chatId: ChatId) {
  const notes = await notesOf(chatId)
  const things = new Things(notes)
  let reader: ReturnType<typeof readerOfChat> | undefined
  const read: ReadFile = async (file) => (await (reader ??= readerOfChat({ chatId })))(file)
  await findThings(things)
  return { notes, placeOf: placesOfChat({ chatId }), read, things }
}

async function readUndos({ notes, placeOf, read, things }: Awaited<ReturnType<typeof look>>) {
  return fewAtOnce(whatGoesBack(notes, things), 1, async (undo) => {
    const earlier: UndoOfReply['stay'] = []
    const back = await fewAtOnce(undo.back, 1, async (each): Promise<Back> => {
      if (!each.parts) return each
      if (await hasOwnPart(read, each)) return { ...each, version: each.parts.at(-1), isMixed: true }
      if (!each.version) return each
      earlier.push({ file: each.file, why: 'changed', isThere: true })
      return { ...each, isPartly: true }
    })
    const mixed = await fewAtOnce(undo.stay, 1, async (each) => ({
      each,
      isMixed: each.why === 'changed' && (await hasOwnPart(read, each)),
    }))
    const parts = mixed.flatMap(({ each: { file, parts: own }, isMixed }) =>
      isMixed && own ? [{ file, to: file, version: own.at(-1), parts: own, isMixed }] : [],
    )
    const judged = await fewAtOnce([...back, ...parts], FILES_AT_ONCE, async (each) => ({
      each,
      why: await whyItStays(each, placeOf),
    }))
    const stay = judged.flatMap(({ each: { file, version }, why }) => (why ? [{ file, why, ...(version && { version }) }] : []))
    return {
      ...undo,
      back: judged.flatMap(({ each, why }) => (why ? [] : [each])),
      isUndone: undo.isUndone && !parts.length,
      stay: [...mixed.flatMap(({ each, isMixed }) => (isMixed ? [] : [each])), ...earlier, ...stay],
    }
  })
}

type ReadFile = OpenChat['read']

type Parts = { file: string; parts?: readonly OwnVersion[] | undefined }

/**
 * What a text would be without all parts of a turn; undefined if that can't be told from what the person has written since. The result gets
 * among the chat's copies, so `read` reads only what the chat may know.
 */
async function withoutTurn(read: ReadFile, { file, parts = [] }: Parts) {
  if (!parts.length || !parts.every(({ copy, left, leftCopy }) => left && existsSync(copy ?? '') && existsSync(leftCopy ?? '')))
    return undefined
  const now = await read(file).catch(() => undefined)
  let merged = now
  for (const [index, { copy = '', hash, left = '', leftCopy = '' }] of parts.entries()) {
    const [found, was] = [readCopy({ copy, hash }), readCopy({ copy: leftCopy, hash: left ?? '' })]
    merged = merged && found && was && withoutPart({ found, left: was, now: merged }, { leavesReplaced: index > 0 })
  }
  return now && merged && { merged, isChanged: hashOf(merged) !== hashOf(now) }
}

const hasOwnPart = async (read: ReadFile, of: Parts) => (await withoutTurn(read, of))?.isChanged ?? false

async function whyItStays({ file, unit, version }: Back, placeOf: ReturnType<typeof placesOfChat>): Promise<Stays | undefined> {
  const isGone = ({ was }: StepBack) => was?.size !== undefined && was.link === undefined && !existsSync(was.copy ?? '')
  if (unit?.steps.some(isGone)) return 'no copy'
  if (!version) return undefined
  // This computer has no notes about older replies, so what the chat may change now decides.
  if (version.real === undefined && (await placeOf(file)) === undefined) return 'closed'
  // Whether somebody has edited the copy is only seen when it is read.
  const size = version.copy === undefined ? undefined : (await stat(version.copy).catch(() => undefined))?.size
  return size === version.size ? undefined : 'no copy'
}

/** Keeps a text without a turn's parts, so that it can be put back like any version. */
async function keepMixed({ chatId, read, records }: OpenChat, { file, parts, version }: Parts & Pick<Back, 'version'>) {
  const folder = path.join(workDir(chatId), VERSIONS_FOLDER)
  const held = (await withoutTurn(read, { file, parts }))?.merged
  const kept = held && (await keepVersion({ file, folder, held, ...keptOf(records, file) }))
  return kept && { ...version, ...kept, was: undefined }
}

type UndoneReply = {
  /** The names of the files that were put back. */
  restored: string[]
  /** The names of new files, which are now in the trash. */
  trashed: string[]
  /** Files that couldn't be undone, and why. */
  refused: { name: string; reason: string }[]
}

const underWay = new Map<ChatId, { done: number; all: number }>()
/** The progress of a running undo; null while there is none. */
export const undoProgress = (chatId: ChatId): { done: number; all: number } | null => underWay.get(chatId) ?? null

type ReplyToUndo = { chatId: ChatId; messageId: MessageId }

/** Undoes what a reply changed. Each file can be brought forward again from its versions. A file that fails doesn't hold up the others. */
export const undoReplyFiles = ({ chatId, messageId }: ReplyToUndo): Promise<UndoneReply> =>
  inTurn(`restore ${chatId}`, async () => {
    await saveLateChanges(chatId)
    const looked = await look(chatId)
    const undo = (await readUndos(looked)).find(({ reply }) => reply === messageId)
    if (!undo?.back.length) return { restored: [], trashed: [], refused: [] }
    const setStartersAside = await watchMadeRepositories(chatId, looked.notes, undo.back)
    try {
      return await takeBack(await openChat(chatId), messageId, undo)
    } finally {
      setStartersAside?.()
      changesUndone(messageId)
      underWay.delete(chatId)
    }
  })

/** A repository that agents have made is checked when it comes back, as after the command that made it. The person's own are as they were. */
async function watchMadeRepositories(chatId: ChatId, notes: readonly Noted[], back: readonly Back[]) {
  const made = notes.flatMap((note) => note.made?.map(({ real }) => real) ?? [])
  if (!made.length || !back.some(({ isFolder, to, unit }) => unit || (isFolder && to !== null))) return undefined
  const setAside = watchRepositories(await sessionLayout({ chatId }))
  return () => setAside((top) => made.some((place) => isAtOrIn(place, top)))
}

async function takeBack(chat: OpenChat, reply: string, { back, vanished }: Pick<UndoOfReply, 'back' | 'vanished'>): Promise<UndoneReply> {
  const { chatId } = chat
  const progress = { done: 0, all: back.length }
  underWay.set(chatId, progress)
  const undone: UndoneReply = { restored: [], trashed: [], refused: [] }
  const isBack = (file: string, names = undone.restored) => void (progress.done++, names.push(path.basename(file)))
  const refuse = (files: readonly string[], error: unknown) => {
    if (!(error instanceof RestoreRefusal)) captureFor('file-versions')(error)
    const reason = error instanceof RestoreRefusal ? error.message : CLOSED
    progress.done += files.length
    undone.refused.push(...files.map((file) => ({ name: path.basename(file), reason })))
  }

  const isMove = (each: Back) => each.to !== null && each.id !== undefined
  const moves = back.filter(isMove)
  const made = new Set(back.filter(({ to }) => to === null))
  const trashed: string[] = []
  const gone: string[] = []
  const trash = async (of: readonly Back[], after: Moves) => {
    const places = of.map((each) => ({ made: each, place: carried(each.file, after) }))
    await fewAtOnce(await wholeOnes(places), FILES_AT_ONCE, async (things) => {
      const all = things.map((thing) => thing.made)
      for (const each of all) made.delete(each)
      try {
        await trashMade(chat, things[0])
        trashed.push(things[0].place)
        gone.push(...all.flatMap(({ id, notedId = id }) => notedId ?? []))
        for (const { file } of all) isBack(file, undone.trashed)
      } catch (error) {
        refuse(
          all.map(({ file }) => file),
          error,
        )
      }
    })
  }

  const wanted = new Set(back.map(({ to }) => to))
  const holders = new Set(back.flatMap(({ to }) => (to === null ? [] : foldersAround(to))))
  /** A new file may also have taken the place of a folder to which something comes back. */
  const isInTheWay = ({ file, isFolder }: Back) => foldersAround(file).some((each) => wanted.has(each)) || (!isFolder && holders.has(file))
  const clear = (after: Moves) => trash(Array.from(made).filter(isInTheWay), after)
  const moved = await moveBack(chat, moves, { clear, refuse })
  const after = movesFrom(moved)
  // What comes back from a copy needs its place too.
  await clear(after)
  const note = (of: { back?: string[]; moved?: Moved[]; gone?: string[] }) => noteVersions(chatId, { reply, kind: 'undone', ...of })
  // Note the moves now. If the app is killed next, it must still know where things are.
  if (vanished.length + moved.length + gone.length > 0) await note({ moved: [...vanished, ...moved], gone })
  const isMoved = new Set(moved.map(({ from }) => from))
  for (const each of moves) if (isMoved.has(each.file) && !each.version) isBack(each.to ?? each.file)

  // Nothing is restored over what couldn't be moved away, nor into it.
  const stuck = new Set(moves.map(({ file }) => file)).difference(isMoved)
  const isTaken = ({ file, to }: Back) => to === file && foldersAround(file).some((each) => stuck.has(each))
  const wantedBack = back.filter(({ file, id, version }) => version && (id === undefined || isMoved.has(file)))
  for (const { file } of wantedBack.filter(isTaken)) refuse([file], new RestoreRefusal('Something else is in its place.'))

  // Recorded in groups. Whatever isn't recorded when the app is killed can't be brought forward again.
  const restores = wantedBack.filter((each) => !isTaken(each))
  const flush = restores.length <= RECORDED_TOGETHER
  for (let start = 0; start < restores.length; start += RECORDED_TOGETHER) {
    const tried = await fewAtOnce(
      restores.slice(start, start + RECORDED_TOGETHER),
      FILES_AT_ONCE,
      async ({ file, isMixed, isPartly, parts, to, version }) => {
        // If the folder around a file couldn't be moved back, the file is restored where it is.
        const place = to === file ? to : carried(file, after)
        const own = isMixed ? await keepMixed(chat, { file: place, parts, version }) : version
        const { copy, hash = '', number, real, was } = own ?? {}
        const kept = { copy, file: place, flush, hash, isOverLink: !isMixed, number, real: real === undefined ? undefined : place, was }
        const put = await putBack(chat, kept).catch((error: unknown) => refuse([file], error))
        return put && { ...put, restored: { ...put.restored, ...(isPartly && { isPartly }) } }
      },
    )
    const put = tried.filter((each) => each !== undefined)
    await writeDown(chat, put, { isTold: start < MOST_TOLD, undoes: reply }).then(
      () => put.forEach(({ file }) => isBack(file)),
      (error: unknown) =>
        refuse(
          put.map(({ file }) => file),
          error,
        ),
    )
  }

  const others: string[] = []
  for (const each of back) {
    const place = each.to === each.file ? each.to : carried(each.file, after)
    if (!each.unit && each.mode === undefined) continue
    try {
      if (each.unit) await takeUnitBack(chat, place, each.unit)
      if (each.mode !== undefined) await permit(chat, place, each.mode)
      if (each.id === undefined && !each.version) isBack(place)
      others.push(place)
    } catch (error) {
      refuse([place], error)
    }
  }

  const before = gone.length
  await trash([...made], after)
  // If nothing came back, the reply isn't undone.
  if (undone.restored.length + undone.trashed.length > 0) await note({ back: others, gone: gone.slice(before) })
  if (moved.length + trashed.length)
    await saveOnLastReply(chatId, true, [{ files: [], kind: 'restored', moved: moved.map(({ from, to }) => ({ from, to })), trashed }])
  await trimVersions(versionsFoldersIn(workDir(chatId)))
  const [first] = undone.refused
  if (first && !undone.restored.length && !undone.trashed.length) throw new RestoreRefusal(first.reason)
  return undone
}
