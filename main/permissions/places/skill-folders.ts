import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { getWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { runtimeLayout } from '../../runtimes/runtime-layout.ts'

export type SkillRoot = { dir: string; readOnly: boolean }

/** The folders that skills are found in: the workspace's own can be changed, those that the app brings cannot. */
export function skillSourceRoots(config: WorkspaceConfig = getWorkspaceConfig()): SkillRoot[] {
  return [
    { dir: workspaceLayout(config.rootDir).skillsDir, readOnly: false },
    { dir: config.systemSkillsDir, readOnly: true },
    { dir: runtimeLayout(config.runtimeDir).skills, readOnly: true },
  ]
}
