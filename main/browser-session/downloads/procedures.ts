import { stat } from 'node:fs/promises'
import { z } from 'zod'
import type { ListedDownload } from '../../../src/shared/browser/downloads.ts'
import { liveRead } from '../../base/live-read.ts'
import { procedure } from '../../base/procedures.ts'
import type { DownloadList } from './download-list.ts'

/** More than a menu shows. Each file is looked up on disk. */
const LISTED = 30

const IdSchema = z.object({ id: z.string() })
const isThere = (path: string | null) =>
  path === null
    ? false
    : stat(path).then(
        ({ size }) => size >= 0,
        () => false,
      )

type DownloadProcedures = {
  list: () => DownloadList
  /** Downloads an address again, through a page of the calling window. */
  retry: (address: string, targetId: string) => Promise<void>
}

/** The procedures by which a window shows and manages the person's downloads. */
export const createDownloadProcedures = ({ list, retry }: DownloadProcedures) => ({
  live: {
    /** Newest first. */
    downloads: procedure.handler(({ signal }) =>
      liveRead({
        changes: [(onChange) => list().onChange(onChange)],
        read: (): Promise<ListedDownload[]> =>
          Promise.all(
            list()
              .all()
              .slice(0, LISTED)
              .map(async (entry) => ({ ...entry, exists: await isThere(entry.path) })),
          ),
        signal,
      }),
    ),
  },
  downloads: {
    stop: procedure.input(IdSchema).handler(async ({ input }) => {
      await list().transferOf(input.id)?.cancel()
    }),
    /** Restarts an ended download. The new one replaces it on the list. */
    retry: procedure.input(IdSchema.extend({ targetId: z.string() })).handler(async ({ input: { id, targetId } }) => {
      const entry = list()
        .all()
        .find((one) => one.id === id)
      if (!entry) return
      await retry(entry.url, targetId)
      list().remove((one) => one.id === id)
    }),
    /** Removes the entry. The file stays. */
    remove: procedure.input(IdSchema).handler(({ input }) => list().remove(({ id }) => id === input.id)),
    /** Removes all ended downloads from the list. */
    clear: procedure.handler(() => list().remove(() => true)),
  },
})
