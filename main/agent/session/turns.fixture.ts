/*
 * Builds a working workspace on disk for tests and benchmarks of agent turns, with a provider
 * started by the caller behind it. `openTurns` makes the folders, starts the actor with small
 * default stages, waits until it serves, and then takes or makes a chat and fetches the models.
 * The returned object drives that chat: `say` and `tell` store a message before they send it to
 * the actor, `rest` waits for the sessions to end, and `close` must come last, because it reports
 * the errors collected on the way.
 */
import { mkdirSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { AIProviderConfigIdSchema, type AIProviderConfig } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { ok, unwrap } from '@tesselwick/shared/result.ts'
import type { ToolContract } from '@tesselwick/workspace/lib/agent-tools/tool-contract.ts'
import { chatAgents } from '@tesselwick/workspace/lib/chats/chat-agents.ts'
import { loadChatIndex } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { ensureChat } from '@tesselwick/workspace/lib/chats/making.ts'
import { newMessageIn } from '@tesselwick/workspace/lib/chats/new-ids.ts'
import { installWorkspaceHost } from '@tesselwick/workspace/lib/host.ts'
import { PRIVATE_FOLDER_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import { convertToModelMessages, jsonSchema, type ToolSet } from 'ai'
import { z } from 'zod'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import type { ModelTool } from '../../agent-tools/model-tools/model-tool.ts'
import { publisher } from '../../base/publisher.ts'
import { isExpectedNetworkError } from '../../base/expected-network-error.ts'
import { openNoticesStore } from '../../notices/store.ts'
import { fetchModelsForProvider } from '../../providers/model-lists/fetch-models.ts'
import { createAIGatewayApp } from '../../providers/proxy/gateway-app.ts'
import type { Agent, PrepareMessages, TurnStages } from '../contracts.ts'
import { runningAgents } from './running-workspace.ts'
import { createWorkspaceActor, REQUIRED_PATHS, type WorkspaceActorInput } from './workspace-actor.ts'

/** A tool as the run sees it. The test provides `execute`. */
export type SmallTool = Pick<ToolContract, 'execute' | 'readOnly'> & { timeoutMs?: number }

/**
 * Misses on every read and drops every write. It is used only when the workspace's config carries
 * no model cache.
 */
const NO_CACHE = { read: () => undefined, write: () => {} }
const InputSchema = z.object({ name: z.string() })

/** Creates an agent with the test's tools. Each can be called with a `name`. */
function agentWith(tools: Record<string, SmallTool>): Agent {
  // Turns the plain number into the function that the run calls: `timeoutMs: 50` becomes `() =>
  // 50`, and a tool without one gets a minute. The key doubles as the tool's name.
  const agentTools = Object.fromEntries(
    Object.entries(tools).map(([name, { timeoutMs = 60_000, ...tool }]) => [name, { name, ...tool, timeoutMs: () => timeoutMs }]),
  ) as unknown as Record<string, ModelTool>
  return { name: 'tester', agentTools, getMessages: async () => [], getTools: () => Object.values(agentTools) }
}

/** Returns the history as it is, followed by the step's notes. */
export const prepareModelMessages: PrepareMessages = async ({ chatId, notes = [], sessionId }) => {
  const history = unwrap(await ChatReads.modelHistory({ chatId, sessionId }))
  const replyId = newMessageIn(chatId)
  // Failed messages are kept from the model but still count as heard. With three messages, one of
  // them failed, two are converted and three ids go into `heard`.
  const told = history.filter(({ metadata }) => !metadata.error)
  const messages = await convertToModelMessages(SessionMessage.toUIMessages(told), { ignoreIncompleteToolCalls: true })
  return ok({
    messages: [...messages, ...notes.map(({ text }) => ({ role: 'user' as const, content: `<note>${text}</note>` }))],
    heard: new Set(history.map(({ id }) => id)),
    notesToRecord: notes,
    replyId,
  })
}

export type TurnsOptions = {
  tools?: Record<string, SmallTool>
  /**
   * Replaces the defaults stage by stage. A stage that is left out keeps the small version built
   * below.
   */
  stages?: Partial<TurnStages>
  /**
   * Merged over the fixture's short limits, so `{ baseLLMRetryDelayMs: 50 }` still leaves the
   * chunk timeout at 5000 ms.
   */
  limits?: WorkspaceActorInput['limits']
  /** Used instead of a connection to the test's provider. */
  connection?: AIProviderConfig
  /** Opens the workspace in this folder again, on the same computer. */
  again?: { root: string; deviceId: string; of: OfSession }
}

/** Opens a whole workspace with one chat, whose agent sends its requests to the test's provider through the app's own server. */
export async function openTurns<Provider extends { address: string; stop: () => Promise<void> }>(
  provider: Provider,
  { again, connection: given, limits, stages, tools = {} }: TurnsOptions = {},
) {
  // Database, notices and workspace folder all hang off this one root, so passing the earlier root
  // brings back the same stored data. Without it, each call gets a fresh temporary folder.
  const root = again?.root ?? mkdtempSync(path.join(tmpdir(), 'turns-'))
  const place = (name: string) => path.join(root, name)
  openNoticesStore(place('notices'))
  mkdirSync(path.join(place('workspace'), PRIVATE_FOLDER_NAME), { recursive: true })
  const deviceId = again?.deviceId ?? newDeviceId()
  const connection: AIProviderConfig = given ?? {
    id: AIProviderConfigIdSchema.parse('tests'),
    type: 'openai-compatible',
    apiKey: 'key',
    baseURL: `${provider.address}/v1`,
    cacheIdentifier: 'tests',
  }
  // Held in memory and shared by the actor and the model fetch below, so both see the same lists.
  // It starts empty even when a workspace is opened again.
  const lists = new Map<string, AIGatewayModel[]>()
  const errors: unknown[] = []
  installWorkspaceHost({ publisher, captureException: (error) => void errors.push(error) })
  const definitions: ToolSet = Object.fromEntries(
    Object.keys(tools).map((name) => [
      name,
      {
        description: name,
        inputSchema: jsonSchema(z.toJSONSchema(InputSchema) as object, {
          // `jsonSchema` only describes the input to the model and checks nothing by itself. This
          // makes a call without a string `name` fail before it reaches the tool.
          validate: (value) => {
            const parsed = InputSchema.safeParse(value)
            return parsed.success ? { success: true, value: parsed.data } : { success: false, error: parsed.error }
          },
        }),
      },
    ]),
  )
  chatAgents.from(runningAgents).give()
  // The cast at the end turns off type checking here, so a field added to `WorkspaceActorInput`
  // has to be added by hand. The required paths are spread first, so the named fields after them
  // win if both set the same key.
  const actor = createWorkspaceActor({
    ...Object.fromEntries(REQUIRED_PATHS.map((name) => [name, place(name)])),
    aiGatewayApp: createAIGatewayApp(),
    appVersion: '2.0.0',
    captureException: (error: unknown) => void errors.push(error),
    deviceId,
    getAIProviderConfigs: () => [connection],
    limits: { baseLLMRetryDelayMs: 1, llmRequestChunkTimeoutMs: 5000, ...limits },
    modelCache: { read: (id: string) => lists.get(id), write: (id: string, models: AIGatewayModel[]) => void lists.set(id, models) },
    rootDir: place('workspace'),
    stages: {
      agent: agentWith(tools),
      prepareModelMessages,
      // Takes another step only if the last message holds a tool part. A reply of plain text ends
      // the turn, and so does an empty list.
      shouldContinue: async ({ messages }: { messages: readonly SessionMessage[] }) =>
        messages.at(-1)?.parts.some(({ type }) => type.startsWith('tool-')) ?? false,
      // These definitions carry no `execute`. The model learns the names and inputs here, while
      // the functions sit in the agent's tools under the same names, so both must be built from
      // the same `tools`.
      turnRequest: async () => ({ headers: {}, providerOptions: {}, tools: definitions }),
      ...stages,
    },
    workspaceDbFile: place('workspace.db'),
  } as unknown as WorkspaceActorInput)
  await actor.serving
  await loadChatIndex()
  // A reopened workspace goes on in its earlier chat and session, so a test can look at what was
  // left there.
  const of = again?.of ?? (await newChat())
  const { chatId, sessionId } = of
  const { captureException, modelCache } = actor.workspaceConfig
  // The first two models of the connection's list. A test that uses `otherModel` needs a provider
  // that lists at least two.
  const [model, otherModel] = unwrap(await fetchModelsForProvider(connection, { captureException, modelCache: modelCache ?? NO_CACHE }))

  return {
    ...of,
    actor,
    errors,
    model,
    otherModel,
    provider,
    root,
    /** Writes a message from the person, and passes it to the agent. */
    async say(text: string, { interrupt = false }: { interrupt?: boolean } = {}) {
      const message = userMessage(of, text)
      unwrap(await ChatWrites.saveMessageWithParts(message, chatId))
      // `saved: true` says that the message is already stored, so the write above has to finish
      // first.
      actor.send({ type: 'addMessage', id: chatId, sessionId, message, model, saved: true, interrupt })
      return message
    },
    /** Tells the agent that a background command has ended. */
    async tell(data: DataParts['jobEvent']) {
      // Borrows the ids and times of a person's message and swaps its text part for the event. The
      // part's metadata is kept because its `messageId` must match the message.
      const { parts, ...message } = userMessage(of, '')
      const news: SessionMessage = { ...message, parts: [{ type: 'data-jobEvent', data, metadata: parts[0].metadata }] }
      unwrap(await ChatWrites.saveMessageWithParts(news, chatId))
      actor.send({ type: 'addMessage', id: chatId, sessionId, message: news, model, saved: true })
    },
    runAgain: (on: AIGatewayModel) => actor.send({ type: 'runSession', id: chatId, model: on, sessionId }),
    // Only sends the request and doesn't wait. Call `rest` afterwards before looking at the
    // outcome.
    stop: () => actor.send({ type: 'stopSessions', id: chatId, notice: { by: 'person', wakesChat: true } }),
    /** Settles once nothing in the chat is running. */
    async rest() {
      // Looks every 2 ms and has no time limit of its own, so a session that never ends keeps this
      // waiting. If no session is listed at the first look, it returns at once.
      while (actor.sessionsOf(chatId).length) await new Promise((resolve) => setTimeout(resolve, 2))
    },
    transcript: async () => unwrap(await ChatReads.transcript({ ...of, live: false })),
    deviceId,
    /** Ends everything. Rejects if an error was reported that no test expected. */
    async close() {
      // The actor closes while the provider still runs, so requests in flight aren't cut off by a
      // missing server. Errors are checked last, to include those reported during closing. The
      // root folder stays, which lets `again` open it.
      await actor.close()
      await provider.stop()
      const unseen = errors.filter((error) => !isExpectedNetworkError(error))
      if (unseen.length) throw new AggregateError(unseen, `${unseen.length} errors were reported: ${unseen.join('; ')}`)
    },
  }
}

async function newChat(): Promise<OfSession> {
  const sessionId = StoreId.newSessionId()
  const { id: chatId } = await ensureChat({ firstWords: 'Hello', sessionId })
  return { chatId, sessionId }
}

export function userMessage({ chatId, sessionId }: Partial<OfSession> & Pick<OfSession, 'sessionId'>, text: string): SessionMessage {
  // Without a chat, as in the benchmark, the id comes from the store's general maker. The same id
  // goes into the part's `messageId`, which ties the two together.
  const id = chatId ? newMessageIn(chatId) : StoreId.newMessageId()
  const createdAt = new Date()
  // The part ends at the moment it is created, which fits its `done` state: a person's text is
  // never streamed.
  const metadata = { id: StoreId.newPartId(), createdAt, messageId: id, sessionId, endedAt: createdAt }
  return { id, role: 'user', metadata: { createdAt, sessionId }, parts: [{ type: 'text', text, state: 'done', metadata }] }
}
