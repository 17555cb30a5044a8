import path from 'node:path'
import { listDirs } from '@tesselwick/workspace/lib/chats/own-session.ts'
import { thisDevice } from '@tesselwick/workspace/lib/files/open-places.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { DeviceIdSchema, type DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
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

/** The other device ids under which this app has noted anything: it was moved here from another computer, or two processes ran at once. */
export const formerDevices = (machineDir: string, device: string): DeviceId[] =>
  listDirs(path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.noted)).flatMap((name) => {
    const former = DeviceIdSchema.safeParse(name).data
    return former && former !== device ? [former] : []
  })
