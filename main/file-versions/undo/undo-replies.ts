import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { thisDevice, workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { type MessageId, StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { saveCutOffTurns } from '../cut-off-turns.ts'
import { hashOf, keepVersion, readCopy } from '../keep-version.ts'
import { noteVersions, notedVersions, type Moved, type Noted, type OwnVersion } from '../noted-versions.ts'
import { carried, type Moves, movesFrom } from '../places/carried.ts'
import { foldersAround } from '../places/on-disk.ts'
import { placesOfChat, readerOfChat } from '../read-by-rules.ts'
import { CLOSED, openChat, type OpenChat, putBack, RestoreRefusal, writeDown } from '../restore.ts'
import { trimVersions, VERSIONS_FOLDER, versionsFoldersIn } from '../trim-versions.ts'
import { keptOf, MOST_TOLD, saveOnLastReply, versionRecords } from '../version-records.ts'
import { findThings } from './find-things.ts'
import { moveBack } from './move-back.ts'
import { FOLDER, Things } from './things.ts'
import { trashMade, wholeOnes } from './trash-made.ts'
import { type Back, type UndoOfReply, whatGoesBack, type WithUnsure } from './what-goes-back.ts'
import { type Stays, WHY_IT_STAYS } from './stays-words.ts'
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
  /** What changed while a program of the turn ran, and may be somebody else's doing. It goes back only if the person says so. */
  meanwhile: GoesBack[]
  /** What stays as it is, and why, in words for the person. */
  stay: Stay[]
  isUndone: boolean
}

const FILES_AT_ONCE = 8
const RECORDED_TOGETHER = 100

/** The replies that changed files on this computer, the oldest first. */
export async function undoableReplies(chatId: ChatId): Promise<UndoableReply[]> {
  const looked = await look(chatId)
  const [sure, all] = [await readUndos(looked, false), await readUndos(looked, () => true)]
  const replies = new Set([...all, ...sure].map(({ reply }) => reply))
  return Array.from(replies, (reply) => {
    const own = sure.find((undo) => undo.reply === reply)
    const whole = all.find((undo) => undo.reply === reply)
    const keyOf = ({ file, to, version }: Back) => JSON.stringify([file, to, version?.hash])
    const isOwn = new Set(own?.back.map(keyOf))
    const meanwhile = whole?.back.filter((each) => !isOwn.has(keyOf(each))) ?? []
    const isMeanwhile = new Set(meanwhile.map(({ file }) => file))
    const isTold = new Set([...(own?.back ?? []), ...(own?.stay ?? [])].map(({ file }) => file))
    /** What may be somebody else's doing and can't come back is said, too. */
    const lost = whole?.stay.filter(({ file, why }) => why === 'no copy' && !isTold.has(file)) ?? []
    return {
      messageId: StoreId.MessageSchema.parse(reply),
      back: own?.back.map(toGoBack) ?? [],
      meanwhile: meanwhile.map(toGoBack),
      stay: [
        ...[...(own?.stay ?? []), ...lost].filter(({ file }) => !isMeanwhile.has(file)).map(toStay),
        ...(own?.unseen ?? []).map((folder) => ({
          name: path.basename(folder),
          reason: 'Programs also worked here, and may have changed more than this list shows',
        })),
      ],
      isUndone: (own ?? whole)?.isUndone ?? false,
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
  return { name: path.basename(file), reason: WHY_IT_STAYS[why], ...(opens !== undefined && { opens }) }
}

async function look(chatId: ChatId) {
  await saveCutOffTurns()
  const notes = await notesOf(chatId)
  const things = new Things(notes)
  let reader: ReturnType<typeof readerOfChat> | undefined
  const read: ReadFile = async (file) => (await (reader ??= readerOfChat({ chatId })))(file)
  return { found: await findThings(things), notes, placeOf: placesOfChat({ chatId }), read, things }
}

async function readUndos({ notes, placeOf, read, ...looked }: Awaited<ReturnType<typeof look>>, withUnsure: WithUnsure) {
  return fewAtOnce(whatGoesBack(notes, { ...looked, withUnsure }), 1, async (undo) => {
    const back = await fewAtOnce(undo.back, 1, async (each) =>
      each.mixed && (await hasOwnPart(read, each.file, each.mixed)) ? { ...each, version: each.mixed, isMixed: true } : each,
    )
    const mixed = await fewAtOnce(undo.stay, 1, async (each) => ({
      each,
      isMixed: each.why === 'changed' && each.version !== undefined && (await hasOwnPart(read, each.file, each.version)),
    }))
    const parts = mixed.flatMap(({ each: { file, version }, isMixed }) =>
      isMixed && version ? [{ file, to: file, version, isMixed }] : [],
    )
    const judged = await fewAtOnce([...back, ...parts], FILES_AT_ONCE, async (each) => ({
      each,
      why: await whyItStays(each, placeOf),
    }))
    const stay = judged.flatMap(({ each: { file }, why }) => (why ? [{ file, why }] : []))
    return {
      ...undo,
      back: judged.flatMap(({ each, why }) => (why ? [] : [each])),
      isUndone: undo.isUndone && !parts.length,
      stay: [...mixed.flatMap(({ each, isMixed }) => (isMixed ? [] : [each])), ...stay],
    }
  })
}

type ReadFile = OpenChat['read']

/**
 * What a text would be without a turn's part; undefined if that can't be told from what the person has written since. The result gets among
 * the chat's copies, so `read` reads only what the chat may know.
 */
async function withoutTurn(read: ReadFile, file: string, { copy, hash, left, leftCopy }: OwnVersion) {
  if (copy === undefined || leftCopy === undefined || !left) return undefined
  const now = await read(file).catch(() => undefined)
  if (!now || !existsSync(copy) || !existsSync(leftCopy)) return undefined
  const [found, was] = [readCopy({ copy, hash }), readCopy({ copy: leftCopy, hash: left })]
  const merged = found && was && withoutPart({ found, left: was, now })
  return merged && { merged, isChanged: hashOf(merged) !== hashOf(now) }
}

const hasOwnPart = async (read: ReadFile, file: string, version: OwnVersion) => (await withoutTurn(read, file, version))?.isChanged ?? false

async function whyItStays({ file, version }: Back, placeOf: ReturnType<typeof placesOfChat>): Promise<Stays | undefined> {
  if (!version) return undefined
  // This computer has no notes about older replies, so what the chat may change now decides.
  if (version.real === undefined && (await placeOf(file)) === undefined) return 'closed'
  // Whether somebody has edited the copy is only seen when it is read.
  const size = version.copy === undefined ? undefined : (await stat(version.copy).catch(() => undefined))?.size
  return size === version.size ? undefined : 'no copy'
}

/** This computer's notes. For replies of older builds there are only the chat's own records. */
async function notesOf(chatId: ChatId): Promise<Noted[]> {
  const all = await notedVersions(chatId)
  // If a full disk kept a note from reaching the reply, it is noted again later. Only the later one counts.
  const isAgain = ({ kind, reply }: Noted, at: number) =>
    kind === 'original' && all.some((later, index) => index > at && later.kind === kind && later.reply === reply)
  const notes = all.filter((note, at) => !isAgain(note, at))
  const noted = new Set(notes.map(({ reply }) => reply))
  const records = (await versionRecords(chatId)).filter(({ device, messageId }) => device === thisDevice() && !noted.has(messageId))
  const older = Map.groupBy(records, ({ messageId }) => messageId)
  return [
    ...Array.from(older, ([reply, own]) => {
      const files = own.filter(({ kind }) => kind === 'original').map((version) => ({ ...version, hostPath: version.file }))
      return { reply, kind: 'original', files: files.map((file) => withWhatWasLeft(file, own)) }
    }),
    ...notes.map((note) => {
      if (note.kind !== 'original') return note
      const handedOver = notes.filter(({ kind, reply }) => kind === 'reply' && reply === note.reply).flatMap(({ files }) => files)
      return { ...note, files: note.files.map((file) => withWhatWasLeft(file, handedOver)) }
    }),
  ]
}

type Left = { hostPath: string; left?: string | null | undefined }
/** Fills in how a turn left a file that its reply handed over: as that version. */
function withWhatWasLeft<File extends Left>(file: File, handedOver: readonly { hash: string; hostPath: string; kind?: string }[]): File {
  if (file.left !== undefined) return file
  const own = handedOver.findLast(({ hostPath, kind = 'reply' }) => kind === 'reply' && hostPath === file.hostPath)
  return own ? { ...file, left: own.hash } : file
}

/** Keeps a text without a turn's part, so that it can be put back like any version. */
async function keepMixed({ chatId, read, records }: OpenChat, file: string, version: OwnVersion): Promise<OwnVersion | undefined> {
  const folder = path.join(workDir(chatId), VERSIONS_FOLDER)
  const held = (await withoutTurn(read, file, version))?.merged
  const kept = held && (await keepVersion({ file, folder, held, ...keptOf(records, file) }))
  return kept && { ...version, ...kept }
}

type UndoneReply = {
  /** The names of the files that were put back. */
  restored: string[]
  /** The names of new files, which are now in the trash. */
  trashed: string[]
  /** Files that couldn't be undone, and why. */
  refused: { name: string; reason: string }[]
  /** Where the chosen things are now. Another reply that changed them may be undone next. */
  chosen?: string[]
}

const underWay = new Map<ChatId, { done: number; all: number }>()
/** The progress of a running undo; null while there is none. */
export const undoProgress = (chatId: ChatId): { done: number; all: number } | null => underWay.get(chatId) ?? null

/** `withMeanwhile` can be the places of the things that the person has chosen. */
type ReplyToUndo = { chatId: ChatId; messageId: MessageId; withMeanwhile?: boolean | readonly string[] }

/**
 * Undoes what a reply changed, and `withMeanwhile` also what changed while its programs ran. Each file can be brought forward again from its
 * versions. A file that fails doesn't hold up the others.
 */
export const undoReplyFiles = ({ chatId, messageId, withMeanwhile = true }: ReplyToUndo): Promise<UndoneReply> =>
  inTurn(`restore ${chatId}`, async () => {
    const chosen = typeof withMeanwhile === 'boolean' ? undefined : new Set(withMeanwhile)
    const withUnsure = chosen ? isAmong(chosen) : withMeanwhile === true && (() => true)
    const undo = (await readUndos(await look(chatId), withUnsure)).find(({ reply }) => reply === messageId)
    const stay = undo?.stay.filter(({ file, why }) => chosen?.has(file) && why !== 'already') ?? []
    const refused = stay.map(({ file, why }) => ({ name: path.basename(file), reason: `${WHY_IT_STAYS[why]}.` }))
    if (!undo?.back.length) return { restored: [], trashed: [], refused, ...(chosen && { chosen: Array.from(chosen) }) }
    try {
      const { moved, ...undone } = await takeBack(await openChat(chatId), messageId, undo)
      const after = movesFrom(moved)
      return {
        ...undone,
        refused: [...undone.refused, ...refused],
        ...(chosen && { chosen: Array.from(chosen, (place) => carried(place, after)) }),
      }
    } finally {
      underWay.delete(chatId)
    }
  })

/** A new folder is chosen with anything in it. It stays if something else in it does. */
function isAmong(chosen: ReadonlySet<string>): WithUnsure {
  const around = new Set(Array.from(chosen).flatMap(foldersAround))
  return ({ contents }, { path: at }) => chosen.has(at) || (around.has(at) && contents.some(({ left }) => left === FOLDER))
}

type TakenBack = UndoneReply & { moved: readonly Moved[] }

async function takeBack(chat: OpenChat, reply: string, { back, vanished }: Pick<UndoOfReply, 'back' | 'vanished'>): Promise<TakenBack> {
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
    const places = of.map((each) => ({ each, id: each.id ?? '', isFolder: each.isFolder ?? false, place: carried(each.file, after) }))
    await fewAtOnce(await wholeOnes(places), FILES_AT_ONCE, async ({ things, place }) => {
      for (const { each } of things) made.delete(each)
      try {
        await trashMade(chat, place, things[0])
        trashed.push(place)
        gone.push(...new Set(things.flatMap(({ each, id }) => [id, each.notedId ?? id])))
        for (const { each } of things) isBack(each.file, undone.trashed)
      } catch (error) {
        refuse(
          things.map(({ each }) => each.file),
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
  const note = (of: { moved?: Moved[]; gone?: string[] }) => noteVersions(chatId, { reply, kind: 'undone', ...of })
  // Note the moves now. If the app is killed next, it must still know where things are.
  const isNoted = vanished.length + moved.length + gone.length > 0
  if (isNoted) await note({ moved: [...vanished, ...moved], gone })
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
      async ({ file, isMixed, to, version }) => {
        // If the folder around a file couldn't be moved back, the file is restored where it is.
        const place = to === file ? to : carried(file, after)
        const { copy, hash = '', number, real } = (isMixed && version ? await keepMixed(chat, place, version) : version) ?? {}
        const kept = { copy, file: place, flush, hash, isOverLink: !isMixed, number, real: real === undefined ? undefined : place }
        return putBack(chat, kept).catch((error: unknown) => refuse([file], error))
      },
    )
    const put = tried.filter((each) => each !== undefined)
    await writeDown(chat, put, { isTold: start < MOST_TOLD }).then(
      () => put.forEach(({ file }) => isBack(file)),
      (error: unknown) =>
        refuse(
          put.map(({ file }) => file),
          error,
        ),
    )
  }

  const before = gone.length
  await trash([...made], after)
  // If nothing came back, the reply isn't undone.
  const isUndone = undone.restored.length + undone.trashed.length > 0
  if (gone.length > before || (isUndone && !isNoted)) await note({ gone: gone.slice(before) })
  if (moved.length + trashed.length)
    await saveOnLastReply(chatId, true, [{ files: [], kind: 'restored', moved: moved.map(({ from, to }) => ({ from, to })), trashed }])
  await trimVersions(versionsFoldersIn(workDir(chatId)))
  const [first] = undone.refused
  if (first && !undone.restored.length && !undone.trashed.length) throw new RestoreRefusal(first.reason)
  return { ...undone, moved }
}
