import { getDefaultStore } from 'jotai'
import { ulid } from 'ulid'
import type { Draft, DraftContext } from '../../../../shared/drafts.ts'
import { draftHref } from '../../../../shared/screen-routes.ts'
import { applyDraftOpsAtom } from '../../base/drafts.ts'
import { toast } from '../../../kit/ui/toast/index.ts'

type Begun = Pick<Draft, 'holdsMore' | 'isFromLink' | 'projectId'> & { context?: readonly DraftContext[]; words?: string }

/** Creates a draft with the given text and context. Returns its address. */
export const beginDraft = (begun: Begun): string => draftHref(newDraft(begun))

/** Like `beginDraft`, but returns the draft's id. */
export function newDraft({ context, holdsMore, isFromLink, projectId, words = '' }: Begun): string {
  const [id, now] = [ulid(), Date.now()]
  const draft = {
    id,
    words,
    createdAt: now,
    updatedAt: now,
    ...(context?.length && { context: Array.from(context) }),
    ...(holdsMore && { holdsMore }),
    ...(isFromLink && { isFromLink }),
    ...(projectId !== undefined && { projectId, projectSource: 'chosen' as const }),
  }
  getDefaultStore()
    .set(applyDraftOpsAtom, [{ type: 'create', draft }])
    .catch((cause: unknown) => toast.error('Couldn’t save this draft', { cause }))
  return id
}
