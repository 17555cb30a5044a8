/*
 * Asks the person whether to go on when a packaged x64 build runs on an ARM64 processor through
 * the system's translation. The launch awaits the returned boolean: the cheap checks come first,
 * then the system is asked, and only then is the dialog shown through the caller's `show`.
 */
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import type { ShownAlert } from '../../../src/shared/window-commands.ts'
import { logger } from '../../base/logger.ts'
import { runProgram } from '../../base/run-program.ts'
import { APP_NAME, IS_DEVELOPMENT } from './build.ts'

const GO_ON = 'Continue Anyway'

type TranslationWarning = {
  /** Returns the button that was chosen. */
  show: (alert: ShownAlert) => Promise<unknown>
  arch?: string
  isPackaged?: boolean
  platform?: NodeJS.Platform
  environment?: Record<string, string | undefined>
  run?: RunProgram
}

/** Warns the person that this build is for another processor and runs slowly. Returns whether to continue the launch. */
export async function warnIfRunningX64BuildUnderARM64Translation(given: TranslationWarning): Promise<boolean> {
  const { show, arch = process.arch, isPackaged = !IS_DEVELOPMENT } = given
  // The order matters: an ARM64 or development build returns here without starting a program.
  if (arch !== 'x64' || !isPackaged || !(await isTranslated(given))) return true
  try {
    const chosen = await show({
      message: `${APP_NAME} is running in compatibility mode`,
      detail:
        'This version still works, but it was not built for this computer’s processor. For the best performance, install the version made for this device.',
      buttons: ['Quit', GO_ON],
      defaultButton: 'Quit',
      dismissedAs: 'Quit',
    })
    // Any other answer stops the launch, including a dismissed dialog, which counts as `Quit`.
    return chosen === GO_ON
  } catch (error) {
    logger.warn('Failed to show ARM64 translation launch warning', error)
    return true
  }
}

/** Linux doesn't translate x64 programs by itself. */
async function isTranslated({ platform = process.platform, environment = process.env, run = runProgram }: TranslationWarning) {
  if (platform === 'win32') return /ARMv8|ARM64/i.test(environment.PROCESSOR_IDENTIFIER ?? '')
  if (platform !== 'darwin') return false
  // An Intel Mac doesn't know this setting, so the command fails there and the build counts as not
  // translated.
  const { code, stdout } = await run('/usr/sbin/sysctl', ['-n', 'sysctl.proc_translated'], { timeoutMs: 2000 })
  return code === 0 && stdout.trim() === '1'
}
