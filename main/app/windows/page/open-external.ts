import type { System } from '@tesselwick/desktop/types/system.ts'
import type { CaptureException, Logger } from '@tesselwick/shared/logger.ts'
import { captureFor } from '../../../base/capture-exception.ts'
import { logger as appLogger } from '../../../base/logger.ts'
import { getDesktop } from '../../desktop.ts'

/** What the system's own programs may be handed. Other schemes can start programs with what stands in the address. */
const SAFE_PROTOCOLS: ReadonlySet<string> = new Set(['http:', 'https:', 'mailto:', 'tel:'])

type OpenExternalServices = {
  system: () => Pick<System, 'openAddress'> | undefined
  logger: Pick<Logger, 'warn'>
  capture: CaptureException
}

/**
 * The one way an address leaves the app for the system's handler. Answers false for one that may not; rejects when the system
 * opens nothing. The rest of an address may hold words and tokens, so records name its scheme and host alone.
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
    // Some systems quote the address in their own words.
    if (!opened.ok) throw new Error(opened.error.message.replaceAll(url.href, `${url.protocol}//${url.host}`))
    return true
  }
}
