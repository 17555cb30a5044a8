import { createHash } from 'node:crypto'
import { lstat, readdir } from 'node:fs/promises'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import type { StepBack, Unit } from '../noted-versions.ts'
import { foldersAround } from './on-disk.ts'

// Some folders only make sense as a whole, such as a repository's `.git`. They are known by a hash that changes when something in them is
// written.

type States = ReadonlyMap<string, string>

export const unitHash = async (folder: string): Promise<string> => hashOf(folder, await statesIn(folder))

/** What a turn has changed in such a folder, with the hashes of before and after that. */
export async function unitOf(real: string, steps: StepBack[]): Promise<Unit> {
  const left = await statesIn(real)
  return { real, found: hashOf(real, statesBefore(left, steps)), left: hashOf(real, left), steps }
}

/** By the path of each file. */
async function statesIn(folder: string): Promise<States> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => [])
  const files = entries.filter((entry) => !entry.isDirectory()).map(({ name, parentPath }) => path.join(parentPath, name))
  return new Map(await fewAtOnce(files, AT_ONCE, async (file) => [file, stateOf(await lstat(file).catch(() => undefined))]))
}
const AT_ONCE = 50

const stateOf = (stats: { mtimeMs?: number | undefined; size?: number | undefined } | undefined) => `${stats?.size} ${stats?.mtimeMs}`

function statesBefore(left: States, steps: readonly StepBack[]): States {
  const stepAt = new Map(steps.flatMap((step) => (step.at === undefined ? [] : [[step.at, step]])))
  const found = new Map<string, string>()
  for (const [file, state] of left) {
    if (stepAt.has(file) && stepAt.get(file)?.to === undefined) continue
    const around = foldersAround(file).find((each) => stepAt.get(each)?.to !== undefined)
    found.set(around === undefined ? file : stepAt.get(around)?.to + file.slice(around.length), state)
  }
  for (const { to, was } of steps)
    if (to !== undefined && was?.written !== undefined) found.set(to, stateOf({ mtimeMs: was.written, size: was.size }))
  return found
}

const hashOf = (folder: string, states: States) =>
  createHash('sha256')
    .update(
      Array.from(states, ([file, state]) => `${path.relative(folder, file)} ${state}`)
        .toSorted()
        .join('\n'),
    )
    .digest('hex')
