import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { untilAborted, withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { newMessageIn } from '@tesselwick/workspace/lib/chats/new-ids.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { chatRecords } from '@tesselwick/workspace/lib/records/write/this-chat-records.ts'
import type { MessageMetadata, SessionMessageRecord } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { NoOutputGeneratedError } from 'ai'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import type { TurnStages } from '../contracts.ts'
import { abortReasonOf, isAbortReason, REQUEST_ABORT_BACKSTOP_MS } from './abort-reason.ts'
import { askModel, type Answer } from './ask-model.ts'
import { ReplyWriter } from './reply-writer.ts'
import { failureOf, StepWriteError, type StepFailure } from './request-failure.ts'
import { isOpenCall, saveStoppedToolCallPart } from './tool-calls.ts'

export type RunStepOptions = OfSession & {
  model: AIGatewayModel
  stages: TurnStages
  /** Ends the step. Its reason is an `AbortReason`. */
  signal: AbortSignal
  /** How long the reply may be silent. */
  chunkTimeoutMs: number
  /** What the checks of the turn's reply found, which this step should fix. */
  correction?: string
}

export type SettledStep = {
  message: SessionMessageRecord
  /** The parts as stored. */
  parts: SessionMessagePart[]
  heard: Answer['heard']
}

/**
 * Sends one request to the model and stores its reply as one message. Never throws for a failed request: the message records the failure.
 */
export async function runStep(given: RunStepOptions): Promise<SettledStep> {
  const { chatId, model, sessionId } = given
  const startedAt = Date.now()
  const ending = new AbortController()
  const signal = AbortSignal.any([given.signal, ending.signal])
  const answer: Answer = { heard: new Set() }

  let reply: SessionMessageRecord = { id: newMessageIn(chatId), role: 'assistant', metadata: askedOf(given) }
  const writer = new ReplyWriter({ chatId, messageId: () => reply.id, sessionId, onWriteFailed: (error) => ending.abort(error) })
  const save = async (metadata: Partial<MessageMetadata> = {}) => {
    reply = { ...reply, metadata: { ...reply.metadata, ...metadata } }
    const saved = await ChatWrites.saveMessage(reply, chatId)
    return saved.ok ? undefined : new StepWriteError('The reply could not be saved', { cause: saved.error })
  }
  const endWith = (failure: StepFailure | undefined, finishReason: string) =>
    save({
      ...measuresOf(answer, model, startedAt),
      ...failure,
      silentSince: undefined,
      finishedAt: new Date(),
      finishReason,
      msToFinish: Date.now() - startedAt,
    })

  // Show at once that the reply was stopped, even if its request takes longer to end.
  let told: Promise<unknown> | undefined
  const onAbort = () => {
    if (isAbortReason(signal.reason)) told = endWith(failureIn(signal, writer, answer), 'aborted')
  }
  if (signal.aborted) onAbort()
  else {
    signal.addEventListener('abort', onAbort, { once: true })
    const begin = async (id: MessageId) => {
      reply = { ...reply, id }
      const unsaved = await save()
      if (unsaved) throw unsaved
    }
    const tellSilence = (silentSince: Date | undefined) => {
      // If this can't be saved, neither can the reply, which says so.
      if (!silentSince !== !reply.metadata.silentSince) void save({ silentSince })
    }
    const asked = askModel({ ...given, answer, begin, end: (reason) => ending.abort(reason), signal, tellSilence, writer })
    const failed = asked.catch((error: unknown) => {
      answer.error ??= error
    })
    await untilAborted(failed, signal, () => withinTimeout(failed, REQUEST_ABORT_BACKSTOP_MS))
    signal.removeEventListener('abort', onAbort)
  }

  await writer.finish({ outOfRoom: !signal.aborted && answer.error === undefined && answer.finish?.finishReason === 'length' })
  await ChatWrites.cutOffTurn(chatId, sessionId).catch((error: unknown) => {
    ending.abort(new StepWriteError('The reply could not be saved', { cause: error }))
  })
  if (told) await told
  else {
    const failure = failureIn(signal, writer, answer)
    const wasCutOff = failure?.error.kind === 'aborted'
    const unwritten = await endWith(failure, wasCutOff ? 'aborted' : failure ? 'error' : (answer.finish?.finishReason ?? 'other'))
    // The run must not continue as if the reply had been stored.
    if (unwritten) reply = await recordBrokenOffTurn(reply, chatId, unwritten)
  }
  return { message: reply, parts: await settledParts(given, reply), heard: answer.heard }
}

const brokenOff = (reply: SessionMessageRecord, error: StepWriteError): SessionMessageRecord => ({
  ...reply,
  metadata: { ...reply.metadata, ...failureOf(error), finishReason: 'error' },
})

/** Records on a turn's last reply why the turn couldn't continue, unless the reply itself failed. Returns it with that. */
export async function recordBrokenOffTurn(reply: SessionMessageRecord, chatId: ChatId, cause: unknown): Promise<SessionMessageRecord> {
  const told = reply.metadata.error ? reply : brokenOff(reply, new StepWriteError('The turn could not go on', { cause }))
  const saved = await ChatWrites.saveMessage(told, chatId)
  // If even this can't be stored, readers get it from memory until the next reply.
  if (!saved.ok) chatRecords().live(chatId, reply.metadata.sessionId).setMessage(told)
  return told
}

function askedOf({ model, sessionId }: RunStepOptions): MessageMetadata {
  const { provider } = model.params
  return {
    createdAt: new Date(),
    sessionId,
    aiGatewayModel: model,
    modelId: model.canonicalId,
    providerAsked: provider,
    providerId: provider,
  }
}

function failureIn(signal: AbortSignal, writer: ReplyWriter, { error, finish, media }: Answer): StepFailure | undefined {
  if (signal.aborted) {
    return isAbortReason(signal.reason)
      ? { error: { kind: 'aborted', message: 'Aborted', reason: abortReasonOf(signal) } }
      : failureOf(signal.reason)
  }
  if (error !== undefined) return failureOf(error, media)
  const { finishReason = 'other', rawFinishReason } = finish ?? {}
  if (finishReason === 'content-filter') {
    return { error: { kind: 'unknown', message: 'The provider broke the reply off for its content', classification: 'content-policy' } }
  }
  if (finishReason === 'error' || rawFinishReason === 'error') {
    return failureOf(new NoOutputGeneratedError({ message: 'The provider ended the reply with an error' }))
  }
  // The connection closed normally, but in the middle of the reply.
  if (finishReason === 'interrupted') return failureOf(new NoOutputGeneratedError({ message: 'The reply ended before it was complete' }))
  // Some servers give no finish reason or one of their own, which is fine. If there is no content either, the reply was lost.
  if (writer.isEmpty && (finishReason === 'other' || rawFinishReason === undefined)) {
    return failureOf(new NoOutputGeneratedError({ message: 'The reply ended before it began' }))
  }
  const [refused] = writer.refused
  // If another call can run, the model reads there what was wrong with this one.
  return refused && !writer.hasUsableCall && finishReason !== 'length' ? failureOf(refused.error) : undefined
}

function measuresOf({ finish, firstPartAt }: Answer, model: AIGatewayModel, startedAt: number): Partial<MessageMetadata> {
  const { response, usage } = finish ?? {}
  const served = response?.modelId
  const seconds = firstPartAt === undefined ? 0 : (Date.now() - firstPartAt) / 1000
  return {
    ...(usage && { usage }),
    ...(served && served !== model.providerId && { modelIdServed: served }),
    ...(firstPartAt !== undefined && { msToFirstChunk: firstPartAt - startedAt }),
    ...(usage?.outputTokens && seconds > 0 && { completionTokensPerSecond: usage.outputTokens / seconds }),
  }
}

/** Returns the reply's parts as stored. Ends the calls of a failed reply, because they never run. */
async function settledParts({ chatId, sessionId, signal }: RunStepOptions, reply: SessionMessageRecord): Promise<SessionMessagePart[]> {
  const { captureException } = getWorkspaceConfig()
  const report = (error: unknown) => captureException(error, { area: 'llm-request', chatId, messageId: reply.id, sessionId })
  const read = async () => {
    const messages = await ChatReads.transcript({ chatId, inherited: false, only: new Set([reply.id]), sessionId })
    if (!messages.ok) report(messages.error)
    return messages.ok ? (messages.value[0]?.parts ?? []) : []
  }
  const parts = await read()
  const open = parts.filter(isToolPart).filter(isOpenCall)
  for (const { metadata, providerExecuted, state, type } of open) {
    if (state !== 'input-streaming') continue
    const data = { assistantErrorKind: reply.metadata.error?.kind, partId: metadata.id, partType: type, providerExecuted }
    captureException(new Error('Unhandled tool input streaming part'), { chatId, data, messageId: reply.id, sessionId })
  }
  if (!reply.metadata.error || !open.length) return parts
  const reason = signal.aborted ? abortReasonOf(signal) : 'unknown'
  await Promise.all(open.map((part) => saveStoppedToolCallPart({ chatId, part, reason }).catch(report)))
  return read()
}
