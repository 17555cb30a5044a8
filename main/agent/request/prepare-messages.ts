import { ok } from '@tesselwick/shared/result.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { newMessageIn } from '@tesselwick/workspace/lib/chats/new-ids.ts'
import { applyContextRollover, rolledOverAfter } from '@tesselwick/workspace/lib/records/views/context-rollover.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { ModelMessage, ToolSet } from 'ai'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { modelChangeSincePreviousTurn } from '@tesselwick/workspace/lib/transcript/model-change.ts'
import { TRANSIENT } from '../../providers/claude/continuation/request-view.ts'
import { agentPathWriterFor } from '../../shell/paths/session-layout.ts'
import type { Agent, PrepareMessages, RequestNote, WindowFitting } from '../contracts.ts'
import { notesToRecord, requestNoteText } from '../notes/request-notes.ts'
import { CARRY_ON } from '../step/turn-note.ts'
import { sessionBaseline } from './baseline.ts'
import { addCacheControlToMessages } from './cache-markers.ts'
import { isSaid, toModelMessages } from './model-messages.ts'
import { modelChangeText } from '../notes/texts/running-model.ts'

/**
 * Builds the messages of each request from the stored records alone: the baseline, the history with its notes, the step's own notes, and at
 * the very end what holds only for this request. Each request begins like the one before it.
 */
export function createPrepareMessages({ fitting }: { fitting?: WindowFitting } = {}): PrepareMessages {
  const toolsOf = new WeakMap<Agent, ToolSet>()
  const prepare = async (asked: Parameters<PrepareMessages>[0], wasCut = false): ReturnType<PrepareMessages> => {
    const { agent, chatId, model, notes = [], readOnly, sessionId, signal, summarize } = asked
    await fitting?.decide({ chatId, model, readOnly, sessionId })
    const readHistory = () => ChatReads.modelHistory({ chatId, model: model.canonicalId, sessionId })
    const [session, before] = await Promise.all([ChatReads.session({ chatId, sessionId }), readHistory()])
    if (!session.ok) return session
    if (!before.ok) return before
    const { rolledOverAfterMessageId: after, rolloverWindows: windows } = session.value
    const boundary = rolledOverAfter({ ...(after && { after }), ...(windows && { windows }) }, model.canonicalId)
    const baseline = await sessionBaseline({
      agent,
      chatId,
      contextMessages: before.value.filter(isContext),
      model,
      readOnly,
      rolledOverAfterMessageId: boundary,
      sessionId,
    })
    if (!baseline.ok) return baseline

    // Read again, because messages may have arrived while the baseline was written.
    const read = await readHistory()
    const replyId = newMessageIn(chatId)
    if (!read.ok) return read
    const history = applyContextRollover({ messages: read.value, ...(boundary && { rolledOverAfterMessageId: boundary }) }).filter(
      (message) => !isContext(message),
    )
    const tools = toolsOf.get(agent) ?? toolsForOutput(agent)
    toolsOf.set(agent, tools)
    const convert = (part: readonly SessionMessage[]) =>
      toModelMessages([...baseline.value, ...part], { shellPath: agentPathWriterFor(chatId), tools })
    const past = read.value.filter((message) => !isContext(message))
    const given = { boundary: past.find(({ id }) => id === boundary), chatId, convert, history, model, past, readOnly, sessionId, signal }
    const fitted = fitting
      ? await fitting.fit({ ...given, wasCut, ...(summarize && { summarize }) })
      : { messages: await convert(history), notes: [] }
    // Start over, because a cut also calls for a new baseline.
    if (fitted === 'cut') return prepare(asked, true)

    const { closing, media, messages } = fitted
    // Don't repeat a standing note that the history already tells. Notes of a reply that never came don't count.
    const retold = history.filter(({ parts, role }) => role !== 'assistant' || isSaid(parts))
    const told = notesToRecord([...fitted.notes, ...notes], retold, sessionId)
    if (!told.length && !readOnly && messages.at(-1)?.role === 'assistant') told.push(CARRY_ON)
    const start = baseline.value.at(-1)?.id
    const named = readOnly ? undefined : modelNote(start ? past.filter(({ id }) => id > start) : past, model)
    if (named) told.unshift(named)
    const request = addCacheControlToMessages({ messages: [...messages, ...told.map(noteMessage)], model })
    if (closing) request.push({ ...noteMessage(closing), providerOptions: TRANSIENT })
    return ok({
      heard: new Set(read.value.map(({ id }) => id)),
      ...(media && { media }),
      messages: request,
      replyId,
      notesToRecord: readOnly ? [] : [...told, ...(closing ? notesToRecord([closing], history, sessionId) : [])],
    })
  }
  return (asked) => prepare(asked)
}

/** The tools that turn results of stored calls into what the model reads. */
const toolsForOutput = ({ agentTools }: Agent): ToolSet =>
  Object.fromEntries(Object.values(agentTools).map((tool) => [tool.name, tool.staticAISDKTool()]))

const isContext = ({ role }: SessionMessage) => role === 'session-context'

/** Has the same shape as when the history repeats a stored note. */
const noteMessage = (note: RequestNote): ModelMessage => ({ role: 'user', content: [{ type: 'text', text: requestNoteText(note) }] })

const KIND = 'model'

/**
 * Tells the model that the history names another model, unless a message of the person already does. This happens when they run a reply
 * again with another model, or when the agent continues by itself. `messages` are those since the last baseline.
 */
function modelNote(messages: readonly SessionMessage[], model: AIGatewayModel): RequestNote | undefined {
  let known: SessionMessage | undefined
  for (const message of messages) {
    const { metadata, parts, role } = message
    if (parts.some(({ type }) => type === 'data-modelChange')) known = undefined
    if (role !== 'assistant' || metadata.synthetic) continue
    const isTold = parts.some((part) => part.type === 'data-requestNote' && part.data.kind === KIND) && isSaid(parts)
    if (!known || isTold) known = message
  }
  const change = known && modelChangeSincePreviousTurn({ messages: [known], model })
  return change && { kind: KIND, text: modelChangeText(change) }
}
