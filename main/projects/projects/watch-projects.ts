import { existsSync } from 'node:fs'
import path from 'node:path'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { watchDevices, watchOne } from '@tesselwick/workspace/lib/files/watch-devices.ts'
import { PROJECTS_DOMAIN } from '@tesselwick/workspace/lib/synced/domains.ts'
import { isSyncedFile } from '@tesselwick/workspace/lib/synced/synced-files.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { publisher } from '../../base/publisher.ts'
import { entriesNow } from '../../permissions/places/host-paths.ts'
import { holdShared } from '../../shell/file-system/shared-folder.ts'
import { projectsFolderIn } from './read-projects.ts'

/** Copying or syncing folders causes many changes in a row. */
const SETTLE_MS = 100

/**
 * Reports changes to projects made by other programs and computers. Only the projects' own folders are watched, since a project may contain
 * thousands. Returns a function that stops this.
 */
export function watchProjects(rootDir: string): () => void {
  const dir = projectsFolderIn(rootDir)
  const capture = captureFor('projects')
  const watches = new Map<string, () => void>()
  let settling: NodeJS.Timeout | undefined

  const changed = () => {
    settling ??= setTimeout(() => {
      settling = undefined
      follow()
      publisher.publish('projects.changed', null)
    }, SETTLE_MS).unref()
  }
  function follow() {
    const folders = foldersIn(dir)
    for (const [folder, stop] of watches) {
      if (folders.has(folder)) continue
      stop()
      watches.delete(folder)
    }
    for (const folder of folders) {
      if (watches.has(folder)) continue
      // If the folder disappears just now, the watch on its parent reports it.
      watches.set(
        folder,
        watchOne(path.join(dir, folder), { persistent: false }, changed, () => watches.delete(folder)),
      )
      // Covers anything written to the folder before the watch started.
      changed()
    }
  }

  const { devicesDir } = workspaceLayout(rootDir)
  const isOurs = (name: string) => isSyncedFile(name, PROJECTS_DOMAIN)
  const stopDevices = watchDevices({ devicesDir, isOurs, onChange: changed, onError: capture, persistent: false })
  if (!existsSync(dir)) holdShared(rootDir, dir, { make: true })[Symbol.dispose]()
  const stopOwn = watchOne(dir, { persistent: false }, changed, capture)
  follow()
  return () => {
    clearTimeout(settling)
    stopDevices()
    stopOwn()
    for (const stop of watches.values()) stop()
    watches.clear()
  }
}

/** If the folder is gone for now, its watch or the next start notices when it is back. */
const foldersIn = (dir: string) =>
  new Set(entriesNow(dir).flatMap((entry) => (entry.isDirectory() && !entry.name.startsWith('.') ? entry.name : [])))
