import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { VIEW_KEY } from '../../../src/shared/kept-files.ts'
import { logger } from '../../base/logger.ts'
import { runProgram } from '../../base/run-program.ts'
import { keptState } from '../kept-state/kept-state.ts'

/** The Finder's codes for its views, with the most similar layout of the Files screen. */
const FINDER_VIEWS: ReadonlyMap<string, string> = new Map([
  ['clmv', 'columns'],
  ['glyv', 'gallery'],
  ['Flwv', 'gallery'],
  ['icnv', 'icons'],
  ['Nlsv', 'list'],
])
/** Short, because the first window waits for it. */
const READ_TIMEOUT_MS = 2000

type FinderView = {
  platform?: NodeJS.Platform
  run?: RunProgram
  kept?: { get: () => unknown; set: (layout: string) => void }
}
const keptView = {
  get: () => keptState.getKeptState('view', VIEW_KEY),
  set: (layout: string) => keptState.setKeptState('view', VIEW_KEY, layout),
}

/** Opens Files in the Finder's own layout until the person chooses one. Never rejects. */
export async function adoptFinderViewOnce({
  platform = process.platform,
  run = runProgram,
  kept = keptView,
}: FinderView = {}): Promise<void> {
  if (platform !== 'darwin' || kept.get() !== undefined) return
  try {
    const { code, stdout, stderr } = await run('/usr/bin/defaults', ['read', 'com.apple.finder', 'FXPreferredViewStyle'], {
      timeoutMs: READ_TIMEOUT_MS,
    })
    if (code !== 0) throw new Error(stderr.trim() || `defaults ended with ${code}`)
    const layout = FINDER_VIEWS.get(stdout.trim())
    if (layout) kept.set(layout)
  } catch (error) {
    logger.info('No Finder layout to adopt', error)
  }
}
