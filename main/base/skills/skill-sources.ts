import os from 'node:os'
import path from 'node:path'
import { SKILLS_FOLDER_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'

export type SkillSource = {
  /** The folder whose folders are skills. */
  dir: string
  /** Stands in the ids of its skills. */
  id: string
  /** Shared by the folders of one maker; decides between equal names. */
  source: string
}
export type SkillPlaces = { registryDir: string; rootDir: string; systemSkillsDir: string }

/** Where other programs with agents keep theirs, below the home folder. */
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

/** Every place where skills can lie. The first in the list that reaches a folder names what lies there. */
export function getSkillSources({ registryDir, rootDir, systemSkillsDir }: SkillPlaces, home: string = os.homedir()): SkillSource[] {
  return [
    { dir: systemSkillsDir, id: 'system', source: 'system' },
    { dir: path.join(registryDir, 'skills'), id: 'tesselwick', source: 'tesselwick' },
    ...otherSources(home),
    { dir: workspaceSkillsDir({ rootDir }), id: 'workspace', source: 'workspace' },
  ]
}
