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
 * Gives the output folder the app's icon in the system's file manager. Does so only for the folder that the app created under its own name;
 * one that the person chose keeps its look. Calls for the same folder share an attempt. A failed one can be repeated.
 */
export function createOutputFolderIcon(system: IconSystem): (folder: string) => Promise<void> {
  const attempts = new Map<string, Promise<void>>()
  // An earlier version created it in Documents.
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
