import path from 'node:path'
import { mkdir } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { atPlace } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'

/** The folder on this computer in which the app keeps what it makes for the person in this workspace. */
export function outputFolderPath(): string {
  const { outputDir, rootDir } = getWorkspaceConfig()
  return outputDir ?? rootDir
}

/** The folder for finished files, which every chat can reach. */
export const filesFolderPath = () => path.join(outputFolderPath(), 'Files')

/**
 * Creates the folder, because agents are told about it before anything is there. If the workspace's disk is missing, nothing is created in
 * its place.
 */
export async function ensureFilesFolder(): Promise<void> {
  // Either the folder exists, or the one around it is missing. A command that needs the folder will report that.
  await atPlace(filesFolderPath(), { follow: false, judge: () => {} }, ({ at }) => mkdir(at)).catch(() => {})
}

/** Holds one folder for each project, under the project's name. Travels with the workspace. */
export const projectsDir = (rootDir: string = getWorkspaceConfig().rootDir) => path.join(rootDir, 'Projects')
