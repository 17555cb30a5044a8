import { z } from 'zod'
import { createSettingsStore, type SettingsStore } from '../../base/settings-store.ts'
import { SetupRecordSchema } from '../setup/setup-record.ts'
import { workspaceMachineDir } from './run.ts'

/** What this computer remembers about a workspace, besides the person's preferences. */
const WorkspaceStateSchema = z.object({ setup: SetupRecordSchema.default({ answered: {} }) })
type WorkspaceState = SettingsStore<z.infer<typeof WorkspaceStateSchema>>

let opened: { folder: string; state: WorkspaceState } | undefined

/** Returns the state store in the current machine folder. Works even if the workspace has no folder yet. */
export function getWorkspaceState(): WorkspaceState {
  const folder = workspaceMachineDir()
  if (opened?.folder !== folder) {
    opened = { folder, state: createSettingsStore({ folder, name: 'state', schema: WorkspaceStateSchema, title: 'workspace state' }) }
  }
  return opened.state
}
