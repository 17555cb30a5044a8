import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { createDarwinPrograms } from './darwin-programs.ts'
import { createLinuxPrograms } from './linux-programs.ts'
import type { SystemCandidate } from './system-candidate.ts'
import { createWindowsPrograms } from './windows-programs.ts'

/** What to open: a file or folder, or any address of a scheme such as "mailto". */
export type Opened = { path: string; isFolder: boolean } | { scheme: string }

/** The program that the system opens something with. */
export type AssociatedProgram = {
  appName: string
  bundleId: string | null
  /** The program's file, where the system tells it. */
  appPath?: string
  iconUrl: string | null
  /** The system would choose this app, and this program is the next one. It has to be started by its `appPath`. */
  isBehindThisApp?: boolean
}

/** What a system says about its programs. Rejects if its tools fail, since that says nothing about the programs. */
export type SystemPrograms = {
  associated: (opened: Opened) => Promise<AssociatedProgram | null>
  /** All programs that can open a file or folder. Only macOS lists them. */
  candidates?: (path: string) => Promise<SystemCandidate[]>
  /** The icons of programs and files, keyed by path. */
  icons?: (paths: readonly string[]) => Promise<Record<string, string | null>>
  bundleIcon?: (bundleId: string) => Promise<string | null>
}

export type SystemProgramsServices = {
  platform: NodeJS.Platform
  environment: Record<string, string | undefined>
  run: RunProgram
  /** Stores an icon and returns the address at which windows load it; null if it can't be stored. */
  storeIcon: (picture: Uint8Array, extension: 'png' | 'svg') => Promise<string | null>
}

const MOST_HELPERS = 3

export function createSystemPrograms(given: SystemProgramsServices): SystemPrograms {
  const services = { ...given, run: throttled(given.run, MOST_HELPERS) }
  if (services.platform === 'darwin') return createDarwinPrograms(services)
  return services.platform === 'win32' ? createWindowsPrograms(services) : createLinuxPrograms(services)
}

/** Limits how many programs run at a time. A menu for many files asks about all their kinds at once. */
function throttled(run: RunProgram, most: number): RunProgram {
  const waiting: (() => void)[] = []
  let running = 0
  return async (...call) => {
    if (running < most) running++
    else await new Promise<void>((resolve) => waiting.push(resolve))
    try {
      return await run(...call)
    } finally {
      const next = waiting.shift()
      if (next) next()
      else running--
    }
  }
}
