import { useQuery } from '@tanstack/react-query'
import { useRouter } from '@tanstack/react-router'
import { useAtomValue } from 'jotai'
import { useEffect } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { draftHref, INBOX_HREF } from '../../../../shared/screen-routes.ts'
import { areDraftsHereAtom, draftsAtom } from '../../../atoms/drafts.ts'
import { chatListOptions } from '../../../lib/chat-list/chat-list-options.ts'
import { ChatScreen } from '../../transcript/chat-screen/index.ts'
import { sentWordsAtom } from '../new-chat/boxes.ts'
import { viewOfReply } from '../drafts/view-beside.ts'
import { isForNewChat } from '../new-chat/new-chat-box.ts'

type ChatScreenInPlaceProps = {
  chatId: ChatId
  isUp: boolean
  onGone: () => void
}

/** A chat's screen as the window's place draws it. */
export function ChatScreenInPlace(props: ChatScreenInPlaceProps) {
  const sentPrompt = useAtomValue(sentWordsAtom)[props.chatId]
  useWordsOfBlankChat(props.chatId, sentPrompt !== undefined)
  return <ChatScreen {...props} sendContext={() => viewOfReply(props.chatId)} sentPrompt={sentPrompt} />
}

/** Where the app ended before a chat's first message was written, its words are a draft again: the tab goes back to them. */
function useWordsOfBlankChat(chatId: ChatId, isStarting: boolean): void {
  const { history } = useRouter()
  const { data: isBlank = false } = useQuery({ ...chatListOptions, select: (rows) => rows.find(({ id }) => id === chatId)?.isBlank })
  const areDraftsHere = useAtomValue(areDraftsHereAtom)
  const drafts = useAtomValue(draftsAtom)
  useEffect(() => {
    const isAwaited = drafts.some((draft) => draft.sendingTo === chatId || draft.chatId === chatId)
    if (!isBlank || isStarting || !areDraftsHere || isAwaited) return
    // It was the last that was written, or the app would not have ended with it.
    const [last] = drafts.filter(isForNewChat).toSorted((one, other) => other.updatedAt - one.updatedAt)
    history.replace(last ? draftHref(last.id) : INBOX_HREF)
  }, [areDraftsHere, chatId, drafts, history, isBlank, isStarting])
}
