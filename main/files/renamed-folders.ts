import path from 'node:path'
import { findByIdentity } from '../base/files/found-by-identity.ts'
import { identityOf, isSameFileIdentity, type FileIdentity } from '../base/files/identity.ts'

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
      const to = await findByIdentity(identity, { was: from })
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
