import { useMutation } from '@tanstack/react-query'
import { useLayoutEffect, useRef, useState, type RefObject } from 'react'
import { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { ViewContext } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { api } from '../../../../common/base/bridge-api.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { withReasons } from '../../composer/attachments/not-taken.ts'
import type { PromptInputHandle } from '../../composer/prompt-input.tsx'
import type { ConversationSends, RunAgainOptions, SentWords, Submit } from '../../../../common/chats/contexts.ts'
import type { ReplyDraft } from './reply-draft.ts'
import { toast } from '../../../../kit/ui/toast/index.ts'
import { askForModel, showSendFailure, showTryFailure } from './send-failure.ts'

type MessageInput = Parameters<typeof rpcClient.workspace.message.create.call>[0]
type AsksPart = NonNullable<MessageInput['asks']>
/** Marked places in files that go with the next message. Call `done` once it is sent, or `giveBack` if it isn't. */
export type TakenComments = {
  /** What to show until the message arrives. */
  part: AsksPart
  /** What to send: the places as they are in the files now. Never rejects. */
  partNow: Promise<AsksPart>
  done: () => void
  giveBack: () => void
}

type SendingOptions = {
  chatId: ChatId
  sessionId: SessionId
  /** The conversation's model, for messages that are sent without the composer. */
  modelURI: AIGatewayModelURI | undefined
  onModel: (modelURI: AIGatewayModelURI) => void
  chooseModel?: () => void
  composer: RefObject<PromptInputHandle | null>
  replyDraft: ReplyDraft
  /** What the person has on screen. */
  sendContext: () => Promise<ViewContext | undefined>
  /** The question on screen, and the ids of those that the person could read before they began to write. */
  questionsNow: () => { onScreen?: ViewContext['question']; read: string[] }
  /** Called after a message was sent, with what was on screen. */
  onSent?: (viewing: ViewContext | undefined) => void
  /** Converts a submitted message for sending, for composers that stage their files elsewhere. */
  asStaged?: (value: Submit) => Submit
  takeComments?: () => TakenComments | undefined
  /** Called before anything is sent. Sends at once, later or never. */
  whenSure: (send: () => void) => void
  /** Shows the text in the transcript until its message arrives. Returns functions that remove it. */
  showPending: (sent: SentWords) => { drop: () => void; delivered: () => void }
  /** Called when a message is sent, so that the transcript slides to it and follows the reply. */
  followSubmit: () => void
  /** Called if the message isn't sent after all. */
  letGo: () => void
}

/** All ways in which a chat's screen sends something to the agent. */
export function useConversationSends(
  options: SendingOptions,
): ConversationSends & { isRunningTurn: boolean; stopWaiting: (isBusy: boolean) => void } {
  const { chatId: id, chooseModel, composer, modelURI, onModel, replyDraft, sessionId } = options
  const [{ inOrder, stopWaiting }] = useState(() => createSendOrder())
  const running = useMutation(rpcClient.workspace.agent.run.mutationOptions({ onError: showTryFailure }))
  const { handleContinue, isPending: isContinuing } = useContinueSession({ id, modelURI, sessionId })

  const create = async (input: Omit<MessageInput, 'id' | 'sessionId'>) => {
    const created = await rpcClient.workspace.message.create.call({ ...input, id, sessionId })
    options.onSent?.(input.viewing)
    return created
  }
  const readView = (question: ViewContext['question']) => options.sendContext().then((viewing) => withQuestionOnScreen(viewing, question))

  const onSubmit = async (sending: Submit) => {
    const { files, folders, modelURI: chosen, prompt } = options.asStaged?.(sending) ?? sending
    // Read the questions now, before the box is empty: the rest may take a while.
    const { onScreen, read } = options.questionsNow()
    // Keep the box itself: on failure it takes the text back into its draft, even if it is no longer mounted.
    const box = composer.current
    const snapshot = box?.snapshot()
    const { claimed, draftId } = replyDraft.beginReplySend(snapshot ?? { prompt, items: [] })
    box?.clear()
    options.followSubmit()
    const asks = options.takeComments?.()
    const pending = options.showPending({ files, folders, prompt, ...(asks && { asks: asks.part }) })
    const isSettled = Promise.withResolvers<void>()
    // A window that is closing waits until the message is sent.
    const letClose = api?.onLeaving(() => isSettled.promise)
    const settle = async (ok: boolean) => {
      await replyDraft.settleReplySend({ draftId, ok })
      isSettled.resolve()
      letClose?.()
    }
    let isTakenBack = false
    const stopOffering = files?.length || folders?.length ? offerToTakeBack(draftId, () => (isTakenBack = true)) : undefined
    try {
      const ready = Promise.all([readView(onScreen), asks?.partNow, claimed])
      await inOrder(ready, async ([viewing, places], held) => {
        if (isTakenBack) throw new Error('The message was taken back')
        return create({
          ...held,
          ...(places && { asks: places }),
          files,
          folders,
          fromDraft: draftId,
          modelURI: AIGatewayModelURI.Schema.parse(chosen),
          prompt,
          read,
          viewing,
        })
      })
    } catch (error) {
      pending.drop()
      options.letGo()
      // Restore the text before the draft is settled, so that it always exists somewhere.
      if (snapshot) box?.restore({ ...snapshot, items: withReasons(snapshot.items, error) })
      asks?.giveBack()
      void settle(false)
      return isTakenBack ? undefined : showSendFailure(error, 'Your words are back in the reply box.')
    } finally {
      stopOffering?.()
    }
    pending.delivered()
    asks?.done()
    void settle(true)
  }

  const onSend = async (words: string) => {
    if (!modelURI) return askForModel('send', chooseModel)
    const { onScreen, read } = options.questionsNow()
    options.followSubmit()
    const pending = options.showPending({ prompt: words })
    try {
      await inOrder(readView(onScreen), (viewing, held) => create({ ...held, modelURI, offered: true, prompt: words, read, viewing }))
      pending.delivered()
    } catch (error) {
      pending.drop()
      options.letGo()
      showSendFailure(error)
    }
  }

  const onRetry = async (prompt: string) => {
    if (!modelURI) return askForModel('try', chooseModel)
    try {
      await inOrder(Promise.resolve(), (_ready, held) => create({ ...held, modelURI, offered: true, prompt }))
    } catch (error) {
      showTryFailure(error)
    }
  }
  const onRunAgain = ({ ifIdle, modelURI: given }: RunAgainOptions = {}) => {
    const model = given === undefined ? modelURI : AIGatewayModelURI.Schema.parse(given)
    if (!model) return askForModel('try', chooseModel)
    running.mutate({ id, modelURI: model, sessionId, ...(ifIdle && { ifIdle }) })
  }

  const sends = useStableSends(options.whenSure, {
    onContinue: () => (modelURI ? handleContinue() : askForModel('try', chooseModel)),
    onModelChange: (given) => {
      onModel(AIGatewayModelURI.Schema.parse(given))
      onRunAgain({ modelURI: given })
    },
    onRetry: (prompt) => void onRetry(prompt),
    onRunAgain,
    onSend: (words) => void onSend(words),
    onSubmit: (value) => void onSubmit(value),
  })
  return { ...sends, isRunningTurn: running.isPending || isContinuing, stopWaiting }
}

/** Returns functions that never change and call the latest handlers, so that new handlers don't re-render the transcript. */
function useStableSends(whenSure: SendingOptions['whenSure'], given: ConversationSends): ConversationSends {
  const latest = useRef({ given, whenSure })
  useLayoutEffect(() => {
    latest.current = { given, whenSure }
  })
  const [stable] = useState<ConversationSends>(() => {
    const send = (by: (sends: ConversationSends) => void) => latest.current.whenSure(() => by(latest.current.given))
    return {
      onContinue: () => send((sends) => sends.onContinue()),
      onModelChange: (modelURI) => send((sends) => sends.onModelChange(modelURI)),
      onRetry: (prompt) => send((sends) => sends.onRetry(prompt)),
      onRunAgain: (options) => send((sends) => sends.onRunAgain(options)),
      onSend: (words) => send((sends) => sends.onSend(words)),
      onSubmit: (value) => send((sends) => sends.onSubmit(value)),
    }
  })
  return stable
}

/** Files that take longer than this to go along are mentioned. */
const SLOW_AFTER_MS = 3000

/** While the files of a message take long, offers to take it back. Returns a function that ends this. */
function offerToTakeBack(fromDraft: string, onTakenBack: () => void): () => void {
  const id = `sending:${fromDraft}`
  const takeBack = () => {
    onTakenBack()
    rpcClient.workspace.message.takeBack.call({ fromDraft }).catch(() => {}) // The message is sent then.
  }
  const offer = () =>
    toast('Your message is still being sent', {
      id,
      description: 'Its files take a while.',
      duration: Infinity,
      action: { label: 'Take it back', onClick: takeBack },
    })
  const offering = setTimeout(offer, SLOW_AFTER_MS)
  return () => {
    clearTimeout(offering)
    toast.dismiss(id)
  }
}

/** Adds the question that a card was asking to what the person had on screen. */
function withQuestionOnScreen(viewing: ViewContext | undefined, question: ViewContext['question']): ViewContext | undefined {
  return question ? { screen: 'conversation', ...viewing, question } : viewing
}

/** Reading the context of a message takes moments. If it never finishes, the person gets the message back. */
const PREPARE_WAIT_MS = 10_000
/** After this, later messages go first. */
const OVERTAKEN_AFTER_MS = 2000

const notRead = () => new Error('An attachment couldn’t be read in time')

/** What the person did to a message that the main process doesn't know yet. */
type Held = { stopped?: true }
/** `isSpared` is set once the person has pressed Stop for the work before the message. */
type Waiting = { held: Held; isSpared: boolean }

/** Sends a chat's requests in the order in which they were made, unless one takes long to prepare. */
function createSendOrder() {
  let before: Promise<unknown> = Promise.resolve()
  const waiting = new Set<Waiting>()
  return {
    inOrder: async <Prepared, Answer>(
      prepared: Promise<Prepared>,
      request: (prepared: Prepared, held: Held) => Promise<Answer>,
    ): Promise<Answer> => {
      const held: Held = {}
      const entry = { held, isSpared: false }
      waiting.add(entry)
      const isOut = Promise.withResolvers<void>()
      const turn = before
      before = withinTimeout(isOut.promise, OVERTAKEN_AFTER_MS)
      try {
        const [ready] = await Promise.all([withinTimeout(prepared, PREPARE_WAIT_MS, notRead), turn])
        // Start the request before the next one's turn. The main process keeps the order in which requests arrive.
        const answer = request(ready, held)
        isOut.resolve()
        return await answer
      } finally {
        waiting.delete(entry)
        // Even after a failure, later requests must wait for the earlier ones.
        void turn.then(() => isOut.resolve())
      }
    },
    /**
     * Marks messages that haven't reached the main process, because the person pressed Stop. If the agent is busy with something else, the
     * first Stop is meant for that.
     */
    stopWaiting: (isBusy: boolean): void => {
      for (const entry of waiting) {
        if (isBusy && !entry.isSpared) entry.isSpared = true
        else entry.held.stopped = true
      }
    },
  }
}

/** The shared options for messages created without a composer. They report a failure. */
const createMessageOptions = () => rpcClient.workspace.message.create.mutationOptions({ onError: (error) => showSendFailure(error) })

type ContinueOptions = { id: ChatId; modelURI: AIGatewayModelURI | undefined; sessionId: SessionId }

/** Lets a session that stopped at its limit continue. */
function useContinueSession({ id, modelURI, sessionId }: ContinueOptions): { handleContinue: () => void; isPending: boolean } {
  const { isPending, mutate } = useMutation(createMessageOptions())
  return {
    handleContinue: () => {
      if (modelURI) mutate({ id, modelURI, prompt: 'Go on.', sessionId })
    },
    isPending,
  }
}
