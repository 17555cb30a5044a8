/*
 * Checks ids with zod and hands them to list-notices.ts, which claims toasts, marks notices and
 * reads them. The live list takes no input: it reads everything through listNotices, with the
 * result passed through distinct.
 */
import { z } from 'zod'
import { distinct, liveRead } from '../base/live-read.ts'
import { procedure } from '../base/procedures.ts'
import { publisher } from '../base/publisher.ts'
import { claimNoticeToast, listNotices, mark } from './list-notices.ts'

const byId = z.object({ id: z.string() })
/**
 * The live list subscribes to these topics alone.
 */
const TOPICS = ['notices.updated', 'preferences.updated'] as const

export const notices = {
  claimToast: procedure.input(byId).handler(({ input }) => claimNoticeToast(input.id)),
  dismiss: procedure.input(byId).handler(({ input }) => mark([input.id], 'dismissedAt')),
  live: {
    list: procedure.handler(({ signal }) =>
      distinct(
        liveRead({
          changes: TOPICS.map((topic) => (onChange) => publisher.subscribe(topic, onChange)),
          read: () => listNotices(),
          signal,
        }),
      ),
    ),
  },
  markSeen: procedure.input(z.object({ ids: z.array(z.string()).max(1000) })).handler(({ input }) => mark(input.ids, 'seenAt')),
}
