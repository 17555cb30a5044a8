import { setImmediate } from 'node:timers/promises'
import type { System } from '@tesselwick/desktop/types/system.ts'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { unwrap } from '@tesselwick/shared/result.ts'
import type { ActivityRow } from '@tesselwick/workspace/lib/activity/requests/activity-row.ts'
import { activityCsv, listNewestActivity } from '@tesselwick/workspace/lib/activity/requests/read-activity.ts'
import { chatTitles } from '@tesselwick/workspace/lib/chat-list/window-reads/chat-titles.ts'
import { z } from 'zod'
import { liveRead } from '../../base/live-read.ts'
import { PlainError } from '../../base/plain-error.ts'
import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import { saveForPerson } from '../../permissions/places/persons-place.ts'
import { exportedLines } from './export-csv.ts'
import { clearActivity, countActivity, NotForgottenError, removeActivityEntries, timesCleared } from './forget.ts'
import { readActions, readActionsNewestFirst } from './reading/read-actions.ts'

/** A request as shown on the Activity screen. It has no title if its chat is gone. */
export type ListedRequest = ActivityRow & { chatTitle?: string }

const time = z.number()
const count = z.int().nonnegative()
const PAGE_MAX = 5000
const limit = z.int().min(1).max(PAGE_MAX)
const WhichSchema = z.object({ actions: z.boolean(), requests: z.boolean() })
const SinceSchema = z.object({ since: time.optional() })

/** The procedures of the Activity screen, under `activity`. Times are in milliseconds. */
export const activityProcedures = ({ system }: { system: () => Pick<System, 'chooseSavePath'> | undefined }) => ({
  /** A page of the person's actions, newest first. Pass the returned `next` to get the next page. */
  actions: procedure
    .input(z.object({ limit, skip: count.default(0), since: time.default(0), until: time.optional() }))
    .handler(async ({ errors, input }) => {
      try {
        return await readActionsNewestFirst({ ...input, until: input.until ?? Date.now() })
      } catch (cause) {
        throw cause instanceof PlainError ? errors.STORAGE_ERROR({ message: cause.message, cause }) : cause
      }
    }),
  /** A page of the requests from all computers, newest first. `before` is the last row of the previous page. */
  requests: procedure
    .input(z.object({ limit, since: time.optional(), before: z.object({ id: z.string(), startedAt: time }).optional() }))
    .handler(async ({ input: { before, limit: most, since } }): Promise<ListedRequest[]> => {
      const rows = await listNewestActivity({ before, filter: { since }, limit: most })
      const titles = await chatTitles(rows.map(({ chatId }) => chatId))
      return rows.map((row) => {
        const chatTitle = row.chatId === null ? undefined : titles[row.chatId]
        return chatTitle ? { ...row, chatTitle } : row
      })
    }),
  live: {
    /** Yields a counter that increases whenever something was deleted, so that what was read before is out of date. */
    cleared: procedure.handler(({ signal }) =>
      liveRead({ changes: [(told) => publisher.subscribe('activity.cleared', told)], read: timesCleared, signal }),
    ),
  },
  /** How much there is to clear from `since` on. */
  counts: procedure.input(SinceSchema).handler(({ input: { since } }) => countActivity(since)),
  clear: procedure.input(WhichSchema.extend(SinceSchema.shape)).handler(async ({ errors, input }) => {
    try {
      await clearActivity(input)
    } catch (cause) {
      throw cause instanceof NotForgottenError ? errors.STORAGE_ERROR({ message: cause.message, cause }) : cause
    }
  }),
  /** Deletes single rows, passed as they were read. `requestsKept` is how many stayed because other computers made them. */
  remove: procedure
    .input(z.object({ actions: z.array(z.unknown()), requests: z.array(z.string()) }))
    .handler(({ input }) => removeActivityEntries(input)),
  /** Asks the person where to save, and writes all activity as a table. */
  export: procedure
    .input(WhichSchema)
    .handler(async ({ errors, input }): Promise<{ status: 'canceled' } | { status: 'saved'; path: string }> => {
      try {
        const file = await askWhere(system())
        if (!file) return { status: 'canceled' }
        const actions = input.actions && (await readActions({ since: 0, until: Date.now() })).toReversed()
        const requests = input.requests && (await activityCsv({}))
        await saveForPerson(file, await joined(exportedLines({ ...(actions && { actions }), ...(requests && { requests }) })))
        return { status: 'saved', path: file }
      } catch (cause) {
        throw errors.FILE_SYSTEM_ERROR({ message: messageOf(cause), cause })
      }
    }),
})

async function askWhere(system: Pick<System, 'chooseSavePath'> | undefined): Promise<string | undefined> {
  if (!system) throw new Error('There is nobody to ask for a place')
  const day = new Date().toISOString().slice(0, 'yyyy-mm-dd'.length)
  return unwrap(await system.chooseSavePath({ fileName: `tesselwick-activity-${day}.csv` }))
}

const LINES_AT_ONCE = 2000

/** Joins the lines in pieces, so that years of them don't block the thread. */
async function joined(lines: Iterable<string>): Promise<Uint8Array> {
  const pieces: Buffer[] = []
  let piece: string[] = []
  for (const line of lines) {
    if (piece.push(line) < LINES_AT_ONCE) continue
    pieces.push(Buffer.from(piece.join('')))
    piece = []
    await setImmediate()
  }
  return Buffer.concat([...pieces, Buffer.from(piece.join(''))])
}
