import { mkdirSync, readdirSync, rmSync } from 'node:fs'
import path from 'node:path'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { writeWholeFile } from '../../../base/files/write-whole-file.ts'
import { finished } from '../../setup/setup-record.ts'
import { populateWorkspace } from '../identity.ts'
import { settleWorkspace } from '../opening/settle.ts'
import { unregisterWorkspace } from './listing.ts'
import { freeId, createdWorkspacesDir, updateRegistry, withEntry } from './registry.ts'

type NewWorkspace = {
  color: string
  /** Copied from the current workspace, because its owner would otherwise lose access to the developer tools. */
  developerMode: boolean
  name: string
  userDataDir: string
  /** Copies another workspace's sign-ins to the new machine folder. */
  copySignIns?: (machineDir: string) => void
}

/** Creates a workspace in the app's own folder, or nothing at all if that fails. This process keeps its current one. */
export function createWorkspace(wanted: NewWorkspace): { id: string; path: string } {
  const { color, copySignIns, developerMode, name, userDataDir } = wanted
  const folder = createdWorkspacesDir(userDataDir)
  let made: { id: string; path: string } | undefined
  let machineDir: string | undefined
  try {
    updateRegistry({
      userDataDir,
      change(registry) {
        mkdirSync(folder, { recursive: true })
        // An unregistered folder may still hold somebody's workspace. Compare in lower case, because some disks ignore case.
        const taken = new Set([...registry.workspaces.map(({ id }) => id), ...readdirSync(folder)].map((id) => id.toLowerCase()))
        const id = freeId(slugify(name), (candidate) => taken.has(candidate))
        const dir = path.join(folder, id)
        mkdirSync(dir)
        made = { id, path: dir }
        populateWorkspace({ color, dir, name })
        return withEntry(registry, made)
      },
    })
    machineDir = settleWorkspace({ userDataDir, workspace: made! })
    writeWholeFile(path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.preferences), JSON.stringify({ developerMode }, null, 2))
    // Skip setup, because a person who creates another workspace knows the app.
    writeWholeFile(path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.state), JSON.stringify({ setup: finished({ answered: {} }) }, null, 2))
    copySignIns?.(machineDir)
    return made!
  } catch (error) {
    // First the folders, since their room may be needed to write the registry.
    for (const own of [machineDir, made?.path]) if (own !== undefined) rmSync(own, { recursive: true, force: true })
    if (made) unregisterWorkspace({ dir: made.path, userDataDir })
    throw error
  }
}

/** Converts a name for use as a folder, with plain letters, digits and hyphens. */
function slugify(name: string): string {
  const plain = name
    .normalize('NFKD')
    .replace(/\p{M}+/gu, '')
    .toLowerCase()
  return (
    plain
      .replace(/[^a-z0-9]+/g, '-')
      .slice(0, 48)
      .replace(/^-|-$/g, '') || 'workspace'
  )
}
