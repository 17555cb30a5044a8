import path from 'node:path'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { z } from 'zod'
import { createSettingsStore, type SettingsStore } from '../../base/settings-store.ts'
import { LeftoversSchema } from '../../files/finder-placing/leftovers.ts'
import { getUserDataDir } from '../launch/user-data-folder.ts'
import { isSamePlace } from '../workspaces/folder-checks/path-key.ts'

const MACHINE_STATE_NAME = 'machine-state'

/** What this install remembers of the computer it runs on. Unusable values cost a new device id and nothing else. */
const MachineStateSchema = z.object({
  deviceId: z.string().optional().catch(undefined),
  hardwareId: z.string().optional().catch(undefined),
  /** The user-data folder in which this was written. */
  folder: z.string().optional().catch(undefined),
  /** What placing and undo have on disk under passing names, for the next start should this one end early. */
  placingLeftovers: LeftoversSchema.optional().catch(undefined),
})
export type MachineState = SettingsStore<z.infer<typeof MachineStateSchema>>

let opened: MachineState | undefined
/** The same whichever workspace is open. */
export const getMachineState = (): MachineState => (opened ??= openMachineState(getUserDataDir()))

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
