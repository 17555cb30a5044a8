import { existsSync } from 'node:fs'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { flushDisks } from '../../files/finder-placing/flush-copies.ts'
import { currentHash, keepVersion } from '../keep-version.ts'
import { carried, type Moves, movesFrom } from '../places/carried.ts'
import { foldersAround } from '../places/on-disk.ts'
import { CLOSED, type OpenChat, putBack, RestoreRefusal, writeDown } from '../restore.ts'
import { VERSIONS_FOLDER } from '../trim-versions.ts'
import { keptOf, MOST_TOLD, saveOnLastReply } from '../version-records.ts'
import { moveBack } from './move-back.ts'
import { WHY_IT_STAYS } from './stays-words.ts'
import { permit, putAnew, undoUnit } from './undo-unit.ts'
import { trashMade, wholeOnes } from './trash-made.ts'
import type { Back, UndoOfReply } from './what-goes-back.ts'

const FILES_AT_ONCE = 8
const RECORDED_TOGETHER = 100

export type UndoneReply = {
  /** The names of the files that were put back. */
  restored: string[]
  /** The names of new files, which are now in the trash. */
  trashed: string[]
  /** The names of new folders that were empty, and are nowhere now. */
  removed?: string[]
  /** Files that couldn't be undone, and why. */
  refused: { name: string; reason: string }[]
}

type Undo = Pick<UndoOfReply, 'back' | 'reply'> & {
  /** What has gone back or been refused so far. */
  settled: Set<Back>
  undone: UndoneReply
}

/** Undoes what a reply changed: moves first, then what files held, and last what is new. Returns what has gone back. */
export async function carryOut(chat: OpenChat, { back, reply, settled, undone }: Undo): Promise<Back[]> {
  const { chatId } = chat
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
        const isInTrash = await trashMade(chat, things)
        trashed.push(things[0].place)
        for (const each of all) settled.add(each)
        const names = all.map(({ file }) => path.basename(file))
        if (isInTrash) undone.trashed.push(...names)
        else (undone.removed ??= []).push(...names)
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
  const placeOf = ({ file, isGone, to }: Back) => (isGone ? (to ?? file) : carried(file, after))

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
        await undoUnit(chat, placeOf(each), each.unit)
      } else if (each.isGone && !each.content) await putAnew(chat, placeOf(each), each.was)
      else if (each.mode !== undefined) await permit(chat, placeOf(each), each.mode)
      settled.add(each)
      undone.restored.push(path.basename(each.file))
    } catch (error) {
      refuse([each], error)
    }
  }
  // What is new may be all that there is of what couldn't come back.
  const isAway = failed.values().some(({ id, isGone, to }) => to !== null && (isGone || id !== undefined))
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
