import { useAtomValue } from 'jotai'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { ChatScreen } from '../../transcript/chat-screen/index.ts'
import { sentWordsAtom } from '../new-chat/boxes.ts'

type ChatScreenInPlaceProps = {
  chatId: ChatId
  isUp: boolean
  onGone: () => void
}

/** A chat's screen as the window's place draws it. */
export const ChatScreenInPlace = (props: ChatScreenInPlaceProps) => (
  <ChatScreen {...props} sendContext={readView} sentPrompt={useAtomValue(sentWordsAtom)[props.chatId]} />
)

/** Nothing can stand beside a chat yet, so nothing is in view with it. */
const readView = async () => undefined
