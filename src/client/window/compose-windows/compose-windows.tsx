import { useAtom, useAtomValue, useSetAtom } from 'jotai'
import { useContext, useEffect, useLayoutEffect, useSyncExternalStore } from 'react'
import { useQuery } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { Maximize2, Minus } from 'lucide-react'
import { flushSync } from 'react-dom'
import { areDraftsHereAtom, draftsAtom } from '../../common/base/drafts.ts'
import { AppZoomContext } from '../../kit/hooks/use-app-zoom-style.ts'
import { feedbackDraftAtom, isFeedbackWaiting } from '../../common/problem-reports/draft.ts'
import { shownTabAtom } from '../../features/chat/draft-context/left-out.ts'
import { useDropWithTabs } from '../../features/chat/drafts/open-drafts.ts'
import { useDrafts } from '../../features/chat/drafts/use-drafts.ts'
import { FeedbackBar } from '../rail/feedback-bar.tsx'
import { FOOT_BAR_WIDTH, useRoomForFootBars } from '../frame/foot-bar.tsx'
import {
  becomeDraft,
  chatBelowAtom,
  composeAtom,
  type ComposeEntry,
  groupOfEntry,
  minimize,
  raise,
  remove,
} from '../../common/tabs/compose-state.ts'
import { focusComposerAtEnd } from '../../common/comments/focus-composer.ts'
import { draftGroupOf } from '../../../shared/tab-groups.ts'
import { ChatBar } from './chat-bar.tsx'
import { keepWriting } from './keep-writing.ts'
import { useLeaveAsked } from './use-leave-asked.ts'
import { ComposeBar, ComposeWindow } from './compose-window.tsx'
import { arrangeCompose } from './layout-compose.ts'
import { chatHref } from '../../../shared/screen-routes.ts'
import { chatListOptions } from '../../common/chats/chat-list-options.ts'
import { ChatScreen } from '../../features/chat/chat-screen/index.ts'
import { viewOfReply } from '../../features/chat/drafts/view-beside.ts'
import { sentWordsAtom } from '../../features/chat/new-chat/boxes.ts'
import { useWordsOfBlankChat } from '../../features/chat/new-chat/words-of-blank-chat.ts'
import { SmallWindow, WindowButton, type SmallWindowPosition } from './small-window.tsx'
import { subscribeToResize } from '../../kit/hooks/browser-frame.ts'

const WIDTH = 432
const WIDTH_WITH_TABS = 800

/** The small windows along the bottom of the window, above its screens. */
export function ComposeWindows() {
  const [entries, setEntries] = useAtom(composeAtom)
  const drafts = useAtomValue(draftsAtom)
  const areDraftsHere = useAtomValue(areDraftsHereAtom)
  const shownTab = useAtomValue(shownTabAtom)
  const { deleteDraft, putAway } = useDrafts()
  useDropWithTabs(deleteDraft)
  useLeaveAsked()
  const feedback = useAtomValue(feedbackDraftAtom)
  const hasFeedback = isFeedbackWaiting(feedback)
  const chatWidth = useAtomValue(chatBelowAtom)
  const zoom = useContext(AppZoomContext)
  const width = useWindowWidth() / zoom
  const draftOf = (id: string) => drafts.find((draft) => draft.id === id)
  const isThere = (entry: ComposeEntry) => entry.kind === 'chat' || draftOf(entry.draftId) !== undefined
  const hasGone = areDraftsHere && !entries.every(isThere)
  useEffect(() => {
    if (hasGone) setEntries((now) => now.filter(isThere))
  })
  useRoomForFootBars(hasFeedback || entries.some((entry) => isBar(entry) && isThere(entry)))

  const widthOf = (entry: ComposeEntry) => {
    if (isBar(entry)) return FOOT_BAR_WIDTH
    return shownTab(groupOfEntry(entry)) ? WIDTH_WITH_TABS : WIDTH
  }
  const placed = arrangeCompose(
    [
      ...entries.filter(isThere).map((entry) => ({ entry, group: groupOfEntry(entry), isBar: isBar(entry), width: widthOf(entry) })),
      ...(hasFeedback ? [{ entry: undefined, group: 'feedback', isBar: true, width: FOOT_BAR_WIDTH }] : []),
    ],
    { chatWidth, windowWidth: width, zoom },
  )
  useRoomForSmallWindows(Math.max(0, ...placed.filter((each) => !each.isBar).map((each) => each.right + each.width)))
  if (!placed.length) return null
  return (
    <div className="pointer-events-none absolute inset-0 z-30">
      {placed.map(({ entry, group, right, width: wide }) => {
        const standing = { right, width: wide }
        if (!entry) return hasFeedback && <FeedbackBar draft={feedback} key={group} placement={{ right }} />
        const open = (raised: ComposeEntry) => {
          setEntries((now) => raise(now, raised))
          focusComposerAtEnd(group)
        }
        if (entry.kind === 'chat') {
          const { chatId, isDown } = entry
          if (!isDown) return <ChatWindow chatId={chatId} key={group} standing={standing} />
          const close = () => setEntries((now) => remove(now, group))
          // Whoever opens it again wants to have it with them, like one that they have popped out.
          return <ChatBar chatId={chatId} key={group} onClose={close} onOpen={() => open({ kind: 'chat', chatId })} right={right} />
        }
        const draft = draftOf(entry.draftId)
        if (!draft) return null
        if (!entry.isDown) return <ComposeWindow draft={draft} key={group} standing={standing} />
        return <ComposeBar draft={draft} key={group} onClose={() => putAway(draft.id)} onOpen={() => open(entry)} right={right} />
      })}
    </div>
  )
}

const isBar = (entry: ComposeEntry) => entry.isDown === true

/** Moves the chat or file below aside, so that what one writes there isn't covered. `width` is how much of the window's end is taken. */
function useRoomForSmallWindows(width: number): void {
  useLayoutEffect(() => {
    if (!width) return undefined
    const { style } = document.documentElement
    style.setProperty('--small-windows', `${width}px`)
    return () => void style.removeProperty('--small-windows')
  }, [width])
}

const useWindowWidth = () => useSyncExternalStore(subscribeToResize, () => innerWidth)

/** An existing chat in a small window. */
function ChatWindow({ chatId, standing }: { chatId: ChatId; standing: SmallWindowPosition }) {
  const setEntries = useSetAtom(composeAtom)
  const { bringBack } = useDrafts()
  const { data: title } = useQuery({ ...chatListOptions, select: (rows) => rows.find(({ id }) => id === chatId)?.title })
  const sentPrompt = useAtomValue(sentWordsAtom)[chatId]
  const close = () => setEntries((entries) => remove(entries, chatId))
  useWordsOfBlankChat(chatId, (draftId) =>
    draftId === undefined
      ? close()
      : keepWriting(chatId, draftGroupOf(draftId), () => setEntries((entries) => becomeDraft(entries, chatId, draftId))),
  )
  return (
    <SmallWindow
      buttons={
        <>
          <WindowButton icon={Minus} label="Put down" onClick={() => setEntries((entries) => minimize(entries, chatId))} />
          <WindowButton icon={Maximize2} label="Bring back" onClick={() => flushSync(() => bringBack(chatId, chatHref(chatId)))} />
        </>
      }
      group={chatId}
      isTall
      onClose={close}
      standing={standing}
      title={title || 'Chat'}
    >
      <ChatScreen chatId={chatId} isUp onGone={close} sendContext={() => viewOfReply(chatId)} sentPrompt={sentPrompt} />
    </SmallWindow>
  )
}
