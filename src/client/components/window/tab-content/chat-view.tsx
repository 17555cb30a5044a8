import { useRouter } from '@tanstack/react-router'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { useAtomValue } from 'jotai'
import type { KeyboardEvent, ReactNode } from 'react'
import { INBOX_HREF } from '../../../../shared/screen-routes.ts'
import { draftGroupOf } from '../../../../shared/tab-groups.ts'
import { useIsActiveTab, useTabId } from '../../../hooks/active-tab.ts'
import { useElement } from '../../../hooks/use-element.ts'
import { ChatTabs, useIsCovered } from '../chat-columns/chat-tabs.tsx'
import { composeGroupsAtom } from '../compose-windows/compose-state.ts'
import { OutPlace } from '../compose-windows/late-compose.ts'
import { NewChatView } from '../new-chat/new-chat-view.tsx'
import { ChatHead } from './chat-head.tsx'
import { ChatScreenInPlace } from './chat-screen-in-place.tsx'

/** A chat in the window's place, or the box of a new one, with its tabs beside it. The inbox is the window's. */
export function ChatView({ chat, draft, isNewTab }: { chat?: ChatId; draft?: string; isNewTab?: boolean }) {
  const isUp = useIsActiveTab()
  const tabId = useTabId() ?? ''
  const { history } = useRouter()
  const [row, rowRef] = useElement()
  const group = chat ?? (draft === undefined ? undefined : draftGroupOf(draft))
  const isOut = useAtomValue(composeGroupsAtom).has(group ?? '')
  if (isOut) return <OutPlace chat={chat} draft={draft} />
  return (
    <div className="flex h-full min-h-0" ref={rowRef}>
      <Conversation group={group} row={row}>
        <ChatHead chat={chat} group={group} />
        <div className="min-h-0 flex-1">
          {chat === undefined ? (
            <NewChatView draftId={draft} isNewTab={isNewTab} isUp={isUp} tabId={tabId} />
          ) : (
            <ChatScreenInPlace chatId={chat} isUp={isUp} onGone={() => history.replace(INBOX_HREF)} />
          )}
        </div>
      </Conversation>
      {row && group !== undefined && <ChatTabs coversHead group={group} row={row} />}
    </div>
  )
}

type ConversationProps = { children: ReactNode; group?: string; row: HTMLElement | null }

/** Nobody writes into a box that they don’t see. By itself, so that a page beside the chat draws none of it anew. */
function Conversation({ children, group, row }: ConversationProps) {
  return (
    <div className="flex min-w-0 flex-1 flex-col" inert={useIsCovered(group, row)} onKeyDownCapture={leaveEmptyComposer}>
      {children}
    </div>
  )
}

/** Escape in a composer without words leads to the open chat's row in the inbox. Heard first: editors take the key for themselves. */
function leaveEmptyComposer(event: KeyboardEvent): void {
  const { altKey, ctrlKey, defaultPrevented, key, metaKey, shiftKey, target } = event
  if (key !== 'Escape' || altKey || ctrlKey || metaKey || shiftKey || defaultPrevented) return
  if (!(target instanceof HTMLElement) || !target.isContentEditable || target.textContent.trim()) return
  const row = document.querySelector<HTMLElement>('[data-chat-list] [data-open]')
  if (!row?.checkVisibility({ opacityProperty: true, visibilityProperty: true })) return
  event.preventDefault()
  row.focus()
}
