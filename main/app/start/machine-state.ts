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

/** What the app did by itself to get an update in place. */
const AutomaticRestartSchema = z.object({
  attempts: z.object({ count: z.number(), from: z.string(), to: z.string() }).optional(),
  lastAt: z.number().optional(),
  /** For the launch that the restart ends in: how the window was left. */
  relaunch: z.object({ at: z.number(), inView: z.boolean().optional(), view: z.enum(['front', 'hidden', 'minimized']) }).optional(),
})

/** What this install remembers of the computer it runs on. Unusable values cost a new device id and nothing else. */
const MachineStateSchema = z.object({
  deviceId: z.string().optional().catch(undefined),
  hardwareId: z.string().optional().catch(undefined),
  /** The user-data folder in which this was written. */
  folder: z.string().optional().catch(undefined),
  /** What placing and undo have on disk under passing names, for the next start should this one end early. */
  placingLeftovers: LeftoversSchema.optional().catch(undefined),
  /** The version of the last launch, and the one that the person had asked for as it ended. */
  lastLaunchedVersion: z.string().optional().catch(undefined),
  installRequested: z.object({ to: z.string() }).optional().catch(undefined),
  /** When the updater last looked. */
  lastUpdateCheck: z.number().optional().catch(undefined),
  automaticRestart: AutomaticRestartSchema.optional().catch(undefined),
  /** Setup's record as earlier builds kept it, for the whole computer. The first workspace that opens takes it over. */
  setup: SetupRecordSchema.optional().catch(undefined),
})
export type MachineState = SettingsStore<z.infer<typeof MachineStateSchema>>

let opened: MachineState | undefined
/** The same whichever workspace is open. */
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
 * A copied user-data folder, such as one that a second run is given, begins without the device id of its source: two apps would
 * write one workspace's records under it. One that was moved keeps it.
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
