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

/** For calls without a window, in which nothing can be shown or asked. */
const NO_WINDOW = { message: 'The window is closed', cause: undefined }

/** Lets app windows ask about each other, and lets the main process talk to one of them. */
export const window = {
  /** Answers a command that has a request id. `window-commands.ts` defines the answers. */
  answerCommand: procedure
    .input(z.object({ requestId: z.string(), answer: z.union([z.boolean(), z.string(), z.null(), AlertAnswerSchema, EditedPagesSchema]) }))
    .handler(({ context, input }) => getAppWindows().pages.answer(context.webContentsId ?? '', input.requestId, input.answer)),
  events: {
    /** The main process's commands to the window. While the window reads this, it counts as ready. */
    command: procedure.handler(({ context, errors, signal }) => {
      if (context.webContentsId === undefined) throw errors.NOT_FOUND(NO_WINDOW)
      return getAppWindows().commandsFor(context.webContentsId, signal ?? new AbortController().signal)
    }),
  },
  live: {
    /** The other app windows, the front one first. */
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
  /** With addresses, opens a tab for each of them. */
  openNew: procedure.input(z.object({ hrefs: z.array(z.string()) }).optional()).handler(async ({ input }) => {
    await getAppWindows().openNewAppWindow(input?.hrefs.map((pathname) => ({ id: StoreId.newTabId(), pathname })))
  }),
  /** Edits whatever has the keyboard in the calling window. A page can't paste files or reach guests by itself. */
  edit: procedure
    .input(z.object({ action: z.enum(EDIT_ACTIONS) }))
    .handler(({ context, input }) => getAppWindows().windowOf(context.webContentsId)?.edit(input.action)),
  reopenClosed: procedure
    .input(z.object({ after: z.number().optional() }).optional())
    .handler(({ input }) => getAppWindows().reopenClosedAppWindow(input?.after)),
  /** Whether another window had a tab at this address and has now shown it. */
  showInOther: procedure
    .input(z.object({ href: z.string() }))
    .handler(({ context, input }) => getAppWindows().showInOtherWindow(input.href, context.webContentsId)),
  ...tabCarryProcedures,
  takeLaunchSweep: procedure.handler(() => getAppWindows().takeLaunchSweep()),
}
