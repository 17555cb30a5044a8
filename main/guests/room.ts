import path from 'node:path'
import { z } from 'zod'
import type { DownloadEnd } from '../../src/shared/browser/downloads.ts'
import { logger } from '../base/logger.ts'
import { procedure } from '../base/procedures.ts'
import { publisher } from '../base/publisher.ts'
import type { Room } from '../room.ts'
import { createPagePictures } from './captures/page-pictures.ts'
import { createPictureProcedures } from './captures/picture-procedures.ts'
import { savePageAs, showsPdf } from './captures/save-page.ts'
import { guestBinders, sessionBinders } from './guest-binders.ts'
import { pagesWithEntries } from './pages-with-entries.ts'
import { createGuestProcedures } from './procedures.ts'
import { createBrowserViewManager, type ViewManagerServices } from './view-manager.ts'
import { windowBrowserLogic } from './window-browser.ts'

type GuestsRoomServices = Omit<ViewManagerServices, 'logger'> & {
  /** The chat, or other group, beside which a tab is kept. */
  groupOfTab: (tabId: string) => string | undefined
  /** Where this computer stores the workspace's browser data. */
  browserDir: () => string
}

/** The pages of the built-in browser. */
export function guestsRoom({ browserDir, groupOfTab, ...services }: GuestsRoomServices) {
  const log = logger.scope('guests')
  const browser = createBrowserViewManager({ ...services, logger: log })
  const pictures = createPagePictures({
    entryOf: (targetId) => browser.entries().find((entry) => entry.targetId === targetId),
    folder: () => path.join(browserDir(), 'page-thumbnails'),
    isKeptTab: (tabId) => groupOfTab(tabId) !== undefined,
    logger: log,
    openWindows: () =>
      services
        .desktop()
        .windows.list()
        .map(({ id }) => id),
  })
  async function savePage(targetId: string, windowId: string) {
    const entry = browser.entries().find((one) => one.targetId === targetId && one.hostId === windowId)
    const { partitions, system } = services.desktop().capabilities
    const guest = entry?.guestContents
    if (!guest || !system) return
    const tell = (end: DownloadEnd) => publisher.publish('browser.download-ended', { ...end, windowId })
    // The page itself is only the browser's viewer.
    if (partitions && (await showsPdf(guest))) {
      const { address, title } = guest.state()
      return partitions
        .open(services.partition())
        .download(guest, address)
        .catch((error: unknown) => {
          log.warn('A PDF could not be saved', error)
          tell({ filename: title || address })
        })
    }
    return savePageAs(guest, { logger: log, system, tell })
  }
  return {
    procedures: {
      browser: { ...createGuestProcedures(browser), ...createPictureProcedures(pictures, savePage) },
      workspace: {
        browser: {
          /**
           * Call when the page's tab is gone. A page that another window now draws stays. Returns false if the page asks the person first,
           * where that is allowed.
           */
          close: procedure
            .input(z.object({ targetId: z.string(), mayAsk: z.boolean().optional() }))
            .handler(async ({ context: { webContentsId }, input: { mayAsk, targetId } }) => {
              const entry = browser.entries().find((one) => one.targetId === targetId && one.hostId === webContentsId)
              if (mayAsk && (await entry?.guestContents?.mayClose()) === false) return false
              browser.closeTarget(targetId, webContentsId)
              return true
            }),
        },
      },
    },
    needs: [guestBinders, sessionBinders],
    holds: (scope) => pagesWithEntries(scope, groupOfTab),
    opens(config) {
      config.browser = browser
    },
    follows: () => windowBrowserLogic(browser),
  } satisfies Room
}
