import { userDataViewRule, type ViewRule } from '../files/view-rule.ts'
import { getUserDataDir } from './launch/user-data-folder.ts'
import { getWorkspaceRun, hasWorkspaceRun } from './workspaces/run.ts'

/** Which files the app shows, for the workspace that is open. */
export function currentViewRule(): ViewRule {
  const run = hasWorkspaceRun() ? getWorkspaceRun() : undefined
  return userDataViewRule({
    userDataDir: getUserDataDir(),
    ...(run && run.kind !== 'unplaced' && { workspaceDir: run.workspace.path }),
  })
}
