import { useMemo } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { late } from '../../../kit/ui/late.tsx'
import { useComposerAsks } from '../../../common/comments/staged-comments.ts'

const ComposerComments = late(async () => (await import('./composer-comments.tsx')).ComposerComments)

/** The asks that will be sent with a chat's next message, shown above its composer. */
export const MarkedComments = ({ chatId }: { chatId: ChatId }) => (
  <ComposerComments destination={useMemo(() => ({ kind: 'chat', chatId }), [chatId])} />
)

export const useHasMarkedComments = (chatId: ChatId): boolean => useComposerAsks({ kind: 'chat', chatId }).length > 0

/** Like `MarkedComments`, for a draft. */
export const MarkedPills = ({ draftId }: { draftId: string }) => (
  <ComposerComments destination={useMemo(() => ({ kind: 'draft', draftId }), [draftId])} />
)
