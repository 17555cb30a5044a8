import { filesFolderPath } from '../../permissions/places/output-folder.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { FOLDER_VARIABLES } from '../../permissions/places/folder-variables.ts'
import { workspaceSkillsDir } from '../../base/skills/skill-sources.ts'
import type { Layout } from '../contracts.ts'
import { shellPath } from './spelling.ts'

/** The variables for the folders of a shell, in the shell's spelling. `skillDir` is the folder of the skill loaded last. */
export function folderVariables(layout: Layout, skillDir?: string, projectDir?: string): Record<string, string> {
  const folders: [keyof typeof FOLDER_VARIABLES, string | undefined][] = [
    ['chats', layout.chats?.shellRoot],
    ['files', shellPath(filesFolderPath())],
    ['project', projectDir && shellPath(projectDir)],
    ['skill', skillDir && shellPath(skillDir)],
    ['work', layout.chat.shellRoot],
    ['workspaceSkills', shellPath(workspaceSkillsDir(getWorkspaceConfig()))],
  ]
  return Object.fromEntries(folders.flatMap(([key, folder]) => (folder ? [[FOLDER_VARIABLES[key], folder]] : [])))
}
