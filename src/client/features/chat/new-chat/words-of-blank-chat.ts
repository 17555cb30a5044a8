import { useQuery } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { useAtomValue } from 'jotai'
import { useEffect, useEffectEvent } from 'react'
import { areDraftsHereAtom, draftsAtom } from '../../../common/base/drafts.ts'
import { chatListOptions } from '../../../common/chats/chat-list-options.ts'
import { sentWordsAtom } from './boxes.ts'
import { isForNewChat } from './new-chat-box.ts'

/** Handles a chat whose first message was never saved because the app ended. Its text is a draft again, so `goBack` returns to that. */
export function useWordsOfBlankChat(chatId: ChatId, goBack: (draftId: string | undefined) => void): void {
  const isStarting = useAtomValue(sentWordsAtom)[chatId] !== undefined
  const { data: isBlank = false } = useQuery({ ...chatListOptions, select: (rows) => rows.find(({ id }) => id === chatId)?.isBlank })
  const areDraftsHere = useAtomValue(areDraftsHereAtom)
  const drafts = useAtomValue(draftsAtom)
  const isAwaited = drafts.some((draft) => draft.sendingTo === chatId || draft.chatId === chatId)
  const isLeft = isBlank && !isStarting && areDraftsHere && !isAwaited
  const leave = useEffectEvent(() => {
    // The draft that was changed last is the one that was being sent when the app ended.
    const [last] = drafts.filter(isForNewChat).toSorted((one, other) => other.updatedAt - one.updatedAt)
    goBack(last?.id)
  })
  useEffect(() => {
    if (isLeft) leave()
  }, [isLeft])
}
