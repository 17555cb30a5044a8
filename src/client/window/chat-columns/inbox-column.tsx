import { useAtom, useAtomValue, useStore } from 'jotai'
import { useCallback, useMemo } from 'react'
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { chatHref, chatOfHref, INBOX_HREF } from '../../../shared/screen-routes.ts'
import { INBOX_WIDTH } from '../../../shared/inbox-column.ts'
import { late } from '../../kit/ui/late.tsx'
import { appTabsAtom } from '../../common/tabs/app-tabs/app-tabs-atom.ts'
import { useStripActions } from '../../common/tabs/app-tabs/use-app-tabs.ts'
import { focusComposerWhenDrawn, isKeyboardInList } from '../../kit/keyboard-focus/keyboard-hold.ts'
import { chatBelowAtom, composeAtom, remove } from '../../common/tabs/compose-state.ts'
import { setPaneOpen } from '../../common/tabs/openers/group-panes.ts'
import { paneFillsRow } from '../../common/tabs/pane-widths.ts'
import { popOut } from '../../features/chat/drafts/pop-out.ts'
import { ChatColumn } from './chat-column.tsx'
import { fileNewChatAsListed } from '../../features/chat/projects/new-chat-project.ts'
import { pointAtNewChat } from '../../features/chat/new-chat/point-at-new-chat.ts'
import { useInbox } from '../../features/chat/inbox.ts'

const ChatPane = late(async () => (await import('../../features/chat/list/chat-pane.tsx')).ChatPane)

/**
 * The chats beside the open one. The whole window shares one column, so it keeps its scroll position and search when another chat is opened.
 * It is hidden while the window shows another place.
 */
export function InboxColumn({ isShown }: { isShown: boolean }) {
  const { isNarrow, isOpen, setOpen } = useInbox()
  const strip = useStripActions()
  const { navigate, showOrNavigate } = strip
  const { selectedId, tabs } = useAtomValue(appTabsAtom)
  const pathname = tabs.find(({ id }) => id === selectedId)?.pathname ?? ''
  const openChat = chatOfHref(pathname)

  const store = useStore()
  const [entries, setEntries] = useAtom(composeAtom)
  const poppedOut = useMemo(() => new Set(entries.flatMap((entry) => (entry.kind === 'chat' ? entry.chatId : []))), [entries])
  const leave = useCallback(() => isNarrow && !isKeyboardInList() && setOpen(false), [isNarrow, setOpen])
  const open = useCallback(
    (chat: ChatListRow) => {
      // If the chat is in a small window, move it back from there.
      setEntries((entries) => remove(entries, chat.id))
      // In a narrow window, its tabs would cover the chat.
      if (paneFillsRow(store.get(chatBelowAtom) ?? Infinity)) setPaneOpen(chat.id, false, store)
      showOrNavigate(chatHref(chat.id))
      leave()
    },
    [leave, setEntries, showOrNavigate, store],
  )
  const takeOut = useCallback(({ id }: ChatListRow) => popOut({ kind: 'chat', chatId: id }, { store, strip }), [store, strip])
  const begin = () => {
    if (pathname === INBOX_HREF) pointAtNewChat()
    navigate(INBOX_HREF)
    fileNewChatAsListed(store)
    leave()
    focusComposerWhenDrawn()
  }

  return (
    <div className={isShown ? 'contents' : 'hidden'}>
      <ChatColumn bounds={INBOX_WIDTH} isOpen={isOpen} isOver={isNarrow} onCollapse={() => setOpen(false)}>
        <ChatPane onNew={begin} onOpen={open} onPopOut={takeOut} openChat={openChat} poppedOut={poppedOut} />
      </ChatColumn>
    </div>
  )
}
