import os from 'node:os'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { runProgram } from '../../base/run-program.ts'
import { getWorkspaceConfig, hasWorkspaceConfig, type MacAppAccess } from '../../base/workspace-config.ts'

/** What this room needs from a Mac. On other systems nothing is asked. */
export type Mac = {
  platform: NodeJS.Platform
  home: string
  run: RunProgram
  /** Absent in builds that can't ask macOS about other apps. */
  appAccess?: MacAppAccess | undefined
}

export const thisMac = (): Mac => ({
  platform: process.platform,
  home: os.homedir(),
  run: runProgram,
  appAccess: hasWorkspaceConfig() ? getWorkspaceConfig().macAppAccess : undefined,
})
