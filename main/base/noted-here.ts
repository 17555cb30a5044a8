import path from 'node:path'
import { thisDevice } from '@tesselwick/workspace/lib/files/open-places.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { getWorkspaceConfig } from './workspace-config.ts'

/**
 * A place for what this computer noted of its own doing, where no agent writes and no other computer. The workspace's records travel, and
 * whoever shares the workspace can write in them. So what opens a folder here, starts a turn here or writes outside the workspace goes by
 * such a note.
 */
export const notedHere = (name: string, device: string = thisDevice()): string =>
  path.join(getWorkspaceConfig().workspaceMachineDir, WORKSPACE_MACHINE_ENTRIES.noted, device, name)
