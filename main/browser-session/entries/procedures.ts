import { z } from 'zod'
import { distinct, liveRead } from '../../base/live-read.ts'
import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import type { createKeptEntries } from './kept-entries.ts'

const OfferSchema = z.object({ id: z.string(), targetId: z.string() })

/** The procedures by which windows offer the person what they entered in pages and didn't send. */
export const createEntriesProcedures = (entries: Pick<ReturnType<typeof createKeptEntries>, 'dismiss' | 'offers' | 'putBack'>) => ({
  live: {
    keptEntries: procedure.handler(({ signal }) =>
      distinct(
        liveRead({ changes: [(onChange) => publisher.subscribe('browser.kept-entries-changed', onChange)], read: entries.offers, signal }),
      ),
    ),
  },
  keptEntries: {
    /** Returns whether there was a place for everything. */
    putBack: procedure.input(OfferSchema).handler(({ input: { id, targetId } }) => entries.putBack(targetId, id)),
    dismiss: procedure.input(OfferSchema).handler(({ input: { id, targetId } }) => entries.dismiss(targetId, id)),
  },
})
