import type { Dirent } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import type { Touched } from './changed-files.ts'
import { isTheWork } from './the-work.ts'

// Some systems don't report what programs change. There, the names, sizes and times of files before and after a command tell what is listed
// at the call. Others may have worked in the same folders, so nothing else relies on it.

type Look = ReadonlyMap<string, string>

const LOOKED_AT_ONCE = 50
const MOST_FILES = 20_000
/** On a slow disk, the rest isn't listed. */
const LOOKS_FOR_MS = 2000

/** Looks at all files in the places, and returns a function that tells what became of them since. */
export async function lookAround(places: readonly string[]): Promise<() => Promise<Touched>> {
  const before = await look(places)
  return async () => {
    const after = await look(places)
    const created = Array.from(after.keys()).flatMap((file) => (before.has(file) ? [] : [[file, 'created'] as const]))
    const others = Array.from(before).flatMap(([file, was]) => {
      const is = after.get(file)
      return is === was ? [] : [[file, is === undefined ? 'deleted' : 'changed'] as const]
    })
    return new Map([...created, ...others])
  }
}

async function look(places: readonly string[]): Promise<Look> {
  const until = performance.now() + LOOKS_FOR_MS
  const found = new Map<string, string>()
  const waiting = Array.from(places)
  const note = async (file: string) => {
    const stats = await lstat(file).catch(() => undefined)
    if (stats?.isFile()) found.set(file, `${stats.ino} ${stats.size} ${stats.mtimeMs}`)
  }
  // A command can also name a single file.
  await fewAtOnce(places, LOOKED_AT_ONCE, note)
  for (let place = waiting.pop(); place !== undefined && found.size < MOST_FILES && performance.now() < until; place = waiting.pop()) {
    const folder = place
    const entries = await readdir(folder, { withFileTypes: true }).catch((): Dirent[] => [])
    const names = entries.map((entry) => ({ entry, at: path.join(folder, entry.name) })).filter(({ at }) => isTheWork(at))
    waiting.push(...names.flatMap(({ at, entry }) => (entry.isDirectory() ? [at] : [])))
    await fewAtOnce(names, LOOKED_AT_ONCE, async ({ at, entry }) => (entry.isFile() ? note(at) : undefined))
  }
  return found
}
