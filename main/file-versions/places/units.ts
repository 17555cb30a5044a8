import { createHash } from 'node:crypto'
import { lstatSync, type BigIntStats } from 'node:fs'
import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { isBelow } from '@tesselwick/shared/host-path-within.ts'
import { type Change, placesOf } from '../../shell/changes/journal.ts'
import { idIn, writtenIn } from '../../shell/changes/originals.ts'
import { rememberedHash } from '../keep-version.ts'
import type { StepBack, Unit } from '../noted-versions.ts'
import { isAsLeft, type State } from '../undo/steps-back.ts'

// Some folders only make sense as a whole, such as a repository's `.git`. They are known by a hash that changes when something in them is
// written, but for git's objects: these only ever get more, and what others have committed needs them.

const isObject = (folder: string, file: string) => isBelow(path.join(folder, 'objects'), file)
/** Whether Undo may remove something from such a folder. */
export const mayGo = (folder: string, file: string): boolean => !isObject(folder, file)

async function filesIn(folder: string, isNew = false): Promise<{ file: string; stats: BigIntStats }[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => [])
  return entries.flatMap((entry) => {
    const file = path.join(entry.parentPath, entry.name)
    const stats =
      entry.isDirectory() || (!isNew && isObject(folder, file)) ? undefined : lstatSync(file, { bigint: true, throwIfNoEntry: false })
    return stats ? [{ file, stats }] : []
  })
}

const AT_ONCE = 50
/** With `isNew`, the objects count, too: nobody else may need any of it. */
export async function unitHash(folder: string, isNew = false): Promise<string> {
  const files = await fewAtOnce(
    await filesIn(folder, isNew),
    AT_ONCE,
    async ({ file }) => `${path.relative(folder, file)} ${await rememberedHash(file)}`,
  )
  return createHash('sha256').update(files.toSorted().join('\n')).digest('hex')
}

/** What it takes to undo all that a turn has changed in such a folder, and whether anybody else has written there since it began to. */
export async function unitOf(real: string, steps: StepBack[], changes: readonly Change[]): Promise<Unit> {
  const own = changes.filter((change) => placesOf(change).some((place) => isBelow(real, place)))
  const began = own[0]?.time ?? Infinity
  const left = new Map<string, State>()
  for (const change of changes) if ('left' in change) left.set(change.id, change)
  const open = new Set(steps.flatMap((step) => (step.left ? [] : [step.at])))
  const isOthers = (now: State, file?: string) => {
    const was = left.get(now.id)
    return now.written > began && !(was ? file === undefined || isAsLeft(was, now) : open.has(file))
  }
  const isMixed =
    own.some((change) => 'original' in change && !('isFolder' in change) && isOthers(change.original)) ||
    (await filesIn(real)).some(({ file, stats }) =>
      isOthers({ id: idIn(stats), size: Number(stats.size), written: writtenIn(stats) }, file),
    )
  return { real, left: isMixed ? '' : await unitHash(real), steps }
}
