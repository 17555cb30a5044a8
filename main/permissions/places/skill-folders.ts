import { lstatSync } from 'node:fs'
import { getWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'
import { otherProgramsSkillDirs, workspaceSkillsDir } from '../../base/skills/skill-sources.ts'

type SkillRoot = { dir: string; readOnly: boolean }

/**
 * The folders that skills are found in and run from: the workspace's own can be changed, those that the app or other programs
 * bring cannot.
 */
export function skillSourceRoots(config: WorkspaceConfig = getWorkspaceConfig()): SkillRoot[] {
  // Most computers have few of these programs, and every call of a chat's shell goes over the list.
  const others = otherProgramsSkillDirs().filter((dir) => lstatSync(dir, { throwIfNoEntry: false }))
  return [
    { dir: workspaceSkillsDir(config), readOnly: false },
    ...[config.systemSkillsDir, runtimeLayout(config.runtimeDir).skills, ...others].map((dir) => ({ dir, readOnly: true })),
  ]
}
