import { lstatSync } from 'node:fs'
import { getWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'
import { otherProgramsSkillDirs, workspaceSkillsDir } from '../../base/skills/skill-sources.ts'

type SkillRoot = { dir: string; readOnly: boolean }

/**
 * The folders in which skills are found and run. Only the workspace's own can be changed, not those that come with the app or other
 * programs.
 */
export function skillSourceRoots(config: WorkspaceConfig = getWorkspaceConfig()): SkillRoot[] {
  // Leave out missing folders, since every call of a chat's shell goes through this list.
  const others = otherProgramsSkillDirs().filter((dir) => lstatSync(dir, { throwIfNoEntry: false }))
  return [
    { dir: workspaceSkillsDir(config), readOnly: false },
    ...[config.systemSkillsDir, runtimeLayout(config.runtimeDir).skills, ...others].map((dir) => ({ dir, readOnly: true })),
  ]
}
