/*
 * Draws one session of a chat and decides, on each render, which signals drive the transcript, the
 * stop control and the reply box. Messages from the feed are merged with prompts still on their
 * way, and that merged list is what the rows draw, while decisions such as whether the last
 * message was answered read the stored messages. Sending passes through one hook, which gets the
 * draft, the model, the questions already read and the scroll callback. Refs link the parts
 * sideways: the composer, the model picker, the notes that can refuse a send, and the function
 * that scrolls to a sent message. Two local hooks supply the question dock's state and a CSS
 * variable with the conversation's height.
 */
import { useCallback, useContext, useEffect, useLayoutEffect, useMemo, useRef, useState, type ReactNode } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { ViewContext } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { useAgentSessionStatus } from '../../../common/chats/use-agent-session-status.ts'
import { useModelChoice } from '../../../common/chats/model-choices.ts'
import { useRunningReply } from '../../../common/chats/running-replies.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { isPersonTyping } from '../../../kit/keyboard-focus/person-writes.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { FileDropRegion } from '../composer/drop-region.tsx'
import type { PromptInputHandle } from '../composer/prompt-input.tsx'
import { late } from '../../../kit/ui/late.tsx'
import { ModelPicker, ModelTrouble, type ModelPickerHandle } from '../../../common/models/picker/model-picker.tsx'
import type { ModelTroubleHandle } from '../../../common/models/picker/notice/model-trouble.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'
import { FocusReplyBoxContext, QuestionDock, useKeepFilledIn, type QuestionOnShow } from '../transcript/composer-dock/index.ts'
import type { SentWords } from '../../../common/chats/contexts.ts'
import { ChatNotes } from '../transcript/developer-notes/chat-notes.tsx'
import { useTranscriptFeed } from '../transcript/feed-query-hooks.tsx'
import {
  MessageScroller,
  MessageScrollerContent,
  MessageScrollerProvider,
  MessageScrollerViewport,
} from '../transcript/message-scroller/index.ts'
import { isOpenQuestion, isPermission, PermissionAsksFoot, useOpenAsks } from '../transcript/permission-asks/index.ts'
import { NextStepsContext } from '../transcript/reply-footer/next-steps.tsx'
import { useConversationSends } from '../transcript/sending/use-conversation-sends.ts'
import { FoldsOpenedByFind } from '../transcript/turn/turn-pieces.ts'
import { LatestSearch } from '../../../kit/find/sought-words.ts'
import {
  ArchivedFoot,
  FailedMessages,
  JumpToLatest,
  LoadingMessages,
  NoMessages,
  SentPrompt,
  TranscriptTopFade,
} from './around-transcript.tsx'
import { ChatComposer, useReplyDraft } from './chat-composer.tsx'
import { ChatScreenServicesContext } from './chat-screen-services.ts'
import type { KeyInReplyHandle } from './key-in-reply.tsx'
import { LiveTranscript } from './live-transcript.tsx'
import { readByKey } from './read-by-key.ts'
import { useFollowingSubmit, useTurnSettleWindow } from './running-signs.ts'
import { TranscriptStream } from './transcript-stream.tsx'
import { useBranchChat } from './use-branch-chat.ts'
import { useConversationModel } from './use-conversation-model.ts'
import { ElsewhereNote, useGoingOnHere } from './use-going-on-here.tsx'
import { usePendingPrompts } from './use-pending-prompts.ts'
import { useTranscriptFind } from './use-transcript-find.tsx'

/**
 * These parts arrive by dynamic import, so a ref to one of them can still be null after the screen
 * is drawn. canAnswer reads the refs with `?.` for that reason: a part that isn't there yet
 * doesn't hold back a send.
 */
const AccountNotes = late(async () => (await import('../transcript/errors/account-notes.tsx')).AccountNotes)
const KeyInReply = late(async () => (await import('./key-in-reply.tsx')).KeyInReply)
const ContextRing = late(async () => (await import('./context-ring.tsx')).ContextRing)

/**
 * isUp decides whether this chat offers its model picker through useModelChoice and whether the
 * time for reading a question is counted. It is also passed on to the find hook and the composer.
 */
export type ChatConversationProps = {
  chatId: ChatId
  isArchived: boolean
  /** The person stopped the agent and hasn't written since. */
  isStopped: boolean
  isUp: boolean
  /** What the person has in view when they send a message. */
  sendContext: () => Promise<ViewContext | undefined>
  /** The message that has just started the chat. */
  sentPrompt?: SentWords
  sessionId: SessionId
}

/**
 * Shared empty arrays keep the same identity between renders. A new `[]` each time would look like
 * a change to hooks that compare by reference, such as the useMemo for nextSteps.
 */
const NO_MESSAGES: readonly TranscriptMessage[] = []
const NO_LINES: readonly string[] = []

/** One session of a chat: its transcript, its open questions and the reply box. */
export function ChatConversation({ chatId, isArchived, isStopped, isUp, sendContext, sentPrompt, sessionId }: ChatConversationProps) {
  const services = useContext(ChatScreenServicesContext)
  const feed = useTranscriptFeed({ id: chatId, sessionId })
  // Empty while the feed has no data as well as when the chat has no messages, so a length of zero
  // alone doesn't say that the chat is empty. rows() asks the feed's state too.
  const stored = feed.data?.messages ?? NO_MESSAGES
  const { hasPending, opening, showPending, shown } = usePendingPrompts({ messages: stored, sentPrompt, sessionId })
  // The two signs have different uses. isAgentAlive drives the following of a submit and the
  // settling time after a turn, while isAgentRunning decides whether there is something to stop.
  const { isAgentAlive, isAgentRunning } = useAgentSessionStatus({ id: chatId, sessionId })
  const { follow, isFollowingSubmit, letGo } = useFollowingSubmit(isAgentAlive)
  const isSettling = useTurnSettleWindow(isAgentAlive)

  const picker = useRef<ModelPickerHandle>(null)
  const trouble = useRef<ModelTroubleHandle>(null)
  const keyInReply = useRef<KeyInReplyHandle>(null)
  // isKnown holds back ModelTrouble: until it is true, the notice gets undefined instead of a
  // model. modelURI can be null here, hence the `?? undefined` where it is handed to the sends and
  // the composer.
  const { isKnown, modelURI, setChosenModel } = useConversationModel(chatId, stored)
  // The picker is drawn inside ChatComposer, which an archived chat doesn't have, so there is no
  // function to open it then. Otherwise the ref is read at the time of the call.
  const chooseModel = isArchived ? undefined : () => picker.current?.open()
  useModelChoice(chatId, isUp ? chooseModel : undefined)

  const onBranch = useBranchChat(chatId)
  const composer = useRef<PromptInputHandle>(null)
  const reply = useReplyDraft(chatId)
  // Starts as a function that does nothing, because the ref goes to TranscriptStream, and rows()
  // leaves that out while it shows the loading, failed, empty or first-prompt view. A send from
  // one of those views can still call it.
  const slideToSentRef = useRef(() => {})
  // Has to come after useReplyDraft, since whether the reply is empty changes how typing counts
  // against reading a question.
  const questions = useQuestions(chatId, { isReplyEmpty: reply.isEmpty, isUp })
  const { hasCard } = questions

  // While `elsewhere` is set, the stream gets no onContinue, and ElsewhereNote offers to go on
  // instead once nothing is running. That note continues after an assistant's message, but runs
  // the last prompt again if it is unanswered.
  const { elsewhere, goOnHere, question, whenSure } = useGoingOnHere(chatId)
  const sends = useConversationSends({
    chatId,
    chooseModel,
    composer,
    followSubmit: () => {
      follow()
      slideToSentRef.current()
    },
    letGo,
    modelURI: modelURI ?? undefined,
    onModel: setChosenModel,
    onSent: (viewing) => services.onSent?.(chatId, viewing),
    questionsNow: questions.now,
    replyDraft: reply.draft,
    sendContext,
    sessionId,
    showPending,
    takeComments: () => services.takeMarkedAsks?.(chatId),
    whenSure,
  })
  const { onContinue: sendContinue, onRetry: sendAgain } = sends
  // Sending scrolls to the sent message, wherever the reader is.
  const onContinue = useCallback(() => {
    slideToSentRef.current()
    sendContinue()
  }, [sendContinue])
  const onRetry = useCallback(
    (prompt: string) => {
      slideToSentRef.current()
      sendAgain(prompt)
    },
    [sendAgain],
  )
  // Wider than the condition for onStop below. If only isAgentAlive or sends.isRunningTurn is
  // true, the transcript counts as running and scrolls along, but no stop control is offered.
  const isRunning = isAgentRunning || sends.isRunningTurn || isAgentAlive || isFollowingSubmit || hasPending
  /** Stops the reply alone. The chat's tasks work on. */
  const stop = () => {
    // Comes before the request, so the local waiting ends without the server's reply. The request
    // isn't awaited; if it fails, a toast says that the agent may still be working.
    sends.stopWaiting(isAgentRunning)
    const stopping = rpcClient.workspace.agent.stop.call({ id: chatId, sessionId })
    stopping.catch((cause: unknown) => toast.error('Couldn’t stop the agent', { description: 'It may still be working.', cause }))
  }

  const conversation = useConversationHeight()
  // A message may take long to arrive, for example because of a large file.
  const isArriving = hasPending || (sentPrompt !== undefined && !stored.length)
  // hasPending is part of isArriving, so a message can be stopped before the agent has begun on
  // it. An archived chat gets the same function through ArchivedFoot.
  const onStop = isAgentRunning || isFollowingSubmit || isArriving ? stop : undefined
  useRunningReply(conversation, onStop)
  // Wait a moment: a card that closes calls this while the box is still being drawn.
  const focusReplyBox = useCallback(() => queueMicrotask(() => composer.current?.focus()), [])
  const { column, findRow, folds, search, view, viewport, wantedTurns } = useTranscriptFind({
    anchor: conversation,
    chatId,
    hasOwnMessages: stored.length > 0,
    isUp,
    loadOlderThrough: feed.loadOlderThrough,
    onClosed: focusReplyBox,
    sessionId,
  })

  const suggested = services.nextSteps?.(chatId) ?? NO_LINES
  // Nothing can be sent to an archived chat.
  const lines = isArchived ? NO_LINES : suggested
  const { onSend } = sends
  // The memo holds only as long as services.nextSteps returns the same array for unchanged
  // suggestions. A service that builds a new array on each call would redraw the readers of this
  // context on every render.
  const nextSteps = useMemo(() => ({ isBoxEmpty: reply.isEmpty, lines, onSend }), [lines, onSend, reply.isEmpty])

  // An unanswered message can be answered as it is, without another one.
  const isAnswered = stored.at(-1)?.role === 'assistant'
  // The order of the cases matters. Loading and failure take over the view only when there is
  // nothing to show: if a refetch fails with 12 messages shown, they stay and the error is added
  // below them.
  const rows = (): ReactNode => {
    // Covers the start of a chat, before its first message is stored. It comes before the loading
    // case, so the person sees their own words there; the first stored or pending message ends it.
    if (sentPrompt && opening && !stored.length && !hasPending) return <SentPrompt chatId={chatId} message={opening} />
    if (feed.isPending && !shown.length) return <LoadingMessages />
    if (feed.isError && !shown.length) return <FailedMessages error={feed.error} onRetry={() => void feed.refetch()} />
    // With a running agent and no messages yet, this is skipped and the stream is drawn empty, so
    // the chat isn't described as having no messages while work goes on.
    if (!isAgentRunning && !shown.length) return <NoMessages chatId={chatId} />
    return (
      <NextStepsContext value={nextSteps}>
        <FoldsOpenedByFind value={folds}>
          <LatestSearch value={search}>
            <TranscriptStream
              chatId={chatId}
              hasCard={hasCard}
              hasOlder={feed.data?.hasOlder ?? false}
              isLoadingOlder={feed.isLoadingOlder}
              isRunning={isRunning}
              loadOlderThrough={feed.loadOlderThrough}
              messages={shown}
              onBranch={onBranch}
              onChooseModel={chooseModel}
              onContinue={isArchived || isStopped || elsewhere ? undefined : onContinue}
              onLoadOlder={() => void feed.loadOlder()}
              onModelChange={sends.onModelChange}
              onRetry={onRetry}
              onRunAgain={sends.onRunAgain}
              sessionId={sessionId}
              slideToSentRef={slideToSentRef}
              wantedTurns={wantedTurns}
            />
          </LatestSearch>
        </FoldsOpenedByFind>
        {elsewhere && !isRunning && (
          <ElsewhereNote
            {...elsewhere}
            onGoOn={isArchived ? undefined : () => goOnHere(isAnswered ? onContinue : () => sends.onRunAgain({ ifIdle: true }))}
          />
        )}
        {feed.isError && <FailedMessages error={feed.error} onRetry={() => void feed.refetch()} />}
      </NextStepsContext>
    )
  }

  // Permission asks and questions stand outside the choice on isArchived, so an archived chat can
  // still show its cards. The foot then keeps its top padding because of hasCard.
  return (
    <FileDropRegion className="h-full min-h-0">
      {question}
      <div
        className={cn('@container flex h-full min-h-0 flex-col bg-background', FOOT_AIR)}
        data-find-surface=""
        data-slot="chat-conversation"
        ref={conversation}
      >
        <LiveTranscript chatId={chatId} onRetry={onRetry}>
          <MessageScrollerProvider autoScroll={isRunning || isSettling || hasCard}>
            <MessageScroller className="flex-1">
              <MessageScrollerViewport {...view}>
                <MessageScrollerContent {...column}>{rows()}</MessageScrollerContent>
                <ChatNotes chatId={chatId} sessionId={sessionId} />
              </MessageScrollerViewport>
              <TranscriptTopFade />
              <JumpToLatest busy={isRunning} waiting={hasCard} />
              {findRow}
            </MessageScroller>
          </MessageScrollerProvider>
        </LiveTranscript>
        <div
          className={cn(
            'shrink-0',
            (!isArchived || hasCard) && 'pt-2',
            !isArchived && 'pb-[calc(0.5rem+min(0.5rem,var(--foot-air))+var(--foot-bars,0px))]',
          )}
          data-composer-column
          data-slot="chat-foot"
        >
          <FocusReplyBoxContext value={focusReplyBox}>
            <PermissionAsksFoot chatId={chatId} isWaiting={questions.dock.docked.length > 0} />
            <QuestionDock dock={questions.dock} />
          </FocusReplyBoxContext>
          {isArchived ? (
            <ArchivedFoot chatId={chatId} onStop={onStop} />
          ) : (
            <ChatComposer
              chatId={chatId}
              chooseModel={chooseModel}
              composer={composer}
              isUp={isUp}
              modelNotice={
                <>
                  <KeyInReply box={reply.box} chatId={chatId} ref={keyInReply} />
                  <AccountNotes chooseModel={chooseModel} isAgentRunning={isRunning} messages={shown} modelURI={modelURI} />
                  <ModelTrouble
                    chooseModel={chooseModel}
                    modelURI={isKnown ? modelURI : undefined}
                    onChoose={setChosenModel}
                    ref={trouble}
                  />
                </>
              }
              modelPicker={
                <>
                  <ContextRing messages={shown} modelURI={modelURI} />
                  <ModelPicker modelURI={modelURI} onChoose={setChosenModel} ref={picker} />
                </>
              }
              canAnswer={() => !keyInReply.current?.refusesSend() && !trouble.current?.refusesSend()}
              modelURI={modelURI ?? undefined}
              onReadingKey={(key) => viewport && readByKey(viewport, key)}
              onStop={onStop}
              onSubmit={sends.onSubmit}
              reply={reply}
            />
          )}
        </div>
      </div>
    </FileDropRegion>
  )
}

/** Nobody reads a question and begins to write the answer sooner. */
const READ_MS = 1000
/** How often to see whether the person is looking. */
const LOOK_MS = 250

/**
 * The questions shown above the reply box, the earliest first. Permissions that can be given here come before them, because they block the
 * agent's work. But no card takes the place of one that has the keyboard.
 */
function useQuestions(chatId: ChatId, { isReplyEmpty, isUp }: { isReplyEmpty: boolean; isUp: boolean }) {
  const asks = useOpenAsks(chatId)
  const [shown, setShown] = useState<{ id: string; question: QuestionOnShow }>()
  const [inUse, setInUse] = useState<string>()
  const permissions = asks.filter(isPermission)
  const open = asks.filter(isOpenQuestion)
  // Suppose questions a and b are open. With an answerable permission and neither in use, the dock
  // is empty, though hasCard stays true. If b is in use, the result is b, a, even beside that
  // permission. The sort is stable, so the rest keep their order. A question without a card gets
  // one made from its plain questions, with no choices.
  const docked =
    permissions.some(({ answerable }) => answerable) && !open.some(({ id }) => id === inUse)
      ? []
      : open
          .toSorted((one, other) => Number(other.id === inUse) - Number(one.id === inUse))
          .map(({ away, card, computer, here, id, questions }) => ({
            id,
            away,
            card: card ?? questions.map((question) => ({ question, header: '', choices: [] })),
            computer,
            here,
          }))
  const first = docked.at(0)?.id
  // A string, because `docked` is a new array on every render and would restart the effect below
  // each time. now() splits it at the spaces, so an id must not contain one.
  const waiting = docked.map(({ id }) => id).join(' ')
  /** The question that the person could last read, with the ids of all that waited then. A message closes only these. */
  const read = useRef<{ question: typeof shown; waiting: string }>(undefined)
  // Counts only while the question on show is also the first in the dock. A change in the
  // dependencies starts the count again from 0, but what was recorded before stays. If c joins a
  // and b, a message closes just a and b until c has had its own second.
  useEffect(() => {
    if (!isUp || !shown || shown.id !== first) return undefined
    let lookedFor = 0
    const looking = setInterval(() => {
      // Whoever pauses within a message is still thinking about that, and not about what has appeared above it.
      const isWriting = isReplyEmpty ? isPersonTyping(LOOK_MS) : isPersonTyping()
      // Four good looks in a row are needed: 250, 500, 750, 1000. Typing or a lost focus at the
      // third sets the count back to 0, so separate glances don't add up.
      lookedFor = document.hasFocus() && !isWriting ? lookedFor + LOOK_MS : 0
      if (lookedFor < READ_MS) return
      read.current = { question: shown, waiting }
      clearInterval(looking)
    }, LOOK_MS)
    return () => clearInterval(looking)
  }, [first, isReplyEmpty, isUp, shown, waiting])
  const { fillIn, isKept } = useKeepFilledIn(chatId)
  // Made once, so the dock gets the same functions on every render. They keep the chatId, fillIn
  // and isKept of the first render, so another chat needs a new mount.
  const [handlers] = useState(() => ({
    fillIn,
    send: async (askId: string, answer: Parameters<typeof rpcClient.workspace.asks.answerQuestion.call>[0]['answer']) => {
      try {
        // Otherwise what was filled in would be kept again after the answer.
        await isKept()
        // Inside the same `try` as the wait before it: if that wait fails, the answer isn't sent
        // and the person sees the same toast.
        await rpcClient.workspace.asks.answerQuestion.call({ id: chatId, askId, answer })
      } catch (cause) {
        toast.error('Couldn’t send your answer', { description: reasonOf(cause), cause })
        // Thrown again so that the caller learns of the failure too, and doesn't take the answer
        // as sent.
        throw cause
      }
    },
    // Returns the old object when id and `at` are unchanged. The effect and now() both compare
    // this object by identity, so a new one would restart the reading time and make a question
    // that was read count as unread.
    setShown: (id: string, question: QuestionOnShow) =>
      setShown((before) => (before?.id === id && before.question.at === question.at ? before : { id, question })),
  }))
  return {
    dock: { chatId, docked, setInUse, ...handlers },
    hasCard: permissions.length > 0 || docked.length > 0,
    // Read at the moment of sending. If a was read while "a b" waited, the result is both ids,
    // with a's question as onScreen as long as a is still first. If another question has come on
    // show since, the list is empty and onScreen is left out.
    now: () => {
      const answered = shown && read.current?.question === shown ? read.current.waiting.split(' ') : []
      return { read: answered, ...(answered.length > 0 && shown?.id === first && { onScreen: shown?.question }) }
    },
  }
}

/** The space below the reply box and for its hint. A very low window has none of it, so that a card above the box can be read. */
const FOOT_AIR = '[--foot-air:clamp(0px,(var(--conversation-height,40rem)_-_18rem)*99,1.875rem)]'

/** Sets the conversation's height as a CSS variable. The parts below the transcript can size themselves by it without a render. */
function useConversationHeight() {
  // At a height of 800px, the composer's limit of 0.4 comes to 320px. FOOT_AIR is 0 up to 18rem;
  // at 19rem the factor 99 gives 99rem, which the clamp cuts to 1.875rem, so the space is in
  // effect either there or not.
  const conversation = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const element = conversation.current
    if (!element) return undefined
    // An observer also reports once when it begins to observe, so the variable gets its first
    // value without a separate call. Until then, the styles that read it use their own fallbacks.
    const observer = new ResizeObserver(() => element.style.setProperty('--conversation-height', `${element.clientHeight}px`))
    observer.observe(element)
    return () => observer.disconnect()
  }, [])
  return conversation
}
