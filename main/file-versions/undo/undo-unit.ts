import { closeSync, constants, lstatSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { mkdirSync, openSync, renameSync, rmdirSync, rmSync, symlinkSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { openPlace, type Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { openAgain } from '@tesselwick/workspace/lib/files/judged-file.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { replaceByCopy } from '@tesselwick/workspace/lib/files/replace-file.ts'
import type { StepBack, Unit, Was } from '../noted-versions.ts'
import { foldersAround } from '../places/on-disk.ts'
import { isObject, locksIn, unitHash } from '../places/units.ts'
import { atChanged, BUSY, makeFolder, type OpenChat, RestoreRefusal } from '../restore.ts'
import { WHY_IT_STAYS } from './stays-words.ts'

/** Undoes all that a turn has changed in a repository, unless somebody else has changed anything there since. */
export async function undoUnit(chat: OpenChat, place: string, { left, real, steps }: Unit): Promise<void> {
  await using locks = new AsyncDisposableStack()
  for (const lock of locksIn(place)) locks.use(await takeLock(chat, lock))
  if ((await unitHash(place)) !== left) throw new RestoreRefusal(`${WHY_IT_STAYS.changed}.`)
  const here = (at: string | undefined) => at && place + at.slice(real.length)
  const moved = steps.map(({ at, to, was }) => ({ at: here(at), to: here(to), was }))
  await undoSteps(chat, place, moved)
}

/** Makes a lock file as git does, which then waits or gives up. */
async function takeLock(chat: OpenChat, lock: string): Promise<AsyncDisposable> {
  for (const until = Date.now() + GIT_WAIT_MS; ; await pause(LOOK_AGAIN_MS)) {
    try {
      await atChanged(chat, lock, async ({ at }) => closeSync(openSync(at, constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL)))
      return { [Symbol.asyncDispose]: () => atChanged(chat, lock, async ({ at }) => rmSync(at, { force: true })) }
    } catch (error) {
      if (codeOf(error) !== 'EEXIST') throw error
      if (Date.now() > until) throw new RestoreRefusal(BUSY)
    }
  }
}
const GIT_WAIT_MS = 2000
const LOOK_AGAIN_MS = 50

/** Puts back a folder or link that is gone. */
export async function putAnew(chat: OpenChat, file: string, was: Was | undefined): Promise<void> {
  await makeFolder(chat, { file, real: file })
  if (was) await atChanged(chat, file, (place) => makeAs(place, was))
}

export const permit = (chat: OpenChat, file: string, mode: number): Promise<void> => atChanged(chat, file, (place) => giveMode(place, mode))

async function giveMode(place: Place, mode: number) {
  await using handle = await openPlace(place, constants.O_RDONLY)
  await handle.chmod(mode & 0o7777)
}

/** Undoes exactly what a turn changed in a folder, in which nobody else may have changed anything since. */
async function undoSteps(chat: OpenChat, folder: string, steps: readonly StepBack[]): Promise<void> {
  const made = steps.flatMap(({ at, to }) => (at !== undefined && to === undefined && !isObject(folder, at) ? [at] : []))
  const moved = new Map(steps.flatMap(({ at, to }) => (at !== undefined && to !== undefined && at !== to ? [[at, to]] : [])))
  const back = new Map(steps.flatMap(({ to, was }) => (to !== undefined && was ? [[to, was]] : [])))
  const rename = (from: string, to: string) =>
    atChanged(chat, from, (one) => atChanged(chat, to, async (other) => renameSync(one.at, other.at)))

  const aside = new Map<string, string>()
  const clear = async () => {
    for (const at of outermostFirst([...made, ...moved.keys()]).toReversed()) {
      const to = moved.get(at)
      if (to === undefined)
        await atChanged(chat, at, async (place) => remove(place.at)).catch((error: unknown) => {
          // The turn has also removed the folder around it.
          if (codeOf(error) !== 'ENOENT') throw error
        })
      else
        await rename(
          at,
          aside.getOrInsertComputed(to, () => path.join(folder, `.~${process.pid}-${aside.size}.undo-tmp`)),
        )
    }
  }
  // If the app is killed in between, a repository should have all that it refers to. So what is new goes last, unless it is in the way.
  const isInTheWay = moved.size > 0 || made.some((at) => foldersAround(at).some((each) => back.has(each)))
  if (isInTheWay) await clear()
  for (const to of outermostFirst([...aside.keys(), ...back.keys()])) {
    const place = aside.get(to)
    if (place !== undefined) await rename(place, to)
    const was = back.get(to)
    if (was) await atChanged(chat, to, (there) => makeAs(there, was))
  }
  if (!isInTheWay) await clear()
}

const outermostFirst = (places: readonly string[]) => Array.from(new Set(places)).toSorted((one, other) => one.length - other.length)

function remove(at: Place['at']) {
  if (!lstatSync(at, { throwIfNoEntry: false })?.isDirectory()) return rmSync(at, { force: true })
  try {
    rmdirSync(at)
  } catch (error) {
    // Somebody has put something into it at this moment.
    if (codeOf(error) !== 'ENOTEMPTY') throw error
  }
}

/** Gives a place what was there, or only its permissions if that is all that is known. */
async function makeAs(place: Place, { copy, isFolder, link, mode, owner, written }: Was): Promise<void> {
  if (link !== undefined) return symlinkSync(link, place.at)
  if (copy !== undefined) {
    await using kept = await openAgain(copy)
    const [uid, gid] = owner ?? []
    await replaceByCopy(place, kept, { flush: false, like: { mode, ...(owner && { uid, gid }) }, written })
    return
  }
  if (isFolder && !lstatSync(place.at, { throwIfNoEntry: false })) mkdirSync(place.at)
  await giveMode(place, mode)
}
