import { useRouter } from '@tanstack/react-router'
import { useAtomValue } from 'jotai'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { draftHref, INBOX_HREF } from '../../../../shared/screen-routes.ts'
import { ChatScreen } from '../../transcript/chat-screen/index.ts'
import { viewOfReply } from '../drafts/view-beside.ts'
import { sentWordsAtom } from '../new-chat/boxes.ts'
import { useWordsOfBlankChat } from '../new-chat/words-of-blank-chat.ts'

type ChatScreenInPlaceProps = {
  chatId: ChatId
  isUp: boolean
  onGone: () => void
}

/** A chat's screen as the window's place draws it. */
export function ChatScreenInPlace(props: ChatScreenInPlaceProps) {
  const { chatId } = props
  const { history } = useRouter()
  useWordsOfBlankChat(chatId, (draftId) => history.replace(draftId === undefined ? INBOX_HREF : draftHref(draftId)))
  return <ChatScreen {...props} sendContext={() => viewOfReply(chatId)} sentPrompt={useAtomValue(sentWordsAtom)[chatId]} />
}
