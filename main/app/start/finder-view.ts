import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { VIEW_KEY } from '../../../src/shared/kept-files.ts'
import { logger } from '../../base/logger.ts'
import { runProgram } from '../../base/run-program.ts'
import { keptState } from '../kept-state/kept-state.ts'

/** The Finder's codes for its view styles, and the layout of Files that is most like each. */
const FINDER_VIEWS: ReadonlyMap<string, string> = new Map([
  ['clmv', 'columns'],
  ['glyv', 'gallery'],
  ['Flwv', 'gallery'],
  ['icnv', 'icons'],
  ['Nlsv', 'list'],
])
/** It holds up the first window. */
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

/** Until the person chooses a layout, Files opens in the one that the Finder is set to. It never rejects. */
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
