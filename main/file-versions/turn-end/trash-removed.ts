import { existsSync, lstatSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { renameSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { atPlace, atPlaceWithin, type Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { freeBytes } from '../../base/disks/free-bytes.ts'
import { hasMoved } from '../../base/files/moves.ts'
import { keptElsewhere, mkdirSync, rm, rmdir, rmSync } from '../../base/files/own-data.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { writeOrigin } from '../../files/actions/trash/trash-records.ts'
import { trashThing } from '../../files/actions/trash/trash-thing.ts'
import { changesDir, noteChange } from '../../shell/changes/journal.ts'
import { makeRoom } from '../../shell/changes/disk-room.ts'
import { isAsLeft, notedVersions, type StepBack } from '../noted-versions.ts'
import { createBuildOutputCheck } from '../places/build-output.ts'
import { idOf } from '../places/on-disk.ts'
import { putTogether, type Removed } from '../places/put-together.ts'
import { repositoriesIn } from '../places/repositories.ts'
import type { TurnChanges } from '../turn-changes.ts'
import { stepsBack } from './steps-back.ts'

/**
 * Puts what a turn's commands have removed together again. What was the person's goes to the trash. Build output and what the chat's agents
 * had made stay in the store for as long as the reply can be undone.
 */
export async function keepRemoved(turn: TurnChanges): Promise<void> {
  const { chatId, changes, journal } = turn
  const things = wholeThings(repositoriesIn(await stepsBack(changes)).others.filter(turn.isShown))
  if (!things.length) return
  const isOutput = createBuildOutputCheck()
  const made = new Map(
    (await notedVersions(chatId)).flatMap(({ steps = [] }) => steps.flatMap((step) => (step.to === undefined ? [[step.id, step]] : []))),
  )
  let count = 0
  const keep = async (thing: Removed[], elsewhere?: string): Promise<boolean> => {
    const [{ to: from, was }] = thing
    const folder = path.join(elsewhere ?? path.join(changesDir(), 'removed'), journal, `${Date.now().toString(36)}-${count++}`)
    const staged = path.join(folder, path.basename(from))
    try {
      mkdirSync(folder, { recursive: true, mode: 0o700 })
      await putTogether(thing, staged)
      // Nothing stays in a store on another disk, which may be a stick.
      const isPersons = elsewhere !== undefined || (!isOutput(from) && !isOutput(staged) && !thing.every((each) => isAgents(each, made)))
      const to = isPersons ? await trashAs(staged, from) : staged
      // The originals stay, which are kept longer than what lies here.
      if (to === undefined) {
        await forgetFolder(folder)
        return false
      }
      noteChange(journal, 'kept', { kept: from, id: was.id ?? '', to, as: (await idOf(to)) ?? '' })
      for (const each of thing) if (each.was.copy !== undefined) letGo(each.was.copy)
      if (elsewhere !== undefined) await forgetFolder(folder)
      return true
    } catch (error) {
      // The originals are still there, and the next look tries again.
      captureFor('file-versions')(error, { chatId })
      await rm(folder, { recursive: true, force: true })
      return false
    }
  }
  const left = things.toSorted((one, other) => bytesOf(other) - bytesOf(one))
  for (let thing = left.shift(); thing; thing = left.shift()) {
    const elsewhere = keptElsewhere(thing.find((each) => each.was.copy !== undefined)?.was.copy ?? '')
    // Its disk was pulled out meanwhile, and what is made in the empty folder that can leave would be hidden once it is back.
    if (elsewhere !== undefined && !existsSync(elsewhere)) continue
    if ((await keep(thing, elsewhere)) || elsewhere === undefined) continue
    // A full disk has no room for the records of its trash. The smallest thing makes some by going to the trash on the app's disk.
    const smallest = (freeBytes(elsewhere) ?? Infinity) < RECORD_BYTES ? left.pop() : undefined
    if (smallest) left.unshift(thing)
    if (await makeRoom(changesDir(), bytesOf(smallest ?? thing))) await keep(smallest ?? thing)
    await rmdir(path.join(elsewhere, journal)).catch(() => {})
  }
}

/** With what its folder may need to grow. */
const RECORD_BYTES = 16 * 1024

const bytesOf = (thing: readonly Removed[]) => thing.reduce((sum, { was }) => sum + (was.size ?? 0), 0)

function letGo(copy: string) {
  try {
    rmSync(copy, { force: true })
  } catch {
    // It is in the trash with the write-protected folder around it, and can stay there.
  }
}

/** The other originals of the turn are beside it. */
async function forgetFolder(folder: string) {
  await rm(folder, { recursive: true, force: true })
  await rmdir(path.dirname(folder)).catch(() => {})
}

/** Groups what is gone by the outermost thing that it lay in, which comes first. */
function wholeThings(steps: readonly StepBack[]): Removed[][] {
  const things: Removed[][] = []
  const gone = steps.flatMap(({ at, to, was }) => (at === undefined && to !== undefined && was && !was.lost ? [{ to, was }] : []))
  const around = new Map<string, Removed[]>()
  for (const each of gone.toSorted((one, other) => one.to.length - other.to.length)) {
    const thing = around.get(path.dirname(each.to)) ?? []
    if (!thing.length) things.push(thing)
    thing.push(each)
    if (each.was.isFolder) around.set(each.to, thing)
  }
  return things
}

/** Whether an earlier reply has made something, and nobody has written in it since. */
function isAgents({ was }: Removed, made: ReadonlyMap<string | undefined, StepBack>): boolean {
  const { isFolder, left } = made.get(was.id) ?? {}
  if (was.isFolder) return isFolder === true
  return left !== undefined && isAsLeft(left, was)
}

/** Moves something of the store to the trash, as if it came from its old place. Returns where it is there, or nothing if no trash takes it. */
async function trashAs(staged: string, from: string): Promise<string | undefined> {
  const { trashItem } = getWorkspaceConfig()
  if (!trashItem) return undefined
  const { env: environment, platform } = process
  const services = {
    by: 'agent' as const,
    environment,
    home: os.homedir(),
    moveToTrash: trashItem,
    platform,
    userId: process.getuid?.() ?? null,
  }
  const trash = (place: Place) => trashThing(place, services)
  try {
    const { trashed } = await atPlaceWithin(path.dirname(staged), staged, (place) =>
      // Other systems only know where a thing lay when it went to the trash.
      platform === 'linux' ? trash(place) : atOldPlace(from, place, trash),
    )
    if (trashed === null) return undefined
    await writeOrigin(trashed, from)
    await hasMoved({ from, to: trashed, kind: 'trashed', by: 'agent' })
    return trashed
  } catch (error) {
    if (lstatSync(staged, { throwIfNoEntry: false })) return undefined
    throw error
  }
}

function atOldPlace<Answer>(from: string, place: Place, work: (place: Place) => Promise<Answer>): Promise<Answer> {
  const judge = (real: string) => {
    if (real !== from || lstatSync(from, { throwIfNoEntry: false })) throw withCode('EEXIST', `something else is at ${from}`)
  }
  return atPlace(from, { follow: false, judge }, async (old) => {
    renameSync(place.at, old.at)
    try {
      return await work(old)
    } catch (error) {
      renameSync(old.at, place.at)
      throw error
    }
  })
}
