import { createHash } from 'node:crypto'
import { lstatSync, type BigIntStats } from 'node:fs'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { isBelow } from '@tesselwick/shared/host-path-within.ts'
import { readWhole } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { entriesBelow } from '../../base/files/entries-below.ts'
import { type Change, placesOf } from '../../shell/changes/journal.ts'
import { statsOf } from '../../shell/changes/originals.ts'
import { hashOf, rememberedHash } from '../keep-version.ts'
import { isAsLeft, type State, type StepBack, type Unit } from '../noted-versions.ts'

// Some folders only make sense as a whole, such as a repository's `.git`. They are known by a hash that changes when something in them is
// written, but for git's objects: these only ever get more, and what others have committed needs them. Git's index counts by what is staged:
// prompts and editors ask for the status all the time, which writes there when git has last looked at each file.

/** Undo never removes these. */
export const isObject = (folder: string, file: string): boolean => isBelow(path.join(folder, 'objects'), file)

const indexIn = (folder: string) => path.join(folder, 'index')

/** While these are there, git changes neither what is staged nor the current branch. */
export const locksIn = (folder: string): string[] => ['index.lock', 'HEAD.lock'].map((name) => path.join(folder, name))

async function filesIn(folder: string, isNew = false): Promise<{ file: string; stats: BigIntStats }[]> {
  const entries = await entriesBelow(folder)
  const locks = locksIn(folder)
  return entries.flatMap((entry) => {
    const file = path.join(entry.parentPath, entry.name)
    const stats =
      entry.isDirectory() || locks.includes(file) || (!isNew && isObject(folder, file))
        ? undefined
        : lstatSync(file, { bigint: true, throwIfNoEntry: false })
    return stats ? [{ file, stats }] : []
  })
}

const AT_ONCE = 50
/** With `isNew`, the objects count, too: nobody else may need any of it. */
export async function unitHash(folder: string, isNew = false): Promise<string> {
  const files = await fewAtOnce(
    await filesIn(folder, isNew),
    AT_ONCE,
    async ({ file }) => `${path.relative(folder, file)} ${await (file === indexIn(folder) ? stagedHash(file) : rememberedHash(file))}`,
  )
  return createHash('sha256').update(files.toSorted().join('\n')).digest('hex')
}

const stagedHash = (index: string): Promise<string | undefined> =>
  readWhole(index).then(
    (bytes) => hashOf(stagedIn(Buffer.from(bytes))),
    () => undefined,
  )

/** An index without what the disk says of each file. Of a rare kind of index, all of it. */
function stagedIn(index: Buffer): Buffer {
  if (index.length < 12 || index.toString('latin1', 0, 4) !== 'DIRC' || index.readUInt32BE(4) > 3) return index
  const staged: Buffer[] = []
  let at = 12
  for (let entries = index.readUInt32BE(8); entries > 0; entries--) {
    const isLonger = ((index[at + 60] ?? 0) & 0x40) !== 0
    const end = index.indexOf(0, at + (isLonger ? 64 : 62))
    if (end === -1) return index
    const [mode, hashAndName] = [index.subarray(at + 24, at + 28), index.subarray(at + 40, end + 1)]
    staged.push(mode, hashAndName)
    at += Math.ceil((end + 1 - at) / 8) * 8
  }
  return Buffer.concat(staged)
}

/** What it takes to undo all that a turn has changed in such a folder, and whether anybody else has written there since it began to. */
export async function unitOf(real: string, steps: StepBack[], changes: readonly Change[]): Promise<Unit> {
  const own = changes.filter((change) => placesOf(change).some((place) => isBelow(real, place)))
  const index = indexIn(real)
  const began = own[0]?.time ?? Infinity
  const left = new Map<string, State>()
  for (const change of changes) if ('left' in change) left.set(change.id, change)
  const open = new Set(steps.flatMap((step) => (step.left ? [] : [step.at])))
  const isOthers = (now: State, file?: string) => {
    const state = left.get(now.id)
    return now.written > began && !(state ? file === undefined || isAsLeft(state, now) : open.has(file))
  }
  const found = own.flatMap((change) =>
    'original' in change && !('isFolder' in change) && isOthers(change.original)
      ? [{ file: placesOf(change)[0], held: change.original.copy }]
      : [],
  )
  const now = (await filesIn(real)).flatMap(({ file, stats }) => (isOthers(statsOf(stats), file) ? [{ file, held: file }] : []))
  const { inIndex = [], elsewhere } = Object.groupBy([...found, ...now], ({ file }) => (file === index ? 'inIndex' : 'elsewhere'))
  const isMixed = elsewhere !== undefined || (inIndex.length > 0 && (await haveStaged(real, inIndex, { began, steps })))
  // What the turn found in the index first.
  const first = steps.map(({ before, ...step }) => ({ ...step, ...(before?.length && { was: before.at(-1)?.was }) }))
  return { real, left: isMixed ? '' : await unitHash(real), steps: first }
}

/** Whether others have staged anything, which git keeps as an object of its own. `indexes` are those that they have written. */
async function haveStaged(
  folder: string,
  indexes: readonly { held?: string | undefined }[],
  { began, steps }: { began: number; steps: readonly StepBack[] },
): Promise<boolean> {
  const made = new Set(steps.map(({ at }) => at))
  const theirs = (await filesIn(folder, true)).flatMap(({ file, stats }) => {
    const [, start, rest] = /[\\/]objects[\\/]([\da-f]{2})[\\/]([\da-f]+)$/.exec(file) ?? []
    return rest === undefined || made.has(file) || Number(stats.birthtimeMs) <= began ? [] : [Buffer.from(start + rest, 'hex')]
  })
  if (!theirs.length) return false
  const held = await fewAtOnce(indexes, AT_ONCE, ({ held: file = '' }) => readWhole(file).catch(() => Buffer.of()))
  return held.some((index) => theirs.some((hash) => Buffer.from(index).includes(hash)))
}
