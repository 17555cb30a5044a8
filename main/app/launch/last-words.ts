import { leaveFaultOpen } from '@tesselwick/desktop/system/linux.ts'
import type { System } from '@tesselwick/desktop/types/system.ts'
import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { logger } from '../../base/logger.ts'
import { runProgram } from '../../base/run-program.ts'
import { systemAlone } from '../workspaces/opening/copying-sign.ts'

const SHOWN_WITHIN_MS = 2000

/**
 * Tells the person why the app ends when no window can. Writes to the terminal, and to the desktop if the app was started from a menu.
 * Settles when the process may end.
 */
export async function sayLastWords(words: string, system: Pick<System, 'notify'> = systemAlone()): Promise<void> {
  process.stderr.write(`${words}\n`)
  const isLinux = process.platform === 'linux'
  if (isLinux && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) return
  // The message may contain a command to copy. A notification would cut it off and can't be copied from.
  const isFromMenu = isLinux && !process.stderr.isTTY
  if (isFromMenu && (await leaveFaultOpen(APP_NAME, words, { run: runProgram, environment: process.env }))) return
  const shown = system.notify({ title: 'Tesselwick has ended', body: words, urgent: true })
  // Without a notification service, the message in the terminal has to be enough.
  await withinTimeout(shown, SHOWN_WITHIN_MS).catch((error) => logger.warn('No notification tells why the app ends', error))
}
