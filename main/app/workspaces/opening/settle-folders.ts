import path from 'node:path'
import { readJsonRecordSync, updateJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { homeDataLayout, WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { OpenedWorkspace } from '../run.ts'
import type { ResolvedWorkspace } from './choice.ts'
import { settleWorkspace } from './settle.ts'
import { readOwner } from '../machine-folder.ts'

/** Settles the workspace's machine folder and the folder of its chats' work, whose name the machine folder keeps. */
export function settleFolders(given: { userDataDir: string; workspace: ResolvedWorkspace; home?: string }): OpenedWorkspace {
  const { workspace, home } = given
  const machineDir = settleWorkspace(given)
  const file = path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.workFolders)
  const read = readJsonRecordSync(file)
  const known = read.kind === 'read' ? read.record.name : undefined
  const isName = typeof known === 'string' && /^[\w-]+$/.test(known)
  // The workspace's own id keeps two user-data folders of one person apart.
  const name = isName ? known : `${workspace.id.replace(/\W+/g, '-')}-${readOwner(machineDir)?.toLowerCase()}`
  if (!isName && read.kind !== 'unreadable') updateJsonRecordSync(file, () => ({ name }))
  return { ...workspace, machineDir, workFoldersDir: path.join(homeDataLayout(home).workDir, name) }
}
