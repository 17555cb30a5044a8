import { ActionLog } from '@tesselwick/workspace/lib/activity/action-log/action-log.ts'
import path from 'node:path'
import { captureFor } from '../../base/capture-exception.ts'
import { markOfWorkspace } from './sharing.ts'

let log: ActionLog | undefined

/** Call once, at the start. The log stays on this computer and covers all workspaces. */
export function openActionLog(userDataDir: string): ActionLog {
  log = new ActionLog(path.join(userDataDir, 'activity'), { onError: captureFor('activity'), workspace: markOfWorkspace })
  return log
}

/** Undefined in a process that doesn't log the person's actions. */
export const openedActionLog = (): ActionLog | undefined => log
