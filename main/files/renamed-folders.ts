import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { identityOf, isSameFileIdentity, type FileIdentity } from './actions/identity.ts'

/** With more folders than this beside the old place, the search is given up. */
const MOST_BESIDE = 5000
/** How many files to remember. Those opened last are kept. */
const MOST_KNOWN = 2000

type Renamed = { from: string; to: string }

/** Remembers the folders of open files, and finds such a folder again if another program renamed it. */
export function createRenamedFolders() {
  const known = new Map<string, FileIdentity>()

  async function remember(file: string): Promise<void> {
    const folders = foldersAbove(file)
    const identities = await Promise.all(folders.map((folder) => identityOf(folder).catch(() => null)))
    // If one is missing, keep what was known before: it is needed to find the folder.
    if (identities.includes(null) || (await identityOf(file).catch(() => null)) === null) return
    for (const [index, folder] of folders.entries()) {
      known.delete(folder)
      known.set(folder, identities[index]!)
    }
    for (const folder of known.keys()) {
      if (known.size <= MOST_KNOWN) break
      known.delete(folder)
    }
  }

  /** Finds the renamed folder that a path lay in or that it was. Null if none was renamed, or if it isn't beside its old place any more. */
  async function find(at: string): Promise<Renamed | null> {
    for (const from of [...foldersAbove(at), at]) {
      const identity = known.get(from)
      if (!identity || isSameFileIdentity(await identityOf(from), identity)) continue
      const holder = path.dirname(from)
      const beside = (await readdir(holder, { withFileTypes: true })).filter((entry) => entry.isDirectory()).slice(0, MOST_BESIDE)
      const places = beside.map(({ name }) => path.join(holder, name))
      const identities = await fewAtOnce(places, 16, (place) => identityOf(place).catch(() => null))
      const to = places.find((_, index) => isSameFileIdentity(identities[index], identity))
      return to === undefined ? null : { from, to }
    }
    return null
  }

  return { find, remember }
}

/** Outermost first. */
function foldersAbove(at: string): string[] {
  const folders: string[] = []
  for (let folder = path.dirname(at); folder !== path.dirname(folder); folder = path.dirname(folder)) folders.unshift(folder)
  return folders
}
