import os from 'node:os'
import path from 'node:path'
import { SKILLS_FOLDER_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'

export type SkillSource = {
  /** The folder that contains the skills' folders. */
  dir: string
  /** Used in the ids of its skills. */
  id: string
  /** Shared by all folders of one vendor. Distinguishes skills with equal names. */
  source: string
}
export type SkillPlaces = { registryDir: string; rootDir: string; systemSkillsDir: string }

/** Where other agent programs keep their skills, below the home folder. */
const OTHERS: readonly (readonly [id: string, source: string, folder: string])[] = [
  ['agents', 'agents', '.agents'],
  ['agents-config', 'agents', '.config/agents'],
  ['antigravity', 'antigravity', '.gemini/antigravity'],
  ['claude', 'claude', '.claude'],
  ['codex', 'codex', '.codex'],
  ['copilot', 'copilot', '.copilot'],
  ['cursor', 'cursor', '.cursor'],
  ['gemini', 'gemini', '.gemini'],
  ['goose', 'goose', '.config/goose'],
  ['kiro', 'kiro', '.kiro'],
  ['opencode', 'opencode', '.config/opencode'],
  ['windsurf', 'windsurf', '.codeium/windsurf'],
]

const otherSources = (home: string): SkillSource[] =>
  OTHERS.map(([id, source, folder]) => ({ dir: path.join(home, folder, 'skills'), id, source }))

export const otherProgramsSkillDirs = (home: string = os.homedir()): string[] => otherSources(home).map(({ dir }) => dir)

export const workspaceSkillsDir = ({ rootDir }: Pick<SkillPlaces, 'rootDir'>): string => path.join(rootDir, SKILLS_FOLDER_NAME)

/** Returns every place that may contain skills. If several lead to the same folder, the first one names the skills in it. */
export function getSkillSources({ registryDir, rootDir, systemSkillsDir }: SkillPlaces, home: string = os.homedir()): SkillSource[] {
  return [
    { dir: systemSkillsDir, id: 'system', source: 'system' },
    { dir: path.join(registryDir, 'skills'), id: 'tesselwick', source: 'tesselwick' },
    ...otherSources(home),
    { dir: workspaceSkillsDir({ rootDir }), id: 'workspace', source: 'workspace' },
  ]
}
