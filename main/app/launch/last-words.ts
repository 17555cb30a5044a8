import { leaveFaultOpen } from '@tesselwick/desktop/system/linux.ts'
import type { System } from '@tesselwick/desktop/types/system.ts'
import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { logger } from '../../base/logger.ts'
import { runProgram } from '../../base/run-program.ts'
import { systemAlone } from '../workspaces/opening/copying-sign.ts'

const SHOWN_WITHIN_MS = 2000

/**
 * Tells the person why the app ends, where no window can: in the terminal, and in the desktop for whoever started it from a menu.
 * Settles when the process may end.
 */
export async function sayLastWords(words: string, system: Pick<System, 'notify'> = systemAlone()): Promise<void> {
  process.stderr.write(`${words}\n`)
  const isLinux = process.platform === 'linux'
  if (isLinux && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) return
  // The words may hold a command, which a notification cuts short and nobody can copy from.
  const isFromMenu = isLinux && !process.stderr.isTTY
  if (isFromMenu && (await leaveFaultOpen(APP_NAME, words, { run: runProgram, environment: process.env }))) return
  const shown = system.notify({ title: 'Tesselwick has ended', body: words, urgent: true })
  // Without a service for notifications, the terminal has to do.
  await withinTimeout(shown, SHOWN_WITHIN_MS).catch((error) => logger.warn('No notification tells why the app ends', error))
}
