import { existsSync } from 'node:fs'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { awayMounts, mountOf } from '@tesselwick/workspace/lib/files/mount-table.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { type MessageId, StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { keptElsewhere } from '../../base/files/own-data.ts'
import { flushDisks } from '../../files/finder-placing/flush-copies.ts'
import { forgetOriginals } from '../../shell/changes/forget-originals.ts'
import { watchRepositories } from '../../shell/commands/git/made-repositories.ts'
import { topsOf } from '../../shell/commands/git/places-in-journal.ts'
import { sessionLayout } from '../../shell/paths/session-layout.ts'
import { currentHash, keepVersion } from '../keep-version.ts'
import { noteVersions, notedVersions, type StepBack } from '../noted-versions.ts'
import { carried, type Moves, movesFrom } from '../places/carried.ts'
import { foldersAround } from '../places/on-disk.ts'
import { closedToAgents, readerOfChat } from '../read-by-rules.ts'
import { CLOSED, openChat, type OpenChat, putBack, RestoreRefusal, writeDown } from '../restore.ts'
import { changesUndone, repliesWithoutRoom, saveLateChanges } from '../save-changes.ts'
import { trimVersions, VERSIONS_FOLDER, versionsFoldersIn } from '../trim-versions.ts'
import { keptOf, MOST_TOLD, saveOnLastReply } from '../version-records.ts'
import { leftToUndo } from './left-to-undo.ts'
import { moveBack } from './move-back.ts'
import { notesOf, type ReplyNotes } from './notes-of-chat.ts'
import { UNKNOWN_CHANGE, WHY_IT_STAYS, WHY_LOST } from './stays-words.ts'
import { permit, putAnew, takeUnitBack } from './take-back.ts'
import { trashMade, wholeOnes } from './trash-made.ts'
import { type Back, type Staying, type UndoOfReply, whatGoesBack } from './what-goes-back.ts'

/** `was` is the place of something that is gone. */
type GoesBack = { file: string; to: string | null; copy?: string; isFolder?: boolean; was?: string }

/** `file` is where it is, if that is known. `opens` is the path of what the file held before the reply, or of the file itself. */
type Stay = { file?: string; name: string; reason: string; opens?: string }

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
  const { all, notes } = await look(chatId)
  const versions = new Map((await notedVersions(chatId)).flatMap(({ files }) => files.map(({ copy, was }) => [was?.copy, copy])))
  const copyOf = (original: string | undefined) => (original === undefined ? undefined : (versions.get(original) ?? original))
  const full = new Set<string>(repliesWithoutRoom(chatId))
  // Programs that outlive a reply can change more after another was undone.
  const replies = Map.groupBy(all, ({ reply }) => reply)
  for (const reply of full) replies.getOrInsert(reply, [])
  return Array.from(replies, ([reply, parts]) => {
    const programs = running.get(reply) ?? []
    const lost = notes.flatMap((note) => (note.reply === reply ? note.lost : []))
    return {
      messageId: StoreId.MessageSchema.parse(reply),
      back: parts.flatMap(({ back }) =>
        back.map(({ content, file, isFolder, to, was }) => ({ file, to, copy: copyOf(content?.was.copy), isFolder, was })),
      ),
      stay: [
        ...parts.flatMap(({ stay }) => stay.map((each) => toStay(each, copyOf(each.row?.was?.copy)))),
        ...lost.map(({ at, why }) => ({ name: path.basename(at) || 'Other files', reason: WHY_LOST[why] ?? UNKNOWN_CHANGE })),
        ...programs.map((name) => ({ name, reason: 'Still running, and may change more' })),
        ...(full.has(reply) ? [{ name: 'What this reply changed', reason: 'The disk is full' }] : []),
      ],
      isUndone: parts.every(({ isUndone }) => isUndone) && !programs.length && !lost.length && !full.has(reply),
    }
  })
}

function toStay({ file, isThere, row, why }: Staying, copy: string | undefined): Stay {
  const opens = why !== 'already' && copy !== undefined && existsSync(copy) ? copy : isThere ? file : undefined
  const isMissing = !isThere && (why === 'moved' || why === 'no copy')
  const reason = (why === 'no copy' && WHY_LOST[row?.was?.lost ?? '']) || WHY_IT_STAYS[isMissing && isDiskAway(file, row) ? 'away' : why]
  return { file, name: path.basename(file), reason, opens }
}

/** Which disks were there earlier isn't known after a restart. Then only the place of an original tells. */
function isDiskAway(file: string, row: StepBack | undefined): boolean {
  const store = keptElsewhere(row?.was?.copy ?? '')
  return mountOf(file, awayMounts()) !== undefined || (store !== undefined && !existsSync(path.resolve(store, '../..')))
}

async function look(chatId: ChatId) {
  const notes = await notesOf(chatId)
  let reader: ReturnType<typeof readerOfChat> | undefined
  const read = async (file: string) => (await (reader ??= readerOfChat({ chatId })))(file)
  return { notes, ...(await whatGoesBack(notes, { isNever: await closedToAgents({ chatId }), read })) }
}

/** What a file gets, as a version that can be put back. */
async function versionOf({ chatId, records }: OpenChat, file: string, { bytes, was }: NonNullable<Back['content']>) {
  if (bytes) {
    const kept = await keepVersion({ file, folder: path.join(workDir(chatId), VERSIONS_FOLDER), held: bytes, ...keptOf(records, file) })
    return kept && { ...kept, was: undefined }
  }
  const hash = (await currentHash(was.copy ?? '')) ?? ''
  const listed = records.findLast((record) => record.hash === hash && record.copy !== undefined && existsSync(record.copy))
  return { copy: listed?.copy, original: was.copy, hash, number: listed?.number, was }
}

type UndoneReply = {
  /** The names of the files that were put back. */
  restored: string[]
  /** The names of new files, which are now in the trash. */
  trashed: string[]
  /** Files that couldn't be undone, and why. */
  refused: { name: string; reason: string }[]
}

const underWay = new Map<ChatId, { settled: ReadonlySet<Back>; all: number }>()
/** The progress of a running undo; null while there is none. */
export function undoProgress(chatId: ChatId): { done: number; all: number } | null {
  const { all, settled } = underWay.get(chatId) ?? {}
  return settled && all !== undefined ? { done: settled.size, all } : null
}

type ReplyToUndo = { chatId: ChatId; messageId: MessageId }

/** Undoes what a reply changed. Each file can be brought forward again from its versions. A file that fails doesn't hold up the others. */
export const undoReplyFiles = ({ chatId, messageId }: ReplyToUndo): Promise<UndoneReply> =>
  inTurn(`restore ${chatId}`, async () => {
    await saveLateChanges(chatId)
    const undone: UndoneReply = { restored: [], trashed: [], refused: [] }
    const parts = (await look(chatId)).all.filter(({ back, reply }) => reply === messageId && back.length).length
    for (let part = 0; part < parts; part++) {
      const { all, notes, steps } = await look(chatId)
      const undo = all.findLast(({ back, reply }) => reply === messageId && back.length)
      if (!undo) break
      const setStartersAside = await watchMadeRepositories(chatId, notes, undo.back)
      try {
        const done = await takeBack(await openChat(chatId), undo, undone)
        // If nothing came back, the reply isn't undone.
        if (done.length) {
          const now = leftToUndo(notes, steps, undo.index, done)
          await noteVersions(chatId, { reply: messageId, kind: 'undone', now })
          // Thousands can take a while.
          void forgetOriginals(unneeded(notes, now)).catch(captureFor('file-versions'))
        }
      } finally {
        setStartersAside?.()
        changesUndone(chatId)
        underWay.delete(chatId)
      }
    }
    await trimVersions(versionsFoldersIn(workDir(chatId)))
    const [first] = undone.refused
    if (first && !undone.restored.length && !undone.trashed.length) throw new RestoreRefusal(first.reason)
    return undone
  })

/** The originals that nobody needs any more to undo a reply. What a turn has left can be another turn's original. */
function unneeded(before: readonly ReplyNotes[], now: readonly ReplyNotes[]): string[] {
  const changesOf = (replies: readonly ReplyNotes[]) =>
    replies
      .flatMap(({ steps, units }) => [...steps, ...units.flatMap((unit) => unit.steps)])
      .flatMap((step) => [step, ...(step.before ?? [])])
  const needed = new Set(changesOf(now).flatMap(({ left, was }) => [left?.copy, was?.copy]))
  return changesOf(before).flatMap(({ was }) => (was?.copy === undefined || needed.has(was.copy) ? [] : was.copy))
}

/**
 * A repository that agents have made is checked when it comes back, as after the command that made it. A single file can complete it. The
 * person's own are as they were.
 */
async function watchMadeRepositories(chatId: ChatId, notes: readonly ReplyNotes[], back: readonly Back[]) {
  const made = notes.flatMap(({ steps }) => steps.flatMap(({ at, to }) => (to === undefined && at !== undefined ? [at] : [])))
  const tops = new Set(back.flatMap(({ to }) => (to === null ? [] : topsOf(to))))
  if (!made.length || !(tops.size || back.some(({ isFolder, to, unit }) => unit || (isFolder && to !== null)))) return undefined
  const setAside = watchRepositories(await sessionLayout({ chatId }), Array.from(tops))
  return () =>
    setAside((top) => {
      const isBare = !existsSync(path.join(top, '.git'))
      return made.some((place) => isAtOrIn(place, top) || (isBare && topsOf(place).includes(top)))
    })
}

/** Returns what has gone back. */
async function takeBack(chat: OpenChat, { back, reply }: UndoOfReply, undone: UndoneReply): Promise<Back[]> {
  const { chatId } = chat
  const settled = new Set<Back>()
  underWay.set(chatId, { settled, all: back.length })
  const failed = new Set<Back>()
  const refuse = (all: readonly Back[], error: unknown) => {
    if (!(error instanceof RestoreRefusal)) captureFor('file-versions')(error)
    const reason = error instanceof RestoreRefusal ? error.message : CLOSED
    for (const each of all) settled.add(each)
    for (const each of all) if (!failed.has(each)) undone.refused.push({ name: path.basename(each.file), reason })
    for (const each of all) failed.add(each)
  }

  const made = new Set(back.filter(({ to }) => to === null))
  const trashed: string[] = []
  const trash = async (of: readonly Back[], after: Moves) => {
    const places = of.map((each) => ({ made: each, place: carried(each.file, after) }))
    await fewAtOnce(await wholeOnes(places), FILES_AT_ONCE, async (things) => {
      const all = things.map((thing) => thing.made)
      for (const each of all) made.delete(each)
      try {
        await trashMade(chat, things[0])
        trashed.push(things[0].place)
        for (const each of all) settled.add(each)
        undone.trashed.push(...all.map(({ file }) => path.basename(file)))
      } catch (error) {
        refuse(all, error)
      }
    })
  }

  const wanted = new Set(back.map(({ to }) => to))
  const holders = new Set(back.flatMap(({ to }) => (to === null ? [] : foldersAround(to))))
  /** A new file may also have taken the place of a folder to which something comes back. */
  const isInTheWay = (place: string, { isFolder }: Back) =>
    foldersAround(place).some((each) => wanted.has(each)) || (!isFolder && holders.has(place))
  const clear = (after: Moves) =>
    trash(
      Array.from(made).filter((each) => isInTheWay(carried(each.file, after), each)),
      after,
    )
  const moves = back.filter(({ id, to }) => to !== null && id !== undefined)
  const moved = await moveBack(chat, moves, { clear, refuse, settle: (each) => each.content || settled.add(each) })
  const after = movesFrom(moved)
  // What comes back from a copy needs its place too.
  await clear(after)
  /** If the folder around something couldn't be moved back, it is restored where it is. */
  const placeOf = ({ file, to, was }: Back) => (was === undefined ? carried(file, after) : (to ?? file))

  // Recorded in groups. Whatever isn't recorded when the app is killed can't be brought forward again.
  const restores = back.filter((each) => each.content && !failed.has(each))
  const flush = restores.length <= RECORDED_TOGETHER
  for (let start = 0; start < restores.length; start += RECORDED_TOGETHER) {
    const group = restores.slice(start, start + RECORDED_TOGETHER)
    const tried = await fewAtOnce(group, FILES_AT_ONCE, async (each) => {
      const file = placeOf(each)
      try {
        const { copy } = each.content?.was ?? {}
        // What it held may have been in something that has just come back.
        const was = copy === undefined ? {} : { copy: carried(copy, after) }
        const version = each.content && (await versionOf(chat, file, { ...each.content, was: { ...each.content.was, ...was } }))
        if (!version) return undefined
        const put = await putBack(chat, {
          ...version,
          file,
          real: file,
          flush,
          isOverLink: !each.content?.bytes,
          seen: each.thing?.stats ?? null,
        })
        settled.add(each)
        return put
      } catch (error) {
        return refuse([each], error)
      }
    })
    const put = tried.filter((each) => each !== undefined)
    await writeDown(chat, put, { isTold: start < MOST_TOLD, undoes: reply }).catch((error: unknown) => refuse(group, error))
  }

  for (const each of back) {
    if (each.to === null || failed.has(each)) continue
    try {
      if (each.unit) {
        // It can hold all that is left of what couldn't come back.
        if (failed.values().some(({ to, unit }) => to !== null && !unit)) throw new RestoreRefusal(`${WHY_IT_STAYS.next}.`)
        await takeUnitBack(chat, placeOf(each), each.unit)
      } else if (each.was !== undefined && !each.content) await putAnew(chat, placeOf(each), each.found)
      else if (each.mode !== undefined) await permit(chat, placeOf(each), each.mode)
      settled.add(each)
      undone.restored.push(path.basename(each.file))
    } catch (error) {
      refuse([each], error)
    }
  }
  // What is new may be all that there is of what couldn't come back.
  const isAway = failed.values().some(({ id, to, was }) => to !== null && (id ?? was) !== undefined)
  if (isAway) refuse([...made], new RestoreRefusal(`${WHY_IT_STAYS.next}.`))
  else await trash([...made], after)
  if (moved.length + trashed.length)
    await saveOnLastReply(chatId, true, [{ files: [], kind: 'restored', moved: moved.map(({ from, to }) => ({ from, to })), trashed }])
  const done = back.filter((each) => !failed.has(each))
  // A power cut would empty what was written without flushing. After half a minute, the system has done that by itself.
  const written = done.filter(({ content, unit }) => unit || (content && !flush)).map((each) => path.dirname(placeOf(each)))
  await flushDisks(written, 30_000).catch(captureFor('file-versions'))
  return done
}
