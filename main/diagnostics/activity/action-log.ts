import { ActionLog } from '@tesselwick/workspace/lib/activity/action-log/action-log.ts'
import path from 'node:path'
import { captureFor } from '../../base/capture-exception.ts'
import { workspacePreferences } from '../../base/preferences.ts'

let log: ActionLog | undefined

/** Given once at the start: what the person does stays on this computer, whichever workspace is open. */
export function openActionLog(userDataDir: string): ActionLog {
  log = new ActionLog(path.join(userDataDir, 'activity'), { onError: captureFor('activity') })
  return log
}

/** Nothing in a process that follows no person. */
export const openedActionLog = (): ActionLog | undefined => log

/** The one log of what the person did in the app. */
export function actionLog(): ActionLog {
  if (!log) throw new Error('The action log is not open yet')
  return log
}

/** Whether the person lets chats hear of what they do in the app. */
export const mayShareActions = (): boolean => workspacePreferences().get('shareActionsWithChats') !== false
