import { createSystem } from '@tesselwick/desktop/system/create-system.ts'
import type { System } from '@tesselwick/desktop/types/system.ts'
import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import { logger } from '../../../base/logger.ts'
import { runProgram } from '../../../base/run-program.ts'
import { isOtherDisk } from '../folder-checks/free-space.ts'
import { readRegistry } from '../registry/registry.ts'

const SHOWN_WITHIN_MS = 2000

/** The system's services for use before the desktop has started. */
export const systemAlone = () => createSystem({ appName: APP_NAME, logger, run: runProgram, screens: async () => [] })

/**
 * Notifies the person that a workspace is being copied to another disk, because no window opens until that is done. Returns a function that
 * removes the notification.
 */
export async function showCopying(userDataDir: string, system: Pick<System, 'notify'> = systemAlone()): Promise<() => void> {
  const isCopy = readRegistry(userDataDir).workspaces.some(
    ({ path: from, pendingMove }) => typeof pendingMove?.to === 'string' && isOtherDisk(from, pendingMove.to),
  )
  if (!isCopy) return () => {}
  const shown = system.notify({
    title: 'Moving your Tesselwick folder',
    body: 'It’s moving to another disk, which can take a while. Tesselwick opens when it’s done.',
    silent: true,
    // On Linux, other notifications disappear after a few seconds. Elsewhere, an urgent one would look like a warning.
    urgent: process.platform === 'linux',
  })
  await settledWithin(shown, SHOWN_WITHIN_MS)
  return () => void shown.then((sign) => sign.ok && sign.value.withdraw()).catch((error) => logger.warn('The notification stays', error))
}
