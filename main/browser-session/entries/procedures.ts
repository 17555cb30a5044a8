import { z } from 'zod'
import { distinct, liveRead } from '../../base/live-read.ts'
import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import type { createKeptEntries } from './kept-entries.ts'

/** The procedures by which windows offer the person longer texts that they wrote in pages and didn't send. */
export const createEntriesProcedures = ({ dismiss, offers }: Pick<ReturnType<typeof createKeptEntries>, 'dismiss' | 'offers'>) => ({
  live: {
    unsentTexts: procedure.handler(({ signal }) =>
      distinct(liveRead({ changes: [(onChange) => publisher.subscribe('browser.kept-entries-changed', onChange)], read: offers, signal })),
    ),
  },
  dismissUnsentText: procedure.input(z.object({ targetId: z.string() })).handler(({ input: { targetId } }) => dismiss(targetId)),
})
