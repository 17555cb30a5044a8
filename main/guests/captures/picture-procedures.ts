import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { z } from 'zod'
import { procedure } from '../../base/procedures.ts'
import type { PagePictures } from './page-pictures.ts'

/** An invalid tab id simply has no picture. */
const KeysSchema = z.object({
  keys: z.array(z.string()).transform((keys) => keys.flatMap((key) => StoreId.TabSchema.safeParse(key).data ?? [])),
})

/** The procedures by which a window gets small pictures of its tabs' pages, and saves a page. */
export function createPictureProcedures(pictures: PagePictures, savePage: (targetId: string, windowId: string) => Promise<void>) {
  return {
    /** Resolves once the person has chosen a place and the page is saved. */
    savePageAs: procedure
      .input(z.object({ targetId: z.string() }))
      .handler(({ context: { webContentsId = '' }, input }) => savePage(input.targetId, webContentsId)),
    thumbnails: {
      /** Takes a new picture of a tab's page. If the page sleeps or isn't loaded, returns the last one. */
      take: procedure
        .input(z.object({ key: StoreId.TabSchema, targetId: z.string(), page: z.string() }))
        .handler(({ context: { webContentsId = '' }, input }) => pictures.take(input, webContentsId)),
      /** Call with all of its tabs when the window starts. */
      keepOnly: procedure
        .input(KeysSchema)
        .handler(({ context: { webContentsId = '' }, input }) => pictures.keepOnly(input.keys, webContentsId)),
      forget: procedure
        .input(KeysSchema)
        .handler(({ context: { webContentsId = '' }, input }) => pictures.forget(input.keys, webContentsId)),
    },
  }
}
