import { createRequire } from 'node:module'
import path from 'node:path'

/** The entry script of the pnpm that comes with the app; absent where a build ships none. */
export const PNPM_SCRIPT: string | undefined = findPnpm()

function findPnpm(): string | undefined {
  try {
    return path.join(path.dirname(createRequire(import.meta.url).resolve('pnpm')), 'bin', 'pnpm.mjs')
  } catch {
    // The command says so.
    return undefined
  }
}
