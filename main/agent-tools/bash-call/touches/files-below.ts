import { readdir } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { atPlace, holdChild, placeInHeldFolder, type Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { isTheWork } from './the-work.ts'

type Listing = { mayRead?: (hostPath: string) => boolean; most?: number; until?: number }

/** Lists the files in a folder and below it that somebody works on, as real paths. Leaves out what takes too long or can't be read. */
export async function filesBelow(
  folder: string,
  { mayRead = () => true, most = 20_000, until = performance.now() + 2000 }: Listing = {},
): Promise<string[]> {
  const found: string[] = []
  const judge = (real: string) => {
    if (!mayRead(real)) throw withCode('EACCES', `${real} is closed to the chat`)
  }
  const list = async (place: Place): Promise<void> => {
    using held = holdChild(place)
    for (const entry of await readdir(held, { withFileTypes: true })) {
      if (found.length >= most || performance.now() > until) return
      const inside = placeInHeldFolder(held, entry.name)
      if (!isTheWork(inside.real)) continue
      if (entry.isFile()) found.push(inside.real)
      else if (entry.isDirectory() && mayRead(inside.real)) await list(inside).catch(() => {})
    }
  }
  // It may be gone, or no folder.
  await atPlace(folder, { follow: true, judge }, list).catch(() => {})
  return found
}
