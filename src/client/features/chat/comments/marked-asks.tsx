import { useMemo } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { late } from '../../../kit/ui/late.tsx'
import { useComposerAsks } from '../../../common/comments/staged-asks.ts'

const ComposerAsks = late(async () => (await import('./composer-asks.tsx')).ComposerAsks)

/** The asks that will be sent with a chat's next message, shown above its composer. */
export const MarkedAsks = ({ chatId }: { chatId: ChatId }) => (
  <ComposerAsks destination={useMemo(() => ({ kind: 'chat', chatId }), [chatId])} />
)

export const useHasMarkedAsks = (chatId: ChatId): boolean => useComposerAsks({ kind: 'chat', chatId }).length > 0

/** Like `MarkedAsks`, for a draft. */
export const MarkedPills = ({ draftId }: { draftId: string }) => (
  <ComposerAsks destination={useMemo(() => ({ kind: 'draft', draftId }), [draftId])} />
)
