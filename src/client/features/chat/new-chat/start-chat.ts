import { useQueryClient } from '@tanstack/react-query'
import { useStore } from 'jotai'
import { useRef, useState } from 'react'
import { ulid } from 'ulid'
import { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { applyDraftOpsAtom, draftsAtom } from '../../../common/base/drafts.ts'
import { captureException } from '../../../common/base/capture.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { withReasons } from '../composer/attachments/not-taken.ts'
import { EMPTY } from '../composer/composer-box.ts'
import type { Submit } from '../../../common/chats/contexts.ts'
import { showSendFailure } from '../transcript/sending/send-failure.ts'
import type { TakenComments } from '../transcript/sending/use-conversation-sends.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { takeComments } from '../comments/taken-comments.ts'
import { handOverTabs } from '../drafts/hand-over-tabs.ts'
import { noteSent, viewOfDraft } from '../drafts/view-beside.ts'
import { holdTyping } from '@tesselwick/desktop/page/hold-typing.ts'
import { useWindowTabActions } from '../../../common/tabs/window-tabs/use-window-tabs.ts'
import { draftSnapshotsAtom, sentWordsAtom } from './boxes.ts'
import type { DraftPlace } from './draft-place.ts'

/** How long the chat's screen shows the sent text if the first message is slow to appear. */
const ARRIVAL_MS = 30_000

/**
 * Chats that were created although their first message couldn't be saved. Maps each draft to the chat's session, so that the next attempt
 * uses the same chat.
 */
const unfilled = new Map<string, SessionId>()

/** The id of the toast about a failed start. The next start dismisses it, even if it comes from another box. */
let failure: string | undefined

type Start = {
  /** The draft's id, as far as it is known before the latest text is saved. */
  known: string | null | undefined
  draftToSend: Promise<string>
  sending: Submit
  /** Returns the focus to the box after a failed start. */
  focusBox: () => void
}

/**
 * Starts a chat from a draft. Creates the chat, claims the draft and sends the first message before the chat's screen opens, so that
 * nothing written there can arrive first. If anything fails, the draft is restored.
 */
export function useStartChat(place: DraftPlace) {
  const client = useQueryClient()
  const store = useStore()
  const windowTabs = useWindowTabActions()
  const [isStarting, setStarting] = useState(false)
  const isBusy = useRef(false)

  async function start({ draftToSend, focusBox, known, sending: { files, folders, modelURI, prompt } }: Start): Promise<void> {
    if (isBusy.current) return
    isBusy.current = true
    setStarting(true)
    const started = Promise.withResolvers<ChatId | undefined>()
    holdTyping({
      isFor: (field) => field.isContentEditable,
      onEnter: (words) => void started.promise.then((chatId) => sendNext({ chatId, modelURI, words })),
      onLeft: (words) => void (words.trim() && started.promise.then((chatId) => keepWords(words, chatId))),
    })
    if (failure !== undefined) toast.dismiss(failure)
    let release: ((cause: unknown) => void) | undefined
    let asks: TakenComments | undefined
    try {
      const sessionId = unfilled.get(known ?? '') ?? StoreId.newSessionId()
      const making = rpcClient.workspace.chats.ensure.call({ firstWords: prompt, sessionId })
      const [draftId, { id }] = await Promise.all([draftToSend, making])
      unfilled.set(draftId, sessionId)
      asks = takeComments({ kind: 'draft', draftId })
      const draft = store.get(draftsAtom).find((each) => each.id === draftId)
      const project = draft?.projectId
      const [viewing, places] = await Promise.all([draft && viewOfDraft(draft), asks?.partNow])
      client.setQueryData(rpcClient.workspace.chats.session.queryKey({ input: { id } }), { sessionId })
      // Send the message even if the claim can't be saved.
      await store
        .set(applyDraftOpsAtom, [{ type: 'claim', id: draftId, chatId: id, at: Date.now(), words: prompt }])
        .catch(captureException)
      let giveTabsBack = () => {}
      release = (cause) => {
        // The box takes its content from here when the draft is shown again.
        store.set(draftSnapshotsAtom, ({ [draftId]: box = EMPTY, ...others }) => ({
          ...others,
          [draftId]: { ...box, items: withReasons(box.items, cause) },
        }))
        forgetWords(id)
        store.set(applyDraftOpsAtom, [{ type: 'release', id: draftId }]).catch(captureException)
        giveTabsBack()
        place.giveBack(id, draftId)
      }
      const created = rpcClient.workspace.message.create.call({
        id,
        ...(places && { asks: places }),
        files,
        folders,
        fromDraft: draftId,
        modelURI: AIGatewayModelURI.Schema.parse(modelURI),
        prompt,
        ...(project !== undefined && { project }),
        ...(viewing && { viewing }),
      })
      const sent = { files, folders, prompt, ...(asks && { asks: asks.part }), ...(viewing && { viewing }) }
      store.set(sentWordsAtom, (words) => ({ ...words, [id]: sent }))
      giveTabsBack = handOverTabs({ chatId: id, draftId, store, windowTabs })
      place.open(id, draftId)
      await created
      started.resolve(id)
      unfilled.delete(draftId)
      asks?.done()
      noteSent(id, viewing, { files, folders })
      setTimeout(() => forgetWords(id), ARRIVAL_MS)
      await store.set(applyDraftOpsAtom, [{ type: 'sent', id: draftId }]).catch(captureException)
    } catch (cause) {
      started.resolve(undefined)
      release?.(cause)
      asks?.giveBack()
      toast.error('Couldn’t start the chat', {
        cause,
        description: [reasonOf(cause), 'Your words are still here.'].filter(Boolean).join(' '),
        // Use a new id each time, because the dismissed toast is still closing.
        id: (failure = ulid()),
      })
      focusBox()
    } finally {
      isBusy.current = false
      setStarting(false)
    }
  }
  /** Sends a message that the person typed and sent before the chat was open. */
  async function sendNext({ chatId: id, modelURI, words }: Pick<Submit, 'modelURI'> & { chatId: ChatId | undefined; words: string }) {
    if (id === undefined) return keepWords(words, id)
    try {
      await rpcClient.workspace.message.create.call({
        id,
        modelURI: AIGatewayModelURI.Schema.parse(modelURI),
        prompt: words.trim(),
        read: [],
      })
    } catch (cause) {
      keepWords(words, id)
      showSendFailure(cause, 'Your words are in the reply box.')
    }
  }
  /** Saves what the person typed before the chat was open as the beginning of a reply to it. */
  function keepWords(words: string, chatId: ChatId | undefined): void {
    const at = Date.now()
    const draft = { id: ulid(), createdAt: at, updatedAt: at, words, ...(chatId !== undefined && { chatId }) }
    store.set(applyDraftOpsAtom, [{ type: 'create', draft }]).catch(captureException)
  }
  const forgetWords = (id: ChatId) => store.set(sentWordsAtom, ({ [id]: _words, ...others }) => others)

  return { isStarting, start }
}
