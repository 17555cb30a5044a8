import { z } from 'zod'
import { createSettingsStore, type SettingsStore } from '../../base/settings-store.ts'
import { getUserDataDir } from '../launch/user-data-folder.ts'
import { MACHINE_STATE_NAME } from '../workspaces/preferences.ts'

/** What this install remembers of the computer it runs on. Unusable values cost a new device id and nothing else. */
const MachineStateSchema = z.object({
  deviceId: z.string().optional().catch(undefined),
  hardwareId: z.string().optional().catch(undefined),
})
export type MachineState = SettingsStore<z.infer<typeof MachineStateSchema>>

let opened: MachineState | undefined
/** The same whichever workspace is open. */
export const getMachineState = (): MachineState =>
  (opened ??= createSettingsStore({
    folder: getUserDataDir(),
    name: MACHINE_STATE_NAME,
    schema: MachineStateSchema,
    title: 'machine state',
  }))
