/*
 * Records that the folder step is answered for the workspace of a given machine folder, through
 * the live state if that workspace is the current one and otherwise straight in its state file.
 */
import path from 'node:path'
import { readJsonRecordSync, updateJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { logger } from '../../base/logger.ts'
import { workspaceMachineDir } from '../workspaces/run.ts'
import { getWorkspaceState } from '../workspaces/state.ts'
import { answerSetupByPlacing } from './setup.ts'
import { answeredByPlacing, isEmptyRecord, SetupRecordSchema } from './setup-record.ts'

/** Makes setup continue after the folder step when the workspace with this machine folder is next opened. */
export function answerSetupIn(machineDir: string): void {
  if (path.resolve(machineDir) === path.resolve(workspaceMachineDir())) return answerSetupByPlacing()
  const file = path.join(machineDir, WORKSPACE_MACHINE_ENTRIES.state)
  const kept = readJsonRecordSync(file)
  const own = SetupRecordSchema.safeParse(kept.kind === 'read' ? kept.record.setup : undefined)
  // A missing, invalid or empty record gives way to the current workspace's, so answers given
  // there carry over.
  const record = own.success && !isEmptyRecord(own.data) ? own.data : getWorkspaceState().get('setup')
  try {
    // Writes only `setup`; a failure is logged and not thrown.
    updateJsonRecordSync(file, () => ({ setup: answeredByPlacing(record) }))
  } catch (error) {
    logger.error("Could not read the workspace's state", error)
  }
}
