import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readdir, rename } from 'node:fs/promises'
import path from 'node:path'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { isProcessAlive } from '@tesselwick/shared/processes/running-process.ts'
import { removeTree } from '../base/files/remove-tree.ts'

// Builds shared folders that nobody changes once they are finished. Each is built aside and then moved into place, so that nobody ever sees
// a partial one: not during the build, not after the process was killed, and not when two processes build at the same time.

/** Why a step failed, in words for whoever asked for it. */
export type FailureRecord = { exitCode: number; output: string }

/** Whether the existing folder can be used as it is. */
export type UsabilityTest = (folder: string) => boolean | Promise<boolean>

export const failureFrom = (error: unknown): FailureRecord => ({
  exitCode: 1,
  output: `${messageOf(error)}\n`,
})

const running = new Map<string, Promise<FailureRecord | undefined>>()

/** Makes sure that there is a usable folder at the target. Everybody who asks for the same target meanwhile waits for the same build. */
export async function buildOnce(
  target: string,
  isUsable: UsabilityTest,
  build: (buildingFolder: string) => Promise<FailureRecord | undefined>,
): Promise<FailureRecord | undefined> {
  const known = running.get(target)
  if (known) return known
  const work = (async () => ((await isUsable(target)) ? undefined : buildAside(target, isUsable, build)))()
    .catch(failureFrom)
    .finally(() => running.delete(target))
  running.set(target, work)
  return work
}

async function buildAside(
  target: string,
  isUsable: UsabilityTest,
  build: (buildingFolder: string) => Promise<FailureRecord | undefined>,
): Promise<FailureRecord | undefined> {
  const building = temporaryFolderName(target, 'building')
  try {
    await mkdir(path.dirname(target), { recursive: true })
    await removeAbandoned(path.dirname(target))
    const failure = await build(building)
    if (!failure) await swapInto(building, target, isUsable)
    return failure
  } finally {
    await tryToRemoveFolder(building)
  }
}

/** The name of a folder on its way to or from a target. It includes the process that made it. */
export const temporaryFolderName = (target: string, kind: 'building' | 'stale'): string =>
  path.join(path.dirname(target), `.${path.basename(target)}.${kind}-${process.pid}-${randomUUID()}`)

/** Moves a finished build into place. If another process has put a usable one there meanwhile, that one stays. */
export async function swapInto(building: string, target: string, isUsable: UsabilityTest): Promise<void> {
  const stale = temporaryFolderName(target, 'stale')
  try {
    if (existsSync(target)) {
      if (await isUsable(target)) return
      await rename(target, stale).catch(passOver)
      // Another process may have just put its own folder there. That one is already in use, so put it back.
      if (await isUsable(stale)) await rename(stale, target).catch(passOver)
    }
    await rename(building, target).catch(async (error: unknown) => {
      if (!(await isUsable(target))) throw error
    })
  } finally {
    await tryToRemoveFolder(stale)
  }
}

const ON_ITS_WAY = /^\..+\.(?:building|stale)-(\d+)-/

/** Removes what the builds of ended processes left in a folder. */
export async function removeAbandoned(folder: string): Promise<void> {
  for (const name of await readdir(folder).catch(() => [])) {
    const owner = ON_ITS_WAY.exec(name)?.[1]
    if (owner && !isProcessAlive(Number(owner))) await tryToRemoveFolder(path.join(folder, name))
  }
}

/** If a folder can't be removed now, a later build tries again. */
export const tryToRemoveFolder = (folder: string): Promise<void> => removeTree(folder).catch(passOver)

const passOver = () => {}
