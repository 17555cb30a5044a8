import { createRequire } from 'node:module'
import path from 'node:path'

/** The entry script of the app's own pnpm; undefined in a build without one. */
export const PNPM_SCRIPT: string | undefined = findPnpm()

function findPnpm(): string | undefined {
  try {
    return path.join(path.dirname(createRequire(import.meta.url).resolve('pnpm')), 'bin', 'pnpm.mjs')
  } catch {
    // The `pnpm` command reports that it is missing.
    return undefined
  }
}
