import path from 'node:path'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { z } from 'zod'
import { MACHINE_STATE_NAME } from '../../base/machine-settings-names.ts'
import { publisher } from '../../base/publisher.ts'
import { createSettingsStore, type SettingsStore } from '../../base/settings-store.ts'
import { LeftoversSchema } from '../../files/finder-placing/leftovers.ts'
import { getUserDataDir } from '../launch/user-data-folder.ts'
import { SetupRecordSchema } from '../setup/setup-record.ts'
import { isSamePlace } from '../workspaces/folder-checks/path-key.ts'

/** What the app did by itself to install an update. */
const AutomaticRestartSchema = z.object({
  attempts: z.object({ count: z.number(), from: z.string(), to: z.string() }).optional(),
  lastAt: z.number().optional(),
  /** For the launch after the restart: how the window was left. */
  relaunch: z.object({ at: z.number(), inView: z.boolean().optional(), view: z.enum(['front', 'hidden', 'minimized']) }).optional(),
})

/** What this installation remembers about the computer. Invalid values are dropped, which costs at most a new device id. */
const MachineStateSchema = z.object({
  deviceId: z.string().optional().catch(undefined),
  hardwareId: z.string().optional().catch(undefined),
  /** The user-data folder in which this file was written. */
  folder: z.string().optional().catch(undefined),
  /** Temporary files of copying and undo, which the next start cleans up if this one ends early. */
  placingLeftovers: LeftoversSchema.optional().catch(undefined),
  /** The version of the last launch, and the update that the person had requested when it ended. */
  lastLaunchedVersion: z.string().optional().catch(undefined),
  installRequested: z.object({ to: z.string() }).optional().catch(undefined),
  lastUpdateCheck: z.number().optional().catch(undefined),
  automaticRestart: AutomaticRestartSchema.optional().catch(undefined),
  /** The setup record of earlier builds, which was for the whole computer. The first workspace that opens takes it over. */
  setup: SetupRecordSchema.optional().catch(undefined),
})
export type MachineState = SettingsStore<z.infer<typeof MachineStateSchema>>

let opened: MachineState | undefined
/** Returns the state of this computer, which is the same for every workspace. */
export function getMachineState(): MachineState {
  if (!opened) {
    opened = openMachineState(getUserDataDir())
    opened.onChange((now, before) => {
      if (now.lastUpdateCheck !== before.lastUpdateCheck) publisher.publish('preferences.updated', null)
    })
  }
  return opened
}

/**
 * Opens the machine state. If the user-data folder was copied, for example for a second run, drops the device id, or two apps would write a
 * workspace's records under the same id. A moved folder keeps its id.
 */
export function openMachineState(folder: string): MachineState {
  const state = createSettingsStore({ folder, name: MACHINE_STATE_NAME, schema: MachineStateSchema, title: 'machine state' })
  const { deviceId, folder: before } = state.all()
  if (before !== undefined && isSamePlace(before, folder)) return state
  const source = before === undefined ? undefined : readJsonRecordSync(path.join(before, `${MACHINE_STATE_NAME}.json`))
  const isCopy = deviceId !== undefined && source?.kind === 'read' && source.record.deviceId === deviceId
  state.change({ folder, ...(isCopy && { deviceId: undefined, hardwareId: undefined }) })
  return state
}
