import { getDefaultStore } from 'jotai'
import { ulid } from 'ulid'
import type { DraftContext } from '../../../../shared/drafts.ts'
import { draftHref } from '../../../../shared/screen-routes.ts'
import { applyDraftOpsAtom } from '../../../atoms/drafts.ts'
import { toast } from '../../ui/toast/index.ts'

type Begun = { context?: readonly DraftContext[]; projectId?: string; words?: string }

/** Makes a message of the words and things that somewhere else in the window are to go with it. Answers the address at which it is written. */
export const beginDraft = (begun: Begun): string => draftHref(newDraft(begun))

/** The same, answering the draft's id. */
export function newDraft({ context, projectId, words = '' }: Begun): string {
  const [id, now] = [ulid(), Date.now()]
  const draft = {
    id,
    words,
    createdAt: now,
    updatedAt: now,
    ...(context && { context: Array.from(context) }),
    ...(projectId !== undefined && { projectId, projectSource: 'chosen' as const }),
  }
  getDefaultStore()
    .set(applyDraftOpsAtom, [{ type: 'create', draft }])
    .catch((cause: unknown) => toast.error('Couldn’t save this draft', { cause }))
  return id
}
