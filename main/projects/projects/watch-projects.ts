import { mkdirSync, readdirSync } from 'node:fs'
import path from 'node:path'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { watchDevices, watchOne } from '@tesselwick/workspace/lib/files/watch-devices.ts'
import { PROJECTS_DOMAIN } from '@tesselwick/workspace/lib/synced/domains.ts'
import { isSyncedFile } from '@tesselwick/workspace/lib/synced/synced-files.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { publisher } from '../../base/publisher.ts'
import { projectsFolderIn } from './read-projects.ts'

/** Changes come in bursts while folders are copied or synced. */
const SETTLE_MS = 100

/**
 * Tells of every change to projects that other programs and computers make. Only the folders themselves are watched, not what
 * lies deeper: a project may hold thousands of folders. Answers a stop.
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
      // A folder that goes as its watch begins is told of by the one above it.
      watches.set(
        folder,
        watchOne(path.join(dir, folder), { persistent: false }, changed, () => watches.delete(folder)),
      )
      // What was written into it before the watch stood is read by this change.
      changed()
    }
  }

  const { devicesDir } = workspaceLayout(rootDir)
  const isOurs = (name: string) => isSyncedFile(name, PROJECTS_DOMAIN)
  const stopDevices = watchDevices({ devicesDir, isOurs, onChange: changed, onError: capture, persistent: false })
  mkdirSync(dir, { recursive: true })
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

function foldersIn(dir: string): Set<string> {
  try {
    return new Set(
      readdirSync(dir, { withFileTypes: true })
        .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
        .map(({ name }) => name),
    )
  } catch {
    // Gone for now: its watch, or the next start, tells when it is back.
    return new Set()
  }
}
