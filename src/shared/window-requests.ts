import { z } from 'zod'
import { fileHref, folderHref } from './screen-routes.ts'

/** What something outside a window (a link, a file, a second launch, a menu) asks it to show. */
const ShowRequestSchema = z.discriminatedUnion('type', [
  /** `folder` is the folder in which the file should be, if that exists. */
  z.object({ type: z.literal('missingFile'), name: z.string(), folder: z.string().optional() }),
  z.object({ type: z.literal('openFile'), hostPath: z.string() }),
  z.object({ type: z.literal('openScreen'), href: z.string() }),
  z.object({ type: z.literal('linkNotOpened') }),
  /** Opens a draft with this text. It is never sent automatically. */
  z.object({ type: z.literal('newChat'), words: z.string(), project: z.string().optional() }),
  z.object({ type: z.literal('fileNotOpened'), name: z.string(), why: z.enum(['closed', 'elsewhere']) }),
  /** How many files weren't opened because there were too many. */
  z.object({ type: z.literal('notOpened'), count: z.int() }),
  z.object({ type: z.literal('openNewChat') }),
  /** A tab or windows didn't move, because that would have lost what `holding` names. */
  z.object({ type: z.literal('stayed'), what: z.enum(['tab', 'windows']), holding: z.string() }),
  z.object({ type: z.literal('pageNotOpened'), host: z.string(), why: z.enum(['noAnswer', 'notKept']) }),
])
export type ShowRequest = z.infer<typeof ShowRequestSchema>

/** Returns the address of the tab that shows what an ask opens. Undefined if the ask creates something new. */
export function tabHrefOfAsk(ask: ShowRequest): string | undefined {
  switch (ask.type) {
    case 'missingFile':
      return ask.folder === undefined ? undefined : folderHref(ask.folder)
    case 'openFile':
      return fileHref(ask.hostPath)
    case 'openScreen':
      return ask.href
    case 'fileNotOpened':
    case 'linkNotOpened':
    case 'newChat':
    case 'notOpened':
    case 'openNewChat':
    case 'pageNotOpened':
    case 'stayed':
      return undefined
  }
}
