import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { createDarwinPrograms } from './darwin-programs.ts'
import { createLinuxPrograms } from './linux-programs.ts'
import type { SystemCandidate } from './system-candidate.ts'
import { createWindowsPrograms } from './windows-programs.ts'

/** What is to be opened: a thing on the disk, or any address of a scheme such as "mailto". */
export type Opened = { path: string; isFolder: boolean } | { scheme: string }

/** The program that the system opens something with. */
export type AssociatedProgram = {
  appName: string
  /** What macOS knows it by. */
  bundleId: string | null
  /** Its file, where the system tells. */
  appPath?: string
  iconUrl: string | null
}

/** What a system tells of its programs. Rejects when its tools fail, which says nothing of the programs. */
export type SystemPrograms = {
  associated: (opened: Opened) => Promise<AssociatedProgram | null>
  /** All that can open a file or folder. Only macOS lists them. */
  candidates?: (path: string) => Promise<SystemCandidate[]>
  /** The pictures of programs and files, by their paths. */
  icons?: (paths: readonly string[]) => Promise<Record<string, string | null>>
  /** That of the program with this bundle identifier. */
  bundleIcon?: (bundleId: string) => Promise<string | null>
}

export type SystemProgramsServices = {
  platform: NodeJS.Platform
  environment: Record<string, string | undefined>
  run: RunProgram
  /** Keeps a picture and answers the address under which windows load it; null when it could not be kept. */
  storeIcon: (picture: Uint8Array, extension: 'png' | 'svg') => Promise<string | null>
}

const MOST_HELPERS = 3

export function createSystemPrograms(given: SystemProgramsServices): SystemPrograms {
  const services = { ...given, run: throttled(given.run, MOST_HELPERS) }
  if (services.platform === 'darwin') return createDarwinPrograms(services)
  return services.platform === 'win32' ? createWindowsPrograms(services) : createLinuxPrograms(services)
}

/** Runs a few programs at a time: a menu over many files asks for all their kinds at once. */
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
