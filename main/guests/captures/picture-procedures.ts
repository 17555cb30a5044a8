import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { z } from 'zod'
import { procedure } from '../../base/procedures.ts'
import type { PagePictures } from './page-pictures.ts'

/** A tab whose id is none has no picture. */
const KeysSchema = z.object({
  keys: z.array(z.string()).transform((keys) => keys.flatMap((key) => StoreId.TabSchema.safeParse(key).data ?? [])),
})

/** How a window draws its tabs' pages small, and has one saved. */
export function createPictureProcedures(pictures: PagePictures, savePage: (targetId: string, windowId: string) => Promise<void>) {
  return {
    /** Answers once the person has said where, and the page is there. */
    savePageAs: procedure
      .input(z.object({ targetId: z.string() }))
      .handler(({ context: { webContentsId = '' }, input }) => savePage(input.targetId, webContentsId)),
    thumbnails: {
      /** A new picture of a tab's page, or the last one of a page that sleeps or is not loaded. */
      take: procedure
        .input(z.object({ key: StoreId.TabSchema, targetId: z.string(), page: z.string() }))
        .handler(({ context: { webContentsId = '' }, input }) => pictures.take(input, webContentsId)),
      /** The window begins with these tabs. */
      keepOnly: procedure
        .input(KeysSchema)
        .handler(({ context: { webContentsId = '' }, input }) => pictures.keepOnly(input.keys, webContentsId)),
      forget: procedure
        .input(KeysSchema)
        .handler(({ context: { webContentsId = '' }, input }) => pictures.forget(input.keys, webContentsId)),
    },
  }
}
