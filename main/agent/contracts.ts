import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { joint } from '@tesselwick/shared/joint.ts'
import type { Result } from '@tesselwick/shared/result.ts'
import type { MessageId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { ViewContext } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { ModelMessage, streamText, ToolSet } from 'ai'
import type { OfSession, TurnHook } from '../base/turns/turn-hook.ts'
import type { NotePart } from '../base/turns/session-notes.ts'
import type { ModelTool } from '../agent-tools/model-tools/model-tool.ts'
import type { ModelClient } from '../providers/clients/client-maker.ts'

// The seams between the rooms of the agent's turn. `session` runs the turn, `step` asks the model once,
// `request` makes what the model is sent, and later rooms join at the places named here. The run gets
// them as one object (`TurnStages`), so that a test hands in small ones.

/** The agent definition that `setupAgent` makes. */
export type Agent = {
  name: string
  /** By the names that the model calls them by. */
  agentTools: Readonly<Record<string, ModelTool>>
  getTools: () => ModelTool[]
  /** The system prompt as it reads now. A session that began with another is told everything anew. */
  systemPrompt?: () => string
  /** What a session's history begins with when it is told everything anew. */
  getMessages: (of: OfSession & { model: AIGatewayModel }) => Promise<SessionMessage[]>
}

/** A text that goes out with one request: `turn`, `correction`, `output-limit`, `budget`, `rollover`. */
export type RequestNote = DataParts['requestNote']

export type PrepareMessages = (
  given: OfSession & {
    agent: Agent
    model: AIGatewayModel
    /** A question asked beside the session: nothing is recorded. */
    readOnly: boolean
    signal: AbortSignal
    /** What the step itself has to say to the model, after the history. */
    notes?: readonly RequestNote[]
    /** Absent for a question asked beside the session. */
    summarize?: Summarize
  },
) => Promise<Result<PreparedMessages>>

export type PreparedMessages = {
  messages: ModelMessage[]
  /** Made as the history was read, so that the reply stands after all that the request tells and before whatever comes later. */
  replyId: MessageId
  /** The stored messages that the request was made from: one that reaches the session with its id here was heard already. */
  heard: ReadonlySet<MessageId>
  /**
   * The notes to keep. The step writes them as the first parts of its reply, so that later requests can
   * tell them again in the same place, just before that reply.
   */
  notesToRecord: readonly RequestNote[]
  /** Digests of the media that the request carries, the newest last, and of those left out after a refusal. */
  media?: { sent: readonly string[]; leftOut: readonly string[] }
}

export type Summary = { summary: string; usage: NonNullable<DataParts['contextRollover']['summaryUsage']> }
/** Asks the model to sum the conversation up, as the request would be sent; nothing when it could not. */
export type Summarize = (messages: ModelMessage[]) => Promise<Summary | undefined>

export type MakeTurnRequest = (
  given: OfSession & {
    aiSDKModel: ModelClient
    /** A question asked beside the session, on its cached prefix. */
    aside?: boolean
    effort?: string
    model: AIGatewayModel
    tools: readonly ModelTool[]
  },
) => Promise<TurnRequest>

/** The half of a request that is not messages. */
export type TurnRequest = {
  headers: Record<string, string>
  /** Only where the provider runs searches of its own: the names of the app's tools among `tools`. */
  ownToolNames?: ReadonlySet<string>
  providerOptions: NonNullable<Parameters<ModelClient['doStream']>[0]['providerOptions']>
  /** Definitions alone: the session runs the calls. */
  tools: ToolSet
}

/** Everything that a session's run asks of the other rooms. */
export type TurnStages = {
  agent: Agent
  prepareModelMessages: PrepareMessages
  turnRequest: MakeTurnRequest
  /** Whether the turn takes another step, once the last one's calls are done (`shouldContinueAfterHandingOff`). */
  shouldContinue: (given: { messages: readonly SessionMessage[] }) => Promise<boolean>
  /** Judges a finished reply, at most once a turn; a text gives the turn one more step that carries it. */
  endOfTurnNote?: (given: OfSession & { messages: readonly SessionMessage[] }) => Promise<string | undefined>
  hooks?: readonly TurnHook[]
  /** A message reached a session at work: commands that merely wait end their wait. */
  messageArrived?: (sessionId: SessionId) => void
  /** Follows each request to the model, for the log of model requests. */
  telemetry?: (of: OfSession & { model: AIGatewayModel }) => ModelTelemetry
}

export type ModelTelemetry = NonNullable<Parameters<typeof streamText>[0]['telemetry']>

/**
 * How the request is held to the model's window; `prepareModelMessages` calls it and sends the history
 * whole without it.
 */
export type WindowFitting = {
  /** Before the history is read: settles whether the last reset of the window holds for this model. */
  decide: (given: OfSession & { model: AIGatewayModel; readOnly: boolean }) => Promise<void>
  /**
   * The converted messages shaped to the model, with the notes that go with them; `cut` where the history was cut for
   * room: the request is then made anew from the records.
   */
  fit: (given: FittingInput) => Promise<FittedMessages | 'cut'>
}
export type FittingInput = OfSession & {
  /** As stored, from the reset in force on. */
  history: readonly SessionMessage[]
  /** The whole of it, also what is no longer sent. */
  past: readonly SessionMessage[]
  /** The message after which it was last cut, where that holds for the model. */
  boundary?: SessionMessage | undefined
  /** Converts a history, with all its notes. */
  convert: (history: readonly SessionMessage[]) => Promise<ModelMessage[]>
  model: AIGatewayModel
  readOnly: boolean
  signal: AbortSignal
  summarize?: Summarize
}
export type FittedMessages = {
  messages: ModelMessage[]
  /** Told after the history and before the step's own notes. */
  notes: readonly RequestNote[]
  /** Goes to the very end, after the cache markers: it changes with every request. */
  closing?: RequestNote
  media?: PreparedMessages['media']
}

/** A message that is being built, as the makers of its context parts see it. */
export type NewTurn = OfSession & {
  createdAt: Date
  /** The model that is to answer, where the catalogue knows it. */
  model?: AIGatewayModel
  modelURI: string
  /** The session's messages so far. */
  history: readonly SessionMessage[]
  viewing?: ViewContext
  prompt: string
  /** The chat says it to its task: the person wrote nothing. */
  fromChat?: DataParts['fromChat']
}

/**
 * Makes what the agent is to know anew with a message: changed folders, apps, memory. It answers nothing
 * where nothing changed. The list of all makers is `messages/context-parts.ts`; each room adds its own there.
 */
export type ContextPartMaker = (turn: NewTurn) => Promise<readonly NotePart[]> | readonly NotePart[]

/** Finds the chat a name from its first message. Nobody waits for it. */
export const nameOfNewChat = joint<(chat: NewChat) => Promise<void>>('nameOfNewChat', async () => {})
export type NewChat = OfSession & { message: SessionMessage; model: AIGatewayModel }
