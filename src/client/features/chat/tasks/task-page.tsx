/*
 * Shows one task of a chat: its transcript, with tools in the tab's row above and a foot that
 * points back to the chat. `TaskPage` looks up the task and passes only the few values the
 * transcript needs, while the transcript loads its own messages by chat and session id. The page
 * is wrapped in a changed window context, so that paths opened from inside it are first translated
 * from the task's view to the host's. The head is drawn through a portal into a row outside the
 * page.
 */
import { useQuery } from '@tanstack/react-query'
import { useRouter } from '@tanstack/react-router'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { ListedTask } from '@tesselwick/workspace/lib/transcript/listed-task.ts'
import { FileDown } from 'lucide-react'
import { memo, type ReactNode, type RefObject, useCallback, useMemo, useRef } from 'react'
import { createPortal } from 'react-dom'
import { chatHref, tasksHref } from '../../../../shared/screen-routes.ts'
import { WindowGestures } from '../../../common/files/open/use-gestures-for.ts'
import { chatListOptions } from '../../../common/chats/chat-list-options.ts'
import { chooseModelOf } from '../../../common/chats/model-choices.ts'
import { useAgentSessionStatus } from '../../../common/chats/use-agent-session-status.ts'
import { useTabDeveloperMode } from '../../../common/base/use-developer-mode.ts'
import { FailedMessages, JumpToLatest, LoadingMessages, NoMessages, TranscriptTopFade } from '../chat-screen/around-transcript.tsx'
import { LiveTranscript } from '../chat-screen/live-transcript.tsx'
import { useTurnSettleWindow } from '../chat-screen/running-signs.ts'
import { useTranscriptFind } from '../chat-screen/use-transcript-find.tsx'
import { ChatNotes } from '../transcript/developer-notes/chat-notes.tsx'
import { useTranscriptFeed } from '../transcript/feed-query-hooks.tsx'
import {
  MessageScroller,
  MessageScrollerContent,
  MessageScrollerItem,
  MessageScrollerProvider,
  MessageScrollerViewport,
} from '../transcript/message-scroller/index.ts'
import { Transcript } from '../transcript/turn/transcript.tsx'
import { FoldsOpenedByFind } from '../transcript/turn/turn-pieces.ts'
import { LatestSearch } from '../../../kit/find/sought-words.ts'
import { useWindow, WindowContext } from '../../../common/tabs/context.ts'
import { useRowOfScreen } from '../../../common/tabs/row-slots.ts'
import { GoOnWithTask, goOnWithTask } from './go-on-with-task.tsx'
import { StopTasks } from './stop-tasks.tsx'
import { StoppedLine } from './stopped-line.tsx'
import { TaskBackgroundProcesses } from './task-background-processes.tsx'
import { childTasksOptions, useChildTask } from '../../../common/chats/tasks-query.ts'
import { exportFullRecord } from '../list/row/export-chat.ts'
import { TaskUsageSummary } from './usage-summary.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import { IconButton } from '../../../kit/ui/icon-button.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'
import { hostPathOf } from '../../../common/files/open/host-path.ts'
import type { OpenOptions } from '../../../common/tabs/placement.ts'

/**
 * Derived from the listed task's own field, so the two cannot drift apart. `NonNullable` drops the
 * case of a task that nobody stopped.
 */
type Stopper = NonNullable<ListedTask['stoppedBy']>
type TaskPageProps = { chat: ChatId; sessionId: SessionId }

/**
 * The `Record` needs a sentence for each kind of stopper. If the field gains another value, this
 * object no longer compiles until it has one.
 */
const STOPPED_BY: Readonly<Record<Stopper, string>> = {
  agent: 'The chat stopped this task.',
  app: 'Interrupted when the app closed.',
  person: 'You stopped this task.',
}

/** A read-only view of a task. It can only be influenced from its chat. */
export function TaskPage({ chat, sessionId }: TaskPageProps) {
  // May be undefined, for instance while the tasks load. The head and the transcript need only the
  // ids and are drawn anyway, while the foot waits for the task.
  const task = useChildTask(chat, sessionId)
  // Shared with the transcript, which gives it to the find feature as its anchor. The ref
  // therefore has to sit on the element that encloses the whole page.
  const surface = useRef<HTMLDivElement>(null)
  return (
    <OpensAsTask chat={chat}>
      <div className="@container flex h-full min-h-0 flex-col bg-background" data-find-surface="" data-slot="task-page" ref={surface}>
        <HeadOfTask chat={chat} sessionId={sessionId} />
        <TaskTranscript
          chat={chat}
          sessionId={sessionId}
          stoppedBy={task?.stoppedBy}
          surface={surface}
          waits={task?.status.kind === 'waiting'}
        />
        {task && <FootOfTask task={task} />}
      </div>
    </OpensAsTask>
  )
}

/** Opens files with the paths that the task uses. */
function OpensAsTask({ chat, children }: { chat: ChatId; children: ReactNode }) {
  // Hides the browser's global `window` within this function. It is the context from outside the
  // provider below, so the replaced `openPath` ends in the outer one and does not call itself.
  const window = useWindow()
  const openPath = useOpenFileNamedByTask(chat)
  // Copies the window's context and replaces only `openPath`. Without the memo, each render would
  // create a new object and render all readers of the context again.
  const context = useMemo(() => ({ ...window, openPath }), [openPath, window])
  return (
    <WindowContext value={context}>
      <WindowGestures>{children}</WindowGestures>
    </WindowContext>
  )
}

/** Shown at the end of the row above the page. */
function HeadOfTask({ chat, sessionId }: TaskPageProps) {
  // The row may not be there yet, and a portal needs an element to draw into. Until there is one,
  // the falsy `place` is returned and nothing appears.
  const place = useRowOfScreen()?.tail
  const isDeveloper = useTabDeveloperMode()
  return (
    place &&
    createPortal(
      <span className="flex items-center gap-2 pl-2">
        {isDeveloper && (
          <>
            <span className="contents @max-md:hidden">
              <TaskUsageSummary chatId={chat} sessionId={sessionId} />
            </span>
            <IconButton
              className="size-7 p-0 text-developer"
              icon={FileDown}
              onClick={() => void exportFullRecord({ id: chat, sessionId })}
              tooltip="Export full record…"
            />
          </>
        )}
        <TaskBackgroundProcesses chatId={chat} sessionId={sessionId} />
      </span>,
      place,
    )
  )
}

/**
 * Takes two plain values from the task instead of the task itself. A whole `ListedTask` in these
 * props would be a new object after an update, and the memo below would stop preventing renders.
 */
type TaskTranscriptProps = TaskPageProps & { stoppedBy?: Stopper; surface: RefObject<HTMLDivElement | null>; waits: boolean }

/**
 * Does nothing without an element. With `preventScroll`, the browser does not scroll to the
 * focused element, so the reader's place is kept when the find row closes.
 */
const takeKeyboard = (element: HTMLElement | null) => element?.focus({ preventScroll: true })

/** Memoized, because the task itself changes with every step. */
const TaskTranscript = memo(function TaskTranscript({ chat, sessionId, stoppedBy, surface, waits }: TaskTranscriptProps) {
  const feed = useTranscriptFeed({ id: chat, sessionId })
  const { isAgentAlive, isAgentRunning } = useAgentSessionStatus({ id: chat, sessionId })
  // Either sign is enough to count as running, whereas the settling window below follows
  // `isAgentAlive` alone.
  const isRunning = isAgentRunning || isAgentAlive
  const isSettling = useTurnSettleWindow(isAgentAlive)
  const { data, error, isError, isLoadingOlder, isPending, loadOlder, loadOlderThrough, refetch } = feed
  // The results are spread over the tree below: `view` and `column` go onto the viewport and its
  // content, `folds` and `search` into contexts, `wantedTurns` into the transcript, and `findRow`
  // beside the viewport. Find also gets `loadOlderThrough`, since the messages at hand may not be
  // all of them.
  const { column, findRow, folds, search, view, wantedTurns } = useTranscriptFind({
    anchor: surface,
    chatId: chat,
    loadOlderThrough,
    onClosed: takeKeyboard,
    sessionId,
  })
  const { openScreen } = useWindow()
  // Selecting one field means that other changes in the chat list don't render the transcript
  // again. The value is undefined until the list has loaded, so choosing a model is offered unless
  // the chat is known to be archived.
  const isArchived = useQuery({ ...chatListOptions, select: (rows) => rows.find(({ id }) => id === chat)?.archived }).data
  // False without an error, so `failure || <NoMessages>` falls through to the empty state. If
  // messages are already there, they stay and the failure is added after them.
  const failure = isError && <FailedMessages error={error} onRetry={() => void refetch()} />
  // The order of the checks matters: pending comes before empty, or a transcript that is still
  // loading would be shown as one without messages. The line about a stop follows the messages,
  // and offers to go on only if the app caused it.
  const rows = () => {
    if (isPending) return <LoadingMessages />
    if (!data?.messages.length) return failure || <NoMessages chatId={chat} />
    return (
      <>
        <Transcript
          chatId={chat}
          hasCard={waits}
          hasOlder={data.hasOlder}
          isLoadingOlder={isLoadingOlder}
          isRunning={isRunning}
          isTask
          loadOlderThrough={loadOlderThrough}
          messages={data.messages}
          onChooseModel={isArchived ? undefined : () => chooseModelOf(chat, () => openScreen(chatHref(chat)))}
          onRunAgain={() => goOnWithTask(chat, sessionId)}
          onLoadOlder={() => void loadOlder()}
          sessionId={sessionId}
          wantedTurns={wantedTurns}
        />
        {stoppedBy && (
          <MessageScrollerItem>
            <StoppedLine action={stoppedBy === 'app' && <GoOnWithTask chat={chat} sessionId={sessionId} />}>
              {STOPPED_BY[stoppedBy]}
            </StoppedLine>
          </MessageScrollerItem>
        )}
        {failure}
      </>
    )
  }
  // Scrolling along continues for the settling window after the agent is done, and also while the
  // task waits, when `hasCard` is set on the transcript.
  return (
    <LiveTranscript chatId={chat}>
      <MessageScrollerProvider autoScroll={isRunning || isSettling || waits}>
        <MessageScroller className="flex-1">
          <MessageScrollerViewport {...view}>
            <MessageScrollerContent {...column}>
              <FoldsOpenedByFind value={folds}>
                <LatestSearch value={search}>{rows()}</LatestSearch>
              </FoldsOpenedByFind>
            </MessageScrollerContent>
            <ChatNotes chatId={chat} sessionId={sessionId} />
          </MessageScrollerViewport>
          <TranscriptTopFade />
          <JumpToLatest busy={isRunning} waiting={waits} />
          {findRow}
        </MessageScroller>
      </MessageScrollerProvider>
    </LiveTranscript>
  )
})

/**
 * The stop button gets this task's id as its `sessionId`, whereas the one in the list of tasks
 * gets only the chat. Its key is the start of the last slice.
 */
const FootOfTask = ({ task: { chatId, id, slices, stoppable } }: { task: ListedTask }) => (
  <footer className="flex justify-center border-t border-border pb-(--foot-bars,0px)">
    <div className="flex min-h-12 w-[min(var(--transcript-column),100cqw-50px)] items-center justify-between gap-3 text-xs text-muted-foreground">
      {stoppable ? 'To change what it does, write in the chat.' : 'To ask for more, write in the chat.'}
      {/* When the task gets more work, the key changes and the button starts afresh. */}
      <span className="flex shrink-0 items-center gap-3">
        <AllTasks chat={chatId} />
        {stoppable && <StopTasks chatId={chatId} key={slices.at(-1)?.from} sessionId={id} />}
      </span>
    </div>
  </footer>
)

/** Leads to the list of the chat's tasks, where all of them can be stopped. */
function AllTasks({ chat }: { chat: ChatId }) {
  const { history } = useRouter()
  // Reduces the list to a boolean, so the button renders again only when that flips. One task
  // gives false, as the list would show nothing but this page's task; two give true. While loading
  // it is undefined, which also hides the button.
  const { data: hasOthers } = useQuery({ ...childTasksOptions(chat), select: (tasks) => tasks.length > 1 })
  if (!hasOthers) return null
  return (
    <Button className="-mr-3" onClick={() => history.push(tasksHref(chat))} size="sm" type="button" variant="ghost">
      All tasks
    </Button>
  )
}

/** Opens a path as the task knows it. A path that ends in a slash is a folder. */
function useOpenFileNamedByTask(chatId: ChatId): (path: string, options?: OpenOptions) => void {
  const { openPath } = useWindow()
  return useCallback(
    (path, options) => {
      // The slash is taken off for the lookup and put back afterwards: `/src/` is looked up as
      // `/src`, and its host path gets the `/` again. The root `/` has length 1 and is left whole,
      // because cutting it would leave an empty path.
      const end = path.length > 1 && path.endsWith('/') ? '/' : ''
      const open = async () => {
        // A failed lookup becomes null, so it ends in the toast and not in an unhandled rejection.
        // The toast names the path as the task wrote it.
        const hostPath = await hostPathOf(path.slice(0, path.length - end.length), chatId).catch(() => null)
        if (hostPath === null) toast(`Nothing at “${path}”`, { description: 'The task can’t reach this path.' })
        else openPath(hostPath + end, options)
      }
      void open()
    },
    [chatId, openPath],
  )
}
