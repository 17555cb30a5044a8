import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { filesFolderPath } from '../../agent-tools/permissions/places/output-folder.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import type { Layout } from '../contracts.ts'
import { shellPath } from './spelling.ts'

/** The shell variables that name the agent's folders. */
export const FOLDER_VARIABLES = {
  chats: 'TESSELWICK_CHATS',
  files: 'TESSELWICK_FILES',
  project: 'TESSELWICK_PROJECT',
  skill: 'TESSELWICK_SKILL',
  work: 'TESSELWICK_WORK',
  workspaceSkills: 'TESSELWICK_WORKSPACE_SKILLS',
} as const

/** The variables of one shell, with their folders in its spelling; `skillDir` is the folder of the skill loaded last. */
export function folderVariables(layout: Layout, skillDir?: string, projectDir?: string): Record<string, string> {
  const folders: [keyof typeof FOLDER_VARIABLES, string | undefined][] = [
    ['chats', layout.chats?.shellRoot],
    ['files', shellPath(filesFolderPath())],
    ['project', projectDir && shellPath(projectDir)],
    ['skill', skillDir && shellPath(skillDir)],
    ['work', layout.chat.shellRoot],
    ['workspaceSkills', shellPath(workspaceLayout(getWorkspaceConfig().rootDir).skillsDir)],
  ]
  return Object.fromEntries(folders.flatMap(([key, folder]) => (folder ? [[FOLDER_VARIABLES[key], folder]] : [])))
}
