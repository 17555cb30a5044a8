import { existsSync } from 'node:fs'
import path from 'node:path'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { chatDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { WORKSPACE_MACHINE_ENTRIES, workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { MessageId, SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { ChatRecords } from '@tesselwick/workspace/lib/records/write/chat-records.ts'
import { installChatRecords } from '@tesselwick/workspace/lib/records/write/this-chat-records.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { createActor } from 'xstate'
import { keepLatest } from '../../../src/shared/keep-latest.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { isWorking, type WorkspaceActorEvent, type WorkspaceActorRef } from '../../base/turns/workspace-actor-ref.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { workspaceServerLogic, type WorkspaceServerInput, type WorkspaceServerReport } from '../../providers/server/workspace-server.ts'
import type { TurnStages } from '../contracts.ts'
import type { AbortReason } from '../step/abort-reason.ts'
import { setRunningWorkspace } from './running-workspace.ts'
import { SessionActor, type Arrival, type SessionActorInput, type SessionDone } from './session-actor.ts'

/**
 * How long a step's reply may be silent. A server on the person's own computer may read a long chat for many minutes before its first word.
 * Dead connections end much sooner by themselves.
 */
const LLM_REQUEST_CHUNK_TIMEOUT_MS = 20 * 60_000
const BASE_LLM_RETRY_DELAY_MS = 1000
/** For how many sessions the last answered messages are remembered after a run. */
const MAX_REMEMBERED = 200

export type WorkspaceActorInput = Omit<WorkspaceConfig, 'chatsDir' | 'legacyTasksDir'> & {
  /** What every session's run is built from. */
  stages: TurnStages
  aiGatewayApp: WorkspaceServerInput['aiGatewayApp']
  setupBridge?: WorkspaceServerInput['setupBridge']
  /** Whether the workspace still has tasks from an earlier build, which kept them in a folder. */
  legacyTasks?: boolean
  /** Starts the part that controls the windows' browser tabs. */
  startWindowBrowser?: (given: { isDrivenByWorkingAgent: (chatId: string, sessionId?: string) => boolean }) => WindowBrowser
  /** Overrides the app's usual waits and limits. */
  limits?: Partial<Pick<SessionActorInput, 'baseLLMRetryDelayMs' | 'llmRequestChunkTimeoutMs' | 'maxStepCount'>>
}
type WindowBrowser = { registerTarget: (targetId: string) => void; stop: () => void }

export type WorkspaceActor = WorkspaceActorRef & {
  workspaceConfig: WorkspaceConfig
  /** Settles once the workspace's server listens, or rejects if it can't. */
  serving: Promise<void>
  /** Ends every run, with the app as the reason, and closes the records. */
  close(): Promise<void>
}

/**
 * Creates the object that manages an open workspace's agents. It holds the runs of the chats' sessions, at most one per session, and passes
 * on what the rest of the app asks of them. Made once per open workspace.
 */
export function createWorkspaceActor(input: WorkspaceActorInput): WorkspaceActor {
  const { aiGatewayApp, legacyTasks = false, limits, setupBridge, stages, startWindowBrowser, ...given } = input
  const workspaceConfig = checkedConfig(given, legacyTasks)
  const { appVersion, captureException, deviceId, rootDir, workspaceMachineDir } = workspaceConfig
  setWorkspaceConfig(workspaceConfig)
  const records = new ChatRecords({
    app: appVersion,
    device: deviceId as DeviceId,
    dirOf: chatDir,
    keepIn: path.join(workspaceMachineDir, WORKSPACE_MACHINE_ENTRIES.keptReplies),
    onError: (error) => captureException(error),
    workspaceRoot: rootDir,
  })
  installChatRecords(records)

  const sessionRefsByChatId = new Map<ChatId, SessionActor[]>()
  const chatsBeingTrashed = new Set<string>()
  let isClosing = false
  /** The messages that each session's last run answered, because one may be announced after that run has ended. */
  const heard = new Map<SessionId, readonly MessageId[]>()

  const start = (of: OfSession & Pick<SessionActorInput, 'model' | 'queuedMessages'>) => {
    if (isClosing) return
    const actor = new SessionActor({
      baseLLMRetryDelayMs: BASE_LLM_RETRY_DELAY_MS,
      llmRequestChunkTimeoutMs: LLM_REQUEST_CHUNK_TIMEOUT_MS,
      ...limits,
      ...of,
      stages,
      onDone: (done) => hasEnded(actor, done),
    })
    sessionRefsByChatId.set(of.chatId, [...(sessionRefsByChatId.get(of.chatId) ?? []), actor])
    actor.start()
  }

  const hasEnded = (actor: SessionActor, { actorId, chatId, leftOver, runAgain }: SessionDone) => {
    const left = (sessionRefsByChatId.get(chatId) ?? []).filter(({ id }) => id !== actorId)
    if (left.length) sessionRefsByChatId.set(chatId, left)
    else sessionRefsByChatId.delete(chatId)
    keepLatest(heard, actor.sessionId, actor.heard, MAX_REMEMBERED)
    const queuedMessages = leftOver.filter(({ message }) => !actor.heard.includes(message.id))
    const model = queuedMessages.at(-1)?.model ?? runAgain
    if (!model || chatsBeingTrashed.has(chatId)) return
    start({ chatId, model, queuedMessages, sessionId: actor.sessionId })
  }

  const deliver = ({ chatId, sessionId }: OfSession, arrival: Arrival & { interrupt?: boolean }) => {
    if (chatsBeingTrashed.has(chatId)) return
    const live = findLiveSessionRef(sessionRefsByChatId, { chatId, sessionId })
    if (live) live.take(arrival)
    else if (!heard.get(sessionId)?.includes(arrival.message.id)) {
      start({ chatId, sessionId, model: arrival.model, queuedMessages: [arrival] })
    }
  }

  const stop = ({ id, notice, reason, sessionId }: Omit<Extract<WorkspaceActorEvent, { type: 'stopSessions' }>, 'type'>) => {
    const chatId = id as ChatId
    const abortReason: AbortReason = reason === 'chat' ? 'agent' : notice.by
    for (const actor of sessionRefsByChatId.get(chatId) ?? []) {
      if (sessionId && actor.sessionId !== sessionId) continue
      actor.stop(notice, abortReason)
    }
  }

  const ref: WorkspaceActorRef = {
    send(sent) {
      const event = sent as WorkspaceActorEvent<SessionMessage, AIGatewayModel>
      switch (event.type) {
        case 'addMessage':
        case 'createSession': {
          const { message, model } = event
          const arrival = event.type === 'addMessage' ? { saved: event.saved, interrupt: event.interrupt } : { saved: false }
          return deliver(sessionNamedBy(event), { message, model, ...arrival })
        }
        case 'runSession': {
          const of = sessionNamedBy(event)
          if (chatsBeingTrashed.has(of.chatId)) return undefined
          const live = findLiveSessionRef(sessionRefsByChatId, of)
          if (!live) return start({ ...of, model: event.model, queuedMessages: [] })
          return event.ifIdle ? undefined : live.requestRun(event.model)
        }
        case 'stopSessions':
          return stop(event)
        case 'registerBrowserTarget':
          return windowBrowser?.registerTarget(event.targetId)
        case 'prepareToTrashChat':
          chatsBeingTrashed.add(event.id)
          return stop({ id: event.id, notice: { by: 'person', wakesChat: false } })
        case 'removeChatBeingTrashed':
          return void chatsBeingTrashed.delete(event.id)
        default: {
          const { type } = event as { type: string }
          const data = { event: type, machine: 'workspace', state: 'open' }
          return captureException(new Error(`Unhandled event '${type}' in state machine 'workspace'`), { data })
        }
      }
    },
    sessionsOf: (chatId) =>
      (sessionRefsByChatId.get(chatId as ChatId) ?? []).map(({ sessionId, tags }) => ({
        sessionId,
        active: tags.includes('alive'),
        working: tags.includes('working'),
        tags: tags.toSorted(),
      })),
    liveChatIds: () => Array.from(sessionRefsByChatId.keys()),
    isBeingTrashed: (chatId) => chatsBeingTrashed.has(chatId),
    turnToWaitingMessage: (id, sessionId) =>
      findLiveSessionRef(sessionRefsByChatId, sessionNamedBy({ id, sessionId }))?.turnToWaitingMessage() ?? false,
  }
  setRunningWorkspace(ref)

  const windowBrowser = startWindowBrowser?.({ isDrivenByWorkingAgent: (chatId, sessionId) => isWorking(ref, chatId, sessionId) })
  const serving = Promise.withResolvers<void>()
  const reportServer = (report: WorkspaceServerReport) => {
    if (report.type === 'workspaceServer.started') return serving.resolve()
    captureException(report.error)
    return serving.reject(report.error)
  }
  // Callers that need the server await it and get the error. Others may ignore it.
  serving.promise.catch(() => {})
  const server = createActor(workspaceServerLogic, {
    input: { aiGatewayApp, parentRef: { send: reportServer as never }, setupBridge, workspaceConfig },
  }).start()

  return {
    ...ref,
    workspaceConfig,
    serving: serving.promise,
    async close() {
      const ended = Array.from(sessionRefsByChatId.values()).flatMap((actors) => actors.map((actor) => actor.ended))
      isClosing = true
      for (const id of sessionRefsByChatId.keys()) stop({ id, notice: { by: 'app', wakesChat: false } })
      await Promise.all(ended)
      windowBrowser?.stop()
      server.stop()
      await records.dispose()
      setRunningWorkspace(undefined)
    },
  }
}

/** Returns a session's current run, if there is one. */
function findLiveSessionRef(
  refs: ReadonlyMap<ChatId, readonly SessionActor[]>,
  { chatId, sessionId }: OfSession,
): SessionActor | undefined {
  return refs.get(chatId)?.find((actor) => actor.sessionId === sessionId && actor.tags.includes('alive'))
}

/** Returns how many sessions are in the middle of a turn. */
export const countRunningAgents = (workspaceRef: WorkspaceActorRef): number =>
  workspaceRef
    .liveChatIds()
    .flatMap((id) => workspaceRef.sessionsOf(id))
    .filter(({ working }) => working).length

const sessionNamedBy = ({ id, sessionId }: { id: string; sessionId: string }): OfSession => ({
  chatId: id as ChatId,
  sessionId: sessionId as SessionId,
})

/** A workspace can't open without these. */
export const REQUIRED_PATHS = [
  'pnpmBinPath',
  'registryDir',
  'runtimeDir',
  'systemSkillsDir',
  'userDataDir',
  'uvBinPath',
  'workFoldersDir',
  'workspaceMachineDir',
] as const
const OPTIONAL_PATHS = ['macHelperBinPath', 'mxcExecPath', 'outputDir', 'seatbeltHelperPath', 'uutilsDir', 'workspaceDbFile'] as const

/** Checks the paths by which programs are run and files written. A relative path would depend on the current folder, so it throws. */
function checkedConfig(given: Omit<WorkspaceConfig, 'chatsDir' | 'legacyTasksDir'>, legacyTasks: boolean): WorkspaceConfig {
  const { rootDir } = given
  if (!path.isAbsolute(rootDir) || !existsSync(rootDir)) throw new Error(`${rootDir} is no workspace folder`)
  for (const name of REQUIRED_PATHS) {
    if (typeof given[name] !== 'string' || !path.isAbsolute(given[name])) throw new Error(`${name} is not an absolute path`)
  }
  for (const name of OPTIONAL_PATHS) {
    if (given[name] !== undefined && !path.isAbsolute(given[name])) throw new Error(`${name} is not an absolute path`)
  }
  const { chatsDir } = workspaceLayout(rootDir)
  return { ...given, chatsDir, ...(legacyTasks && { legacyTasksDir: path.join(rootDir, 'tasks') }) }
}
