import { lstat } from 'node:fs/promises'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import type { Touched } from './changed-files.ts'
import { filesBelow } from './files-below.ts'

// Some systems don't report what programs change. There, the names, sizes and times of files before and after a command tell what is listed
// at the call. Others may have worked in the same folders, so nothing else relies on it.

type Look = ReadonlyMap<string, string>

const LOOKED_AT_ONCE = 50
/** On a slow disk, the rest isn't listed. */
const LOOKS_FOR_MS = 2000

/** Looks at all files in the places, and returns a function that tells what became of them since. */
export async function lookAround(places: readonly string[], mayRead: (hostPath: string) => boolean): Promise<() => Promise<Touched>> {
  const before = await look(places, mayRead)
  return async () => {
    const after = await look(places, mayRead)
    const created = Array.from(after.keys()).flatMap((file) => (before.has(file) ? [] : [[file, 'created'] as const]))
    const others = Array.from(before).flatMap(([file, was]) => {
      const is = after.get(file)
      return is === was ? [] : [[file, is === undefined ? 'deleted' : 'changed'] as const]
    })
    return new Map([...created, ...others])
  }
}

async function look(places: readonly string[], mayRead: (hostPath: string) => boolean): Promise<Look> {
  const until = performance.now() + LOOKS_FOR_MS
  const below = await fewAtOnce(places, 1, (place) => filesBelow(place, { mayRead, until }))
  // A command can also name a single file.
  const files = Array.from(new Set([...places, ...below.flat()]))
  const found = await fewAtOnce(files, LOOKED_AT_ONCE, async (file) => {
    const stats = await lstat(file).catch(() => undefined)
    return stats?.isFile() ? [[file, `${stats.ino} ${stats.size} ${stats.mtimeMs}`] as const] : []
  })
  return new Map(found.flat())
}
