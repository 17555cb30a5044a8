import { mkdirSync, readdirSync } from 'node:fs'
import path from 'node:path'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { writeWholeFile } from '../../../base/files/write-whole-file.ts'
import { finished } from '../../setup/setup-record.ts'
import { populateWorkspace } from '../identity.ts'
import { settleWorkspace } from '../opening/settle.ts'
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

/** Creates a workspace in the app's own folder. This process keeps its current one. */
export function createWorkspace({ color, copySignIns, developerMode, name, userDataDir }: NewWorkspace): { id: string; path: string } {
  const folder = createdWorkspacesDir(userDataDir)
  let made: { id: string; path: string } | undefined
  updateRegistry({
    userDataDir,
    change(registry) {
      mkdirSync(folder, { recursive: true })
      // An unregistered folder may still hold somebody's workspace. Compare in lower case, because some disks ignore case.
      const taken = new Set([...registry.workspaces.map(({ id }) => id), ...readdirSync(folder)].map((id) => id.toLowerCase()))
      const id = freeId(slugify(name), (candidate) => taken.has(candidate))
      made = { id, path: path.join(folder, id) }
      mkdirSync(made.path)
      populateWorkspace({ color, dir: made.path, name })
      return withEntry(registry, made)
    },
  })
  const machineDir = settleWorkspace({ userDataDir, workspace: made! })
  writeWholeFile(path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.preferences), JSON.stringify({ developerMode }, null, 2))
  // Skip setup, because a person who creates another workspace knows the app.
  writeWholeFile(path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.state), JSON.stringify({ setup: finished({ answered: {} }) }, null, 2))
  copySignIns?.(machineDir)
  return made!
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
