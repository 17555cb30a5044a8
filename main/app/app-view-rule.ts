import { chatTempsDirIn } from '@tesselwick/workspace/lib/files/open-places.ts'
import { userDataViewRule, type ViewRule } from '../files/view-rule.ts'
import { getUserDataDir } from './launch/user-data-folder.ts'
import { getWorkspaceRun, hasWorkspaceRun } from './workspaces/run.ts'

let made: { key: string; rule: ViewRule } | undefined

/** Returns which files the app may show for the open workspace. Called for every file, and recomputed only when the folders change. */
export function appViewRule(): ViewRule {
  const run = hasWorkspaceRun() ? getWorkspaceRun() : undefined
  const userDataDir = getUserDataDir()
  const workspace = run && run.kind !== 'unplaced' ? run.workspace : undefined
  const key = `${userDataDir}\0${workspace?.path}`
  if (made?.key !== key) {
    const own = workspace && { chatTempsDir: chatTempsDirIn(workspace.machineDir), workspaceDir: workspace.path }
    made = { key, rule: userDataViewRule({ userDataDir, ...own }) }
  }
  return made.rule
}
