import { setImmediate } from 'node:timers/promises'
import { unwrap } from '@tesselwick/shared/result.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { newPartIn } from '@tesselwick/workspace/lib/chats/new-ids.ts'
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { streamText, type TextStreamPart, type ToolSet } from 'ai'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { wordsNotKept } from '../../agent-tools/seen-files.ts'
import { fetchAtAnyPace } from '../../providers/proxy/fetch-at-any-pace.ts'
import type { PreparedMessages, RequestNote, Summarize } from '../contracts.ts'
import type { AbortReason } from './abort-reason.ts'
import { fetchWithActivity, watchSilence, type SilenceWatch } from './activity.ts'
import { StreamDegeneration } from './degeneration.ts'
import { createThoughtReader } from './inline-thoughts.ts'
import { modelClientOf } from './model-client.ts'
import { isNativeSearchPart } from './native-search.ts'
import { summarizeBeforePriceStep } from './price-step-summary.ts'
import type { ReplyWriter } from './reply-writer.ts'
import { RepetitionError, StepWriteError } from './request-failure.ts'
import type { RunStepOptions } from './run-step.ts'
import { createWindowWatch } from './small-window.ts'
import { turnNoteFor } from './turn-note.ts'

/** How long a reply that arrives quickly may keep the process busy without a break. */
const AT_A_STRETCH_MS = 10

/** After this, the person is told that the turn waits for the provider. */
const SILENCE_TOLD_AFTER_MS = 60_000
/** Models think for long before they write, but seldom stop inside a sentence. There, nothing else shows that the turn goes on. */
const SILENCE_IN_TEXT_TOLD_AFTER_MS = 10_000

/** What is known about a request and its answer, besides the reply's parts. Filled in as the request proceeds. */
export type Answer = {
  /** The messages that the request contained. */
  heard: ReadonlySet<MessageId>
  media?: PreparedMessages['media']
  firstPartAt?: number
  /** An error that arrived in the stream. */
  error?: unknown
  finish?: Extract<TextStreamPart<ToolSet>, { type: 'finish-step' }>
}

type Asking = RunStepOptions & {
  answer: Answer
  /** Records that a reply is under way. If this process dies, the next start can tell. */
  begin: (replyId: MessageId) => Promise<void>
  /** Tells readers since when the provider has been silent, if it has been for a while. */
  tellSilence: (since: Date | undefined) => void
  writer: ReplyWriter
  /** Ends the step from inside, because the reply fell silent or went astray. */
  end: (reason: AbortReason | Error) => void
}

/** Sends the step's request and passes the reply on as it arrives. */
export async function askModel(given: Asking): Promise<void> {
  const { answer, chatId, chunkTimeoutMs, correction, end, model, sessionId, signal, stages, tellSilence, writer } = given
  let silences: SilenceWatch[] = []
  let isInText = false
  let heardAt = new Date()
  const isAlive = () => {
    for (const silence of silences) silence.heard()
    // Some providers keep a stuck reply's connection alive. For its reader, only the next words end the wait.
    if (isInText) return
    heardAt = new Date()
    if (!signal.aborted) tellSilence(undefined)
  }
  const tellOfSilence = () => signal.aborted || tellSilence(heardAt)

  const window = createWindowWatch(model)
  const client = unwrap(await modelClientOf(model, fetchWithActivity({ onActivity: isAlive, fetch: window.fetch })))
  const note = await turnNoteFor({ chatId, correction, sessionId })
  const notKept = wordsNotKept(sessionId)
  const prepared = unwrap(
    await stages.prepareModelMessages({
      agent: stages.agent,
      chatId,
      model,
      notes: [...(note ? [note] : []), ...(notKept ? [{ kind: 'words-not-kept', text: notKept.text }] : [])],
      readOnly: false,
      sessionId,
      signal,
      summarize: summarizeFor(given),
    }),
  )
  answer.heard = prepared.heard
  answer.media = prepared.media
  const tools = stages.agent.getTools()
  const { ownToolNames, ...request } = await stages.turnRequest({ aiSDKModel: client, chatId, model, sessionId, tools })
  if (signal.aborted) return
  await given.begin(prepared.replyId)
  await recordNotes({ chatId, messageId: prepared.replyId, sessionId }, prepared.notesToRecord)
  if (signal.aborted) return

  const nativeCallIds = new Set<string>()
  const readThoughts = createThoughtReader()
  const guards = { 'text-delta': new StreamDegeneration(), 'reasoning-delta': new StreamDegeneration() }
  silences = [
    watchSilence(chunkTimeoutMs, () => end('timeout')),
    watchSilence(Math.min(SILENCE_TOLD_AFTER_MS, chunkTimeoutMs / 2), tellOfSilence),
  ]
  const textSilence = watchSilence(Math.min(SILENCE_IN_TEXT_TOLD_AFTER_MS, chunkTimeoutMs / 2), () => isInText && tellOfSilence())
  try {
    const { stream } = streamText({
      ...request,
      abortSignal: signal,
      allowSystemInMessages: true,
      maxRetries: 0,
      messages: prepared.messages,
      model: client,
      // Errors also arrive in the stream, where they are handled.
      onError: () => {},
      telemetry: stages.telemetry?.({ chatId, model, sessionId }),
    })
    let turnedAt = performance.now()
    for await (const part of stream) {
      if (performance.now() - turnedAt > AT_A_STRETCH_MS) {
        await setImmediate()
        turnedAt = performance.now()
      }
      if (signal.aborted) return
      isInText = false
      isAlive()
      textSilence.heard()
      if (isNativeSearchPart(part, ownToolNames, nativeCallIds)) continue
      if (part.type === 'error') answer.error ??= part.error
      if (part.type === 'finish-step') {
        answer.finish = part
        if (prepared.messages.every(({ role }) => role !== 'assistant')) window.judge(part.usage.inputTokens)
        notKept?.told()
      }
      for (const read of readThoughts(part)) {
        isInText = read.type === 'text-delta'
        await writer.take(read)
      }
      if (!writer.isEmpty) answer.firstPartAt ??= Date.now()
      if ((part.type === 'text-delta' || part.type === 'reasoning-delta') && guards[part.type].push(part.text)) {
        return end(new RepetitionError('The reply kept repeating itself'))
      }
    }
  } finally {
    for (const silence of [...silences, textSilence]) silence.stop()
  }
}

/** Stores the request's notes in front of the reply to it. */
async function recordNotes({ chatId, messageId, sessionId }: OfSession & { messageId: MessageId }, notes: readonly RequestNote[]) {
  for (const data of notes) {
    const metadata = { id: newPartIn(chatId), createdAt: new Date(), messageId, sessionId }
    const saved = await ChatWrites.savePart({ type: 'data-requestNote', data, metadata }, chatId)
    if (!saved.ok) throw new StepWriteError('A note could not be saved', { cause: saved.error })
  }
}

function summarizeFor({ chatId, chunkTimeoutMs, end, model, sessionId, signal, stages }: Asking): Summarize {
  return async (messages) => {
    const client = unwrap(await modelClientOf(model, fetchAtAnyPace))
    const tools = stages.agent.getTools()
    const { ownToolNames: _, ...request } = await stages.turnRequest({ aiSDKModel: client, aside: true, chatId, model, sessionId, tools })
    const activity = stages.telemetry?.({ chatId, model, sessionId })
    // The summary arrives all at once, so this limits the total time.
    const silence = watchSilence(chunkTimeoutMs, () => end('timeout'))
    try {
      return await summarizeBeforePriceStep({ ...request, activity, messages, model: client, signal })
    } finally {
      silence.stop()
    }
  }
}
