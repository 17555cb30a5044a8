import { readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { logger } from '../../../base/logger.ts'
import { isExtensionId } from '../extension-id.ts'

/** Folders of a browser profile with one entry for each extension, named by its id. */
const BY_ID = [
  'Local Extension Settings',
  'Sync Extension Settings',
  'Managed Extension Settings',
  'Extension Rules',
  'Extension Scripts',
  'DNR Extension Rules',
]
const BY_ORIGIN = /^chrome-extension_([a-p]{32})_/

/**
 * Deletes what removed extensions stored in the browser's profile, and answers their ids. The browser holds these files open once an
 * extension has run: call it before any is loaded.
 */
export async function removeLeftoverData(profileDir: string, isInstalled: (id: string) => boolean): Promise<string[]> {
  const removed = new Set<string>()
  const places = [
    ...BY_ID.map((folder) => ({ folder, idOf: (name: string) => (isExtensionId(name) ? name : undefined) })),
    { folder: 'IndexedDB', idOf: (name: string) => BY_ORIGIN.exec(name)?.[1] },
  ]
  for (const { folder, idOf } of places) {
    for (const name of await readdir(path.join(profileDir, folder)).catch(() => [])) {
      const id = idOf(name)
      if (id === undefined || isInstalled(id)) continue
      try {
        await rm(path.join(profileDir, folder, name), { recursive: true })
        removed.add(id)
      } catch (error) {
        logger.warn(`a removed extension's data stays at ${folder}/${name}`, error)
      }
    }
  }
  return Array.from(removed)
}
