import path from 'node:path'
import { thisDevice } from '@tesselwick/workspace/lib/files/open-places.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { getWorkspaceConfig } from './workspace-config.ts'

/**
 * Returns where this computer records its own actions. No agent and no other computer can write there. A workspace's records, by contrast,
 * can be changed by anybody who shares the workspace. So whatever opens a folder, starts a turn or writes outside the workspace on this
 * computer must rely on these notes.
 */
export const notedHere = (name: string, device: string = thisDevice()): string =>
  notedIn(getWorkspaceConfig().workspaceMachineDir, device, name)

/** Returns the same place before the workspace is configured. */
export const notedIn = (machineDir: string, device: string, name: string): string =>
  path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.noted, device, name)
