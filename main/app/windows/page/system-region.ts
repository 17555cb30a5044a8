import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { logger } from '../../../base/logger.ts'
import { runProgram } from '../../../base/run-program.ts'
import { keptState } from '../../kept-state/kept-state.ts'

const KEY = 'mac-region.v1'
const ASK_TIMEOUT_MS = 10_000
const keptRegion = {
  get: () => (process.platform === 'darwin' ? keptState.getKeptState('view', KEY) : undefined),
  set: (region: string) => keptState.setKeptState('view', KEY, region),
}

/** Returns the region set in the system, such as "DE". Windows use it to format dates and numbers. */
export function systemRegion(environment: Record<string, string | undefined> = process.env, ofMac = keptRegion.get()): string | undefined {
  if (typeof ofMac === 'string') return ofMac
  // On Linux, the format of times can be set apart from the language.
  const name = environment.LC_ALL || environment.LC_TIME || environment.LANG || ''
  const region = /^[a-z]{2,3}_([A-Z]{2})\b/.exec(name)?.[1]
  return region ?? new Intl.Locale(Intl.DateTimeFormat().resolvedOptions().locale).region
}

type Asking = { platform?: NodeJS.Platform; run?: RunProgram; kept?: Pick<typeof keptRegion, 'set'> }

/**
 * Reads the region that is set on a Mac, for which a program has to run. Windows don't wait for it; the next launch uses the result. Never
 * rejects.
 */
export async function askMacRegion({ platform = process.platform, run = runProgram, kept = keptRegion }: Asking = {}): Promise<void> {
  if (platform !== 'darwin') return
  try {
    const { stdout } = await run('/usr/bin/defaults', ['read', '-g', 'AppleLocale'], { timeoutMs: ASK_TIMEOUT_MS })
    // If the region differs from the language's own, it is appended: "en_US@rg=dezzzz".
    const region = /@(?:.*;)?rg=([a-z]{2})/i.exec(stdout)?.[1] ?? /^[a-z]{2,3}(?:[-_][A-Z][a-z]{3})?[-_]([A-Z]{2})\b/.exec(stdout)?.[1]
    if (region) kept.set(region.toUpperCase())
  } catch (error) {
    logger.info('This Mac told no region', error)
  }
}
