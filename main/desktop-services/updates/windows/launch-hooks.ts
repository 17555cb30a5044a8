import { runProgram } from '../../../base/run-program.ts'
import { importRegistryFile, openWithRegistryFile, settleOpenWith } from './open-with.ts'
import { WINDOWS_EXTENSIONS } from './settings.ts'

/**
 * Velopack briefly starts the app when it installs, updates or removes it, and waits for it to exit. Returns whether this was such a
 * launch, in which case no window may open.
 */
export async function answerVelopackLaunch(given: readonly string[], executable = process.execPath, run = runProgram): Promise<boolean> {
  const hook = /^--veloapp-(install|updated|obsolete|uninstall)$/.exec(given[0] ?? '')?.[1]
  try {
    if (hook === 'install' || hook === 'updated') await settleOpenWith(executable, run)
    if (hook === 'uninstall') await importRegistryFile(openWithRegistryFile(executable, WINDOWS_EXTENSIONS, true), run)
  } catch (error) {
    // The installation must not fail because of this; the next ordinary launch tries again.
    console.error(error)
  }
  return hook !== undefined
}
