import { useQuery } from '@tanstack/react-query'
import { useAtomValue } from 'jotai'
import { useEffect, useRef, useState } from 'react'
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { chatListOptions } from '../../../common/chats/chat-list-options.ts'
import { captureException } from '../../../common/base/capture.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { useLeftPlace } from '../../../common/tabs/places/left-place.ts'
import { late } from '../../../kit/ui/late.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import { Spinner } from '../../../kit/ui/spinner.tsx'
import { soughtLineAtom } from '../sought-line.ts'
import { ChatConversation, type ChatConversationProps } from './chat-conversation.tsx'

const LackingParts = late(async () => (await import('./lacking-parts.tsx')).LackingParts)
const ReplyLeft = late(async () => (await import('./reply-left.tsx')).ReplyLeft)

type ChatScreenProps = Omit<ChatConversationProps, 'isArchived' | 'isStopped' | 'sessionId'> & {
  /** Closes the screen of a chat that no longer exists. */
  onGone: () => void
}

/** A chat that is still being created or synced may appear a moment later. */
const MISSING_GRACE_MS = 3000
const ASK_AGAIN_MS = 1000
/** Checks again after this time, because a chat can be deleted in another window or on another computer while it is on screen. */
const KNOWN_FOR_MS = 2000

/** One chat's whole screen. The key gives each chat a fresh one, so that no state carries over. */
export const ChatScreen = (props: ChatScreenProps) => <FoundChat key={props.chatId} {...props} />

function FoundChat(props: ChatScreenProps) {
  const { chatId, onGone, sentPrompt } = props
  const listed = useQuery({ ...chatListOptions, select: (rows) => rowOf(rows, chatId)?.sessionId }).data
  const { data, error, errorUpdateCount, refetch } = useQuery(
    rpcClient.workspace.chats.session.queryOptions({
      input: { id: chatId },
      enabled: listed === undefined,
      // The interval below asks again anyway, and without retries a lasting failure shows sooner.
      retry: false,
      refetchInterval: ({ state }) => (state.data?.sessionId ? KNOWN_FOR_MS : ASK_AGAIN_MS),
      staleTime: ({ state }) => (state.data?.sessionId ? KNOWN_FOR_MS : 0),
    }),
  )
  const found = listed ?? data?.sessionId
  const [sessionId, setSessionId] = useState(found)
  if (found && found !== sessionId) setSessionId(found)
  const isGone = useStaysMissing(data !== undefined && !found && sentPrompt === undefined)
  const [reason, setReason] = useState('')
  if (error && reasonOf(error) !== reason) setReason(reasonOf(error))
  // Use the count, because each new attempt clears the error itself.
  const isUnreadable = useStaysMissing(data === undefined && !sessionId && errorUpdateCount > 0)
  // Keep showing the chat until it is certain that it is gone.
  if (sessionId && !isGone) return <ChatScreenOfRecord {...props} sessionId={sessionId} />
  if (isGone)
    return (
      <Notice words="This chat no longer exists.">
        <div className="flex gap-2">
          <ReplyLeft chatId={chatId} />
          <Button onClick={onGone}>Close</Button>
        </div>
      </Notice>
    )
  if (isUnreadable)
    return (
      <Notice words={`Couldn’t open this chat. ${reason}`}>
        <Button onClick={() => void refetch()}>Try again</Button>
      </Notice>
    )
  return (
    <div className="grid h-full place-items-center bg-background text-muted-foreground">
      <Spinner />
    </div>
  )
}

const rowOf = (rows: readonly ChatListRow[], chatId: string) => rows.find(({ id }) => id === chatId)

/** Whether something has been missing for longer than the grace period. */
function useStaysMissing(missing: boolean): boolean {
  const [hasLasted, setLasted] = useState(false)
  if (!missing && hasLasted) setLasted(false)
  useEffect(() => {
    if (!missing) return undefined
    const timer = setTimeout(() => setLasted(true), MISSING_GRACE_MS)
    return () => clearTimeout(timer)
  }, [missing])
  return missing && hasLasted
}

function ChatScreenOfRecord(props: ChatScreenProps & Pick<ChatConversationProps, 'sessionId'>) {
  const { chatId, isUp, sessionId } = props
  const { data: isArchived = false } = useQuery({ ...chatListOptions, select: (rows) => rowOf(rows, chatId)?.archived })
  const { data: isStopped = false } = useQuery({ ...chatListOptions, select: (rows) => rowOf(rows, chatId)?.status === 'stopped' })
  const { data: unread } = useQuery({ ...chatListOptions, select: (rows) => unreadOf(rowOf(rows, chatId)) })
  useReadOnView({ chat: unread === undefined ? undefined : { unread: unread !== 'no', unreadByUser: unread === 'by-user' }, chatId, isUp })
  const root = useRef<HTMLDivElement>(null)
  const isSought = useAtomValue(soughtLineAtom)?.chat === chatId
  useLeftPlace({ hasNews: unread === 'yes' || isSought, root, thing: `chat:${chatId}` })
  return (
    <div className="grid h-full min-h-0 grid-cols-1 grid-rows-[auto_minmax(0,1fr)] bg-background" ref={root}>
      <div role="status">
        <LackingParts chatId={chatId} />
      </div>
      <ChatConversation {...props} isArchived={isArchived} isStopped={isStopped} key={sessionId} />
    </div>
  )
}

/** Returns a plain value, so that other changes to the row don't cause a render. */
const unreadOf = (row: ChatListRow | undefined) => row && (row.unreadByUser ? 'by-user' : row.unread ? 'yes' : 'no')

const Notice = ({ children, words }: { children: React.ReactNode; words: string }) => (
  <div className="grid h-full place-content-center justify-items-center gap-3 bg-background text-base text-soft-foreground">
    {words}
    {children}
  </div>
)

/** A shorter look at a chat doesn't mark it as read. */
const LOOK_MS = 600

type Looked = { chatId: ChatId; isUp: boolean }
type Look = Looked & { before: Looked | undefined; unread: boolean; unreadByUser: boolean }

/** How long a chat must be looked at before it counts as read, or undefined if it shouldn't be marked now. */
function readDelay({ before, chatId, isUp, unread, unreadByUser }: Look): number | undefined {
  if (!isUp || !(unread || unreadByUser)) return undefined
  // A person who marks the open chat as unread wants it to stay so. It is marked as read only when they come back to it.
  const stayed = before?.isUp === true && before.chatId === chatId
  return unreadByUser && stayed ? undefined : LOOK_MS
}

type ReadOnView = { chat: Pick<ChatListRow, 'unread' | 'unreadByUser'> | undefined; chatId: ChatId; isUp: boolean }

/** Marks a chat as read once the person has looked at it for a while in a visible window. */
function useReadOnView({ chat, chatId, isUp }: ReadOnView): void {
  const before = useRef<Looked>(undefined)
  const { unread = false, unreadByUser = false } = chat ?? {}
  useEffect(() => {
    const delay = readDelay({ before: before.current, chatId, isUp, unread, unreadByUser })
    before.current = { chatId, isUp }
    if (delay === undefined) return undefined
    let timer: ReturnType<typeof setTimeout> | undefined
    const look = () => {
      clearTimeout(timer)
      if (document.visibilityState !== 'visible') return
      timer = setTimeout(() => void rpcClient.workspace.chats.read.call({ id: chatId }).catch(captureException), delay)
    }
    look()
    document.addEventListener('visibilitychange', look)
    return () => {
      clearTimeout(timer)
      document.removeEventListener('visibilitychange', look)
    }
  }, [chatId, isUp, unread, unreadByUser])
}
