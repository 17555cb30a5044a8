import type { System } from '@tesselwick/desktop/types/system.ts'
import type { CaptureException, Logger } from '@tesselwick/shared/logger.ts'
import { captureFor } from '../../../base/capture-exception.ts'
import { logger as appLogger } from '../../../base/logger.ts'
import { getDesktop } from '../../desktop.ts'

/** Address types that are safe to pass to the system's programs. Others can start programs with parts of the address. */
const SAFE_PROTOCOLS: ReadonlySet<string> = new Set(['http:', 'https:', 'mailto:', 'tel:'])

type OpenExternalServices = {
  system: () => Pick<System, 'openAddress'> | undefined
  logger: Pick<Logger, 'warn'>
  capture: CaptureException
}

/**
 * Opens an address outside the app. All addresses must go through here. Returns false if the address isn't allowed, and rejects if the
 * system can't open it. Logs contain only the scheme and host, because the rest may hold private words or tokens.
 */
export const openExternal = createOpenExternal({
  system: () => getDesktop().capabilities.system,
  logger: appLogger.scope('windows'),
  capture: captureFor('windows'),
})

export function createOpenExternal({ system, logger, capture }: OpenExternalServices): (address: string) => Promise<boolean> {
  return async (address) => {
    const url = URL.parse(address)
    if (!url) {
      logger.warn('Invalid URL format')
      capture(new Error('Invalid URL format in openExternal'))
      return false
    }
    if (!SAFE_PROTOCOLS.has(url.protocol)) {
      logger.warn(`Blocked unsafe protocol ${url.protocol}${url.host && `//${url.host}`}`)
      capture(new Error(`Blocked attempt to open URL with unsafe protocol: ${url.protocol}`))
      return false
    }
    const opener = system()
    if (!opener) throw new Error('Nothing on this computer opens addresses for the app.')
    const opened = await opener.openAddress(url.href)
    // Some systems repeat the address in their error message.
    if (!opened.ok) throw new Error(opened.error.message.replaceAll(url.href, `${url.protocol}//${url.host}`))
    return true
  }
}
