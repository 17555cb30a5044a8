/*
 * Collects what is beside a message through a module that is loaded on demand, and afterwards
 * notes what went along with it. `fetchLate` requests the module ahead of time, and later calls of
 * `readers` get the same loaded module.
 */
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { ViewContext } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import type { Draft } from '../../../../shared/drafts.ts'
import { captureException } from '../../../common/base/capture.ts'
import { fetchLate } from '../../../kit/ui/late.tsx'
import type { Submit } from '../../../common/chats/contexts.ts'

const readers = () => import('./view-of-message.ts')
fetchLate(() => void readers().catch(captureException))

/** Reads what is beside a message as it is sent. If that fails, the message is sent without it. */
const beside = (read: (module: Awaited<ReturnType<typeof readers>>) => Promise<ViewContext | undefined>) =>
  readers()
    .then(read)
    .catch((error: unknown) => {
      // This catches a failed import as well as a failed read.
      captureException(error)
      return undefined
    })

export const viewOfReply = (chat: ChatId) => beside((module) => module.viewOfReply(chat))
export const viewOfDraft = (draft: Draft) => beside((module) => module.viewOfDraft(draft))

/** Records what was sent with a message, including files and folders. */
export function noteSent(chat: ChatId, viewing: ViewContext | undefined, { files = [], folders = [] }: SentItems = {}): void {
  // Files without a path are skipped. One file with a path, one without and one folder make two
  // items.
  const items = [...files.flatMap((file) => ('path' in file ? { path: file.path } : [])), ...folders]
  const attached = [...(viewing?.attached ?? []), ...(items.length ? [{ kind: 'paths' as const, items }] : [])]
  // With nothing attached, the module that keeps the record isn't even loaded.
  if (!attached.length) return
  import('../draft-context/taken-along.ts').then(({ settleTakenAlong }) => settleTakenAlong(chat, { attached })).catch(captureException)
}
type SentItems = Pick<Submit, 'files' | 'folders'>
