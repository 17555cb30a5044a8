import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'

/** The person's folder for the workspace on this computer, in which the app keeps what it makes for them. */
export function outputFolderPath(): string {
  const { outputDir, rootDir } = getWorkspaceConfig()
  return outputDir ?? rootDir
}

/** The folder that every chat reaches and where finished files go. */
export const filesFolderPath = () => path.join(outputFolderPath(), 'Files')

/** Agents are told of it before anything lies there. A workspace whose disk is away gets none in its place. */
export async function ensureFilesFolder(): Promise<void> {
  // It is there, or what it belongs in is not: a command that wants it says so.
  await mkdir(filesFolderPath()).catch(() => {})
}

/** Holds one folder for each project, by its name; it travels with the workspace. */
export const projectsDir = () => path.join(getWorkspaceConfig().rootDir, 'Projects')
