/*
 * Names the chat screens, using one title function for both title and location in each entry.
 */
import { PlaceIcon } from './place-icon.tsx'
import type { ShownScreen } from '../../../shared/screens/screens.ts'
import type { ScreenNames, WindowScreen } from './window-screen.ts'

type ChatScreen = Extract<ShownScreen, { kind: 'chat' | 'chatLink' | 'chatOfSession' }>
type Inbox = Extract<ShownScreen, { kind: 'inbox' }>

const icon = () => <PlaceIcon place="chat" />

/**
 * An empty draft still counts as a new chat, since only undefined means the list.
 */
const inboxTitle = ({ draft }: Inbox) => (draft === undefined ? 'Chats' : 'New chat')
export const inbox: WindowScreen<Inbox> = {
  place: 'chat',
  icon,
  title: inboxTitle,
  location: (screen) => ({ kind: 'chat', title: inboxTitle(screen) }),
}

/**
 * A chat whose title isn't known yet shows "Chat". The other two kinds show "Chats".
 */
const chatTitle = (screen: ChatScreen, { chatTitles }: ScreenNames) =>
  screen.kind === 'chat' ? (chatTitles?.[screen.chat] ?? 'Chat') : 'Chats'
export const chat: WindowScreen<ChatScreen> = {
  place: 'chat',
  icon,
  title: chatTitle,
  location: (screen, names) => ({ kind: 'chat', title: chatTitle(screen, names) }),
}
