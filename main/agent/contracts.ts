import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { joint } from '@tesselwick/shared/joint.ts'
import type { Result } from '@tesselwick/shared/result.ts'
import type { MessageId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { ViewContext } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { SessionMessagePart, ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import type { ModelMessage, streamText, ToolSet } from 'ai'
import type { OfSession, TurnHook } from '../base/turns/turn-hook.ts'
import type { NotePart } from '../base/turns/session-notes.ts'
import type { ModelTool } from '../agent-tools/model-tools/model-tool.ts'
import type { ModelClient } from '../providers/clients/client-maker.ts'

// The interfaces between the rooms of an agent's turn. `session` runs the turn, `step` sends a request to the model, and `request` builds
// that request. Other rooms join in at the places named here. The run gets them all as one object, `TurnStages`, so that tests can pass
// simple ones.

/** Made by `setupAgent`. */
export type Agent = {
  name: string
  /** By the names that the model uses. */
  agentTools: Readonly<Record<string, ModelTool>>
  getTools: () => ModelTool[]
  /** Returns the current system prompt. A session that began with another one gets a new baseline. */
  systemPrompt?: () => string
  /** Returns the messages that start a session's history whenever it gets a new baseline. */
  getMessages: (of: OfSession & { model: AIGatewayModel }) => Promise<SessionMessage[]>
}

/** A text that is sent with one request. Its kinds are `turn`, `correction`, `output-limit`, `budget` and `rollover`. */
export type RequestNote = DataParts['requestNote']

export type PrepareMessages = (
  given: OfSession & {
    agent: Agent
    model: AIGatewayModel
    /** Set for a question that is asked beside the session, of which nothing is recorded. */
    readOnly: boolean
    signal: AbortSignal
    /** Notes from the step itself, placed after the history. */
    notes?: readonly RequestNote[]
    /** Absent for a question that is asked beside the session. */
    summarize?: Summarize
  },
) => Promise<Result<PreparedMessages>>

export type PreparedMessages = {
  messages: ModelMessage[]
  /** Created when the history was read, so that the reply is sorted after everything in the request and before anything later. */
  replyId: MessageId
  /** The ids of the stored messages in the request. If one of them reaches the session later, it has been heard already. */
  heard: ReadonlySet<MessageId>
  /**
   * The notes to store. The step writes them as the first parts of its reply, so that later requests can repeat them in the same place,
   * just before that reply.
   */
  notesToRecord: readonly RequestNote[]
  /**
   * Digests of the media in the request, the newest last, and of those left out after a refusal. `untried`: those sent that this model, on
   * this connection, hasn't accepted yet.
   */
  media?: { sent: readonly string[]; leftOut: readonly string[]; untried: readonly string[] }
}

export type Summary = { summary: string; usage: NonNullable<DataParts['contextRollover']['summaryUsage']> }
/**
 * Asks the model to summarize the conversation, given as it would be sent. Throws if the request fails. `isShort`: asked twice, the model
 * wrote too little to continue from.
 */
export type Summarize = (messages: ModelMessage[]) => Promise<Summary & { isShort?: boolean }>

export type MakeTurnRequest = (
  given: OfSession & {
    aiSDKModel: ModelClient
    /** Set for a question that is asked beside the session and reuses its cached prefix. */
    aside?: boolean
    effort?: string
    model: AIGatewayModel
    tools: readonly ModelTool[]
  },
) => Promise<TurnRequest>

/** Everything in a request except its messages. */
export type TurnRequest = {
  headers: Record<string, string>
  /** The names of the app's own tools among `tools`. Set only if the provider runs searches itself. */
  ownToolNames?: ReadonlySet<string>
  providerOptions: NonNullable<Parameters<ModelClient['doStream']>[0]['providerOptions']>
  /** Only definitions, because the session runs the calls. */
  tools: ToolSet
}

/** What a session's run needs from other rooms. */
export type TurnStages = {
  agent: Agent
  prepareModelMessages: PrepareMessages
  turnRequest: MakeTurnRequest
  /** Whether the turn takes another step after the last one's calls are done. See `shouldContinueAfterHandingOff`. */
  shouldContinue: (given: { messages: readonly SessionMessage[] }) => Promise<boolean>
  /** Whether a reply, or one of its calls that hasn't run yet, has to wait until the person has answered a card of that reply. */
  waitsForPerson?: (reply: readonly SessionMessagePart[], call?: ToolPart) => boolean
  /** Checks a finished reply, at most once a turn. If it returns a text, the turn takes one more step with that text. */
  endOfTurnNote?: (given: OfSession & { messages: readonly SessionMessage[] }) => Promise<string | undefined>
  hooks?: readonly TurnHook[]
  /** Called when a message reaches a session during a turn, so that waiting commands can stop waiting. */
  messageArrived?: (sessionId: SessionId) => void
  /** Follows each request to the model for the log of requests. */
  telemetry?: (of: OfSession & { model: AIGatewayModel }) => ModelTelemetry
}

export type ModelTelemetry = NonNullable<Parameters<typeof streamText>[0]['telemetry']>

/** Fits a request into the model's context window. `prepareModelMessages` calls it; without it, the whole history is sent. */
export type WindowFitting = {
  /** Called before the history is read. Decides whether the last cut of the window still applies to this model. */
  decide: (given: OfSession & { model: AIGatewayModel; readOnly: boolean }) => Promise<void>
  /**
   * Returns the converted messages fitted to the model, with their notes. Returns `cut` if the history had to be cut, in which case the
   * request must be rebuilt from the records. Throws if a cut is due but can't be summarized, or if no cut would make the request fit.
   */
  fit: (given: FittingInput) => Promise<FittedMessages | 'cut'>
}
export type FittingInput = OfSession & {
  /** The stored messages since the last cut that applies. */
  history: readonly SessionMessage[]
  /** The whole history, including what is no longer sent. */
  past: readonly SessionMessage[]
  /** The message after which the history was last cut, if that cut applies to the model. */
  boundary?: SessionMessage | undefined
  /** Converts a history to model messages, with all its notes. */
  convert: (history: readonly SessionMessage[]) => Promise<ModelMessage[]>
  model: AIGatewayModel
  readOnly: boolean
  signal: AbortSignal
  summarize?: Summarize
  /** Whether the history was just cut for this request. */
  wasCut?: boolean
}
export type FittedMessages = {
  messages: ModelMessage[]
  /** Placed after the history and before the step's own notes. */
  notes: readonly RequestNote[]
  /** Placed at the very end, after the cache markers, because it changes with every request. */
  closing?: RequestNote
  media?: PreparedMessages['media']
}

/** A message that is being built, as `ContextPartMaker`s see it. */
export type NewTurn = OfSession & {
  createdAt: Date
  /** The model that will answer, if the catalogue knows it. */
  model?: AIGatewayModel
  modelURI: string
  /** The session's messages so far. */
  history: readonly SessionMessage[]
  viewing?: ViewContext
  prompt: string
  /** Set when the chat sends the message to its task and the person wrote nothing. */
  fromChat?: DataParts['fromChat']
}

/**
 * Returns what to tell the agent with a message because it changed, such as folders, apps or memory. Returns nothing if nothing changed.
 * Each room adds its makers to the list in `messages/context-parts.ts`.
 */
export type ContextPartMaker = (turn: NewTurn) => Promise<readonly NotePart[]> | readonly NotePart[]

/** Finds a name for a chat from its first message. Callers don't wait for it. */
export const nameOfNewChat = joint<(chat: NewChat) => Promise<void>>('nameOfNewChat', async () => {})
export type NewChat = OfSession & { message: SessionMessage; model: AIGatewayModel }
