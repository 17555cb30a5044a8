import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { z } from 'zod'
import { EDIT_ACTIONS } from '../../../src/shared/menus.ts'
import { INBOX_HREF } from '../../../src/shared/screen-routes.ts'
import { EditedPagesSchema } from '../../../src/shared/tab-carry.ts'
import { AlertAnswerSchema } from '../../../src/shared/window-commands.ts'
import { distinct, liveRead } from '../../base/live-read.ts'
import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import { getAppWindows } from '../windows/current-windows.ts'
import { tabCarryProcedures } from '../windows/tab-carry/procedures.ts'

/** Of a call that came without a window, nothing can be shown or asked. */
const NO_WINDOW = { message: 'The window is closed', cause: undefined }

/** What app windows ask about each other, and how the main process speaks to one of them. */
export const window = {
  /** Answers a command that carries a request id: `window-commands.ts` says with what. */
  answerCommand: procedure
    .input(z.object({ requestId: z.string(), answer: z.union([z.boolean(), z.string(), z.null(), AlertAnswerSchema, EditedPagesSchema]) }))
    .handler(({ context, input }) => getAppWindows().pages.answer(context.webContentsId ?? '', input.requestId, input.answer)),
  events: {
    /** The window is up and listening for as long as it reads this. */
    command: procedure.handler(({ context, errors, signal }) => {
      if (context.webContentsId === undefined) throw errors.NOT_FOUND(NO_WINDOW)
      return getAppWindows().commandsFor(context.webContentsId, signal ?? new AbortController().signal)
    }),
  },
  live: {
    /** The other app windows, the one in front first. */
    others: procedure.handler(({ context, signal }) =>
      distinct(
        liveRead({
          changes: [(onChange) => publisher.subscribe('windows.changed', onChange)],
          read: () =>
            getAppWindows()
              .list()
              .filter(({ id }) => id !== context.webContentsId)
              .map((other) => ({ id: getAppWindows().idOf(other) ?? '', href: getAppWindows().hrefUpIn(other) ?? INBOX_HREF })),
          signal,
        }),
      ),
    ),
  },
  mergeAll: procedure.handler(() => getAppWindows().mergeAllWindows()),
  /** With addresses, the window has a tab at each of them. */
  openNew: procedure.input(z.object({ hrefs: z.array(z.string()) }).optional()).handler(async ({ input }) => {
    await getAppWindows().openNewAppWindow(input?.hrefs.map((pathname) => ({ id: StoreId.newTabId(), pathname })))
  }),
  /** For whatever has the asking window's keyboard. By itself a page neither pastes files nor reaches pages of the web. */
  edit: procedure
    .input(z.object({ action: z.enum(EDIT_ACTIONS) }))
    .handler(({ context, input }) => getAppWindows().windowOf(context.webContentsId)?.edit(input.action)),
  reopenClosed: procedure
    .input(z.object({ after: z.number().optional() }).optional())
    .handler(({ input }) => getAppWindows().reopenClosedAppWindow(input?.after)),
  /** Whether another window had a tab at this address and has brought it up. */
  showInOther: procedure
    .input(z.object({ href: z.string() }))
    .handler(({ context, input }) => getAppWindows().showInOtherWindow(input.href, context.webContentsId)),
  ...tabCarryProcedures,
  takeLaunchSweep: procedure.handler(() => getAppWindows().takeLaunchSweep()),
}
