import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { z } from 'zod'
import { distinct, liveRead } from '../base/live-read.ts'
import { procedure } from '../base/procedures.ts'
import { thisDisk } from '../files/disk/disk.ts'
import { describeComputerFiles } from '../files/folders/described-files.ts'
import { folderServices } from '../files/folders/services.ts'
import type { ViewRule } from '../files/view-rule.ts'
import type { HistoryStore } from './history-store.ts'

/** A file that the person opened, as it is now. Times are in milliseconds, the size in bytes. */
type OpenedFile = {
  path: string
  name: string
  openedAt: number
  createdAt: number
  modifiedAt: number
  size: number
  mimeType: string
}

const RECENT_FILES = 200
/** Where most of what was opened is gone, the rest is not looked for without end. */
const LOOKED_AT_MAX = 2000

/** What windows ask of the person's history, below `history`. */
export function createHistoryProcedures(getHistoryStore: () => HistoryStore, viewRule: () => ViewRule) {
  async function openedFiles(limit: number): Promise<OpenedFile[]> {
    const found: OpenedFile[] = []
    for (let after = 0; after < LOOKED_AT_MAX && found.length < limit; after += limit) {
      const opened = getHistoryStore().openedFiles(limit, after)
      const times = new Map(opened.map(({ openedAt, path }) => [path, openedAt]))
      const files = await describeComputerFiles(
        { chatId: WINDOW_ID, paths: Array.from(times.keys()) },
        folderServices({ disk: thisDisk, viewRule }),
      )
      for (const { createdAt, mimeType, modifiedAt, name, path, size } of files) {
        found.push({ path, name, openedAt: times.get(path)!, createdAt, modifiedAt, size, mimeType })
      }
      if (opened.length < limit) break
    }
    return found.slice(0, limit)
  }

  return {
    live: {
      /** The files that the person opened last, those that are still there. Ask anew after a file was trashed or put back. */
      files: procedure
        .input(z.object({ limit: z.number().int().positive().max(LOOKED_AT_MAX).optional() }).optional())
        .handler(({ input, signal }) =>
          distinct(
            liveRead({
              changes: [(onChange) => getHistoryStore().subscribe('files', onChange)],
              read: () => openedFiles(input?.limit ?? RECENT_FILES),
              signal,
            }),
          ),
        ),
      /** The title of a page, for a link that is written as its bare address; null while none is known. */
      title: procedure.input(z.object({ url: z.string() })).handler(({ input, signal }) =>
        distinct(
          liveRead({
            changes: [(onChange) => getHistoryStore().subscribe('pages', onChange)],
            read: () => getHistoryStore().titleOf(input.url) ?? null,
            signal,
          }),
        ),
      ),
    },
    /** `via` says how: "external" for another program, which `app` names. */
    noteFileOpened: procedure
      .input(z.object({ path: z.string().min(1), via: z.string().min(1), app: z.string().optional() }))
      .handler(({ input }) => getHistoryStore().addFileOpen({ ...input, at: Date.now() })),
  }
}
