import { lstat } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { runProgram } from '../../../base/run-program.ts'
import { applyLinuxFolderIcon } from './linux.ts'
import { applyMacFolderIcon } from './macos.ts'
import { applyWindowsFolderIcon } from './windows.ts'

export type IconSystem = {
  platform: NodeJS.Platform
  home: string
  run: RunProgram
  environment: Record<string, string | undefined>
}

/**
 * Gives the output folder the app's icon in the system's file manager, when it is the one that the app named after itself; a folder
 * that the person chose keeps its look. Callers for one folder share an attempt, and one that failed can be made again.
 */
export function createOutputFolderIcon(system: IconSystem): (folder: string) => Promise<void> {
  const attempts = new Map<string, Promise<void>>()
  // An earlier version made it in Documents.
  const named = [path.join(system.home, APP_NAME), path.join(system.home, 'Documents', APP_NAME)]

  return async function ensureOutputFolderIcon(folder) {
    if (!named.includes(folder)) return
    const attempt = attempts.get(folder) ?? applyIcon(folder, system)
    attempts.set(folder, attempt)
    try {
      await attempt
    } catch (error) {
      if (attempts.get(folder) === attempt) attempts.delete(folder)
      throw error
    }
  }
}

export const ensureOutputFolderIcon = createOutputFolderIcon({
  platform: process.platform,
  home: os.homedir(),
  run: runProgram,
  environment: process.env,
})

async function applyIcon(folder: string, system: IconSystem): Promise<void> {
  if (!(await lstat(folder)).isDirectory()) return
  switch (system.platform) {
    case 'darwin':
      return applyMacFolderIcon(folder, system)
    case 'linux':
      return applyLinuxFolderIcon(folder, system)
    case 'win32':
      return applyWindowsFolderIcon(folder, system)
    default:
  }
}
