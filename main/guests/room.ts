import { z } from 'zod'
import { logger } from '../base/logger.ts'
import { procedure } from '../base/procedures.ts'
import type { Room } from '../room.ts'
import { keepInAgentFolders } from './agent-folders.ts'
import { bindSession } from './guest-binders.ts'
import { createGuestProcedures } from './procedures.ts'
import { createBrowserViewManager, type ViewManagerServices } from './view-manager.ts'
import { windowBrowserLogic } from './window-browser.ts'

/** The pages of the built-in browser. */
export function guestsRoom(services: Omit<ViewManagerServices, 'logger'>) {
  const log = logger.scope('guests')
  const browser = createBrowserViewManager({ ...services, logger: log })
  return {
    procedures: {
      browser: createGuestProcedures(browser),
      workspace: {
        browser: {
          /** The tab of the page is gone. A page that another window draws by now stays. */
          close: procedure
            .input(z.object({ targetId: z.string() }))
            .handler(({ context, input }) => browser.closeTarget(input.targetId, context.webContentsId)),
        },
      },
    },
    opens(config) {
      config.browser = browser
      bindSession((session) => keepInAgentFolders(session, log))
    },
    follows: () => windowBrowserLogic(browser),
  } satisfies Room
}
