import { baseURLWithDefault } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { joint } from '@tesselwick/shared/joint.ts'
import { resolveChat, sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { recordChanged } from '@tesselwick/workspace/lib/chats/record-changes.ts'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId, type MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { endedWithApp } from '@tesselwick/workspace/lib/session-message/broken-off.ts'
import { isConnectionFailure } from '@tesselwick/workspace/lib/session-message/error-words.ts'
import { isDeveloperNotePart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { opensTurn } from '@tesselwick/workspace/lib/transcript/turns/opener.ts'
import type { WorkspaceTopics } from '@tesselwick/workspace/lib/topics.ts'
import { z } from 'zod'
import { captureFor } from '../../base/capture-exception.ts'
import { logger } from '../../base/logger.ts'
import { publisher } from '../../base/publisher.ts'
import { createSettingsStore, type SettingsStore } from '../../base/settings-store.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { isWorking, type WorkspaceActorRef } from '../../base/turns/workspace-actor-ref.ts'
import type { WorkspaceConfig } from '../../base/workspace-config.ts'
import type { RunFollower } from '../session/start-run.ts'
import { modelURIFor, wakeModel } from '../wakes/wake-model.ts'

// Turns that the agent couldn't answer because the computer had no connection. Each runs again once when that is back, whether or not a window
// shows its chat, and even if the app ended while it was still trying.

/** Whether the computer has no connection at all. */
export const isComputerOffline = joint<() => boolean>('isComputerOffline', () => false)

/** An older failure belongs to something that the person has long moved on from. */
const MAX_FAILURE_AGE_MS = 30 * 60_000
const EXPIRY_CHECK_MS = 30_000

const TurnSchema = z.object({
  chatId: ChatIdSchema,
  sessionId: StoreId.SessionSchema,
  /** The failed reply, or whatever came last when the app ended. Missing while the turn is under way. */
  reply: StoreId.MessageSchema.optional(),
  failedAt: z.number(),
  /** Whether the computer has been offline since. Until then, only the server may have been out of reach. */
  wasOffline: z.boolean(),
})
type HeldUpTurn = z.infer<typeof TurnSchema>
const StoreSchema = z.object({ turns: z.array(TurnSchema).default([]).catch([]) })

let store: SettingsStore<z.infer<typeof StoreSchema>> | undefined
/** The failed replies whose turns are running again. */
const retried = new Map<ChatId, MessageId>()

const heldUpTurns = (): readonly HeldUpTurn[] => store?.get('turns') ?? []
const isRecent = ({ failedAt }: HeldUpTurn) => Date.now() - failedAt < MAX_FAILURE_AGE_MS

/** Replaces what is kept of a chat. */
function keep(chatId: ChatId, turn?: HeldUpTurn): void {
  if (!turn && !heldUpTurns().some((each) => each.chatId === chatId)) return
  store?.hold(({ turns }) => ({ turns: [...turns.filter((each) => each.chatId !== chatId), ...(turn ? [turn] : [])] }))
  recordChanged(chatId, 'agent')
}

/** Leaves a failed turn as it is. */
export const forgetHeldUpTurn = (chatId: ChatId): void => keep(chatId)

/** The failed reply of a chat whose turn waits for the connection, or runs again after that came back. */
export function heldUpTurnOf(chatId: ChatId): { reply: MessageId; state: 'offline' | 'trying-again' } | undefined {
  const turn = heldUpTurns().find((each) => each.chatId === chatId)
  if (turn?.reply && turn.wasOffline && isRecent(turn)) return { reply: turn.reply, state: 'offline' }
  const reply = retried.get(chatId)
  return reply && { reply, state: 'trying-again' }
}

/** Keeps the turns that fail without a connection, and runs them again. */
export const retryHeldUpTurns: RunFollower = ({ workspaceConfig, workspaceRef }) => {
  const capture = captureFor('held-up-turns')
  const title = 'the turns that wait for a connection'
  store = createSettingsStore({ folder: workspaceConfig.workspaceMachineDir, name: 'held-up-turns', schema: StoreSchema, title })

  const look = () => {
    const isOffline = isComputerOffline()()
    for (const turn of heldUpTurns()) {
      if (!isRecent(turn)) keep(turn.chatId)
      else if (isOffline && !turn.wasOffline) keep(turn.chatId, { ...turn, wasOffline: true })
      else if (!isOffline && turn.wasOffline) runAgain(turn, workspaceRef).catch(capture)
    }
    workspaceRef.liveChatIds().forEach(followTurn)
  }
  /** Keeps a turn for as long as it is under way without a connection. */
  const followTurn = (id: string) => {
    const chatId = id as ChatId
    const sessionId = sessionOfChat(chatId)
    if (!sessionId || !isWorking(workspaceRef, chatId, sessionId)) return
    const kept = heldUpTurns().find((each) => each.chatId === chatId)
    const isOffline = isComputerOffline()()
    if (isOffline === (kept !== undefined && !kept.reply)) return
    keep(chatId, isOffline ? { chatId, sessionId, failedAt: Date.now(), wasOffline: true } : undefined)
  }
  /** Finds out whether a turn that isn't under way any more still waits for its answer. */
  const settle = async (turn: HeldUpTurn) => {
    const last = await lastMessage(turn)
    if (isWorking(workspaceRef, turn.chatId, turn.sessionId)) return
    keep(turn.chatId, last && isUnanswered(last, workspaceConfig) ? { ...turn, reply: last.id } : undefined)
    look()
  }
  const ended = async ({ id: chatId, notice, sessionId }: WorkspaceTopics['session.done']) => {
    if (sessionId !== sessionOfChat(chatId)) return
    if (retried.delete(chatId)) recordChanged(chatId, 'agent')
    if (notice) keep(chatId)
    else await settle({ chatId, sessionId, failedAt: Date.now(), wasOffline: isComputerOffline()() })
  }
  const archived = async ({ chatId, sessionId }: HeldUpTurn) => {
    const session = await ChatReads.session({ chatId, sessionId })
    if (session.ok && session.value.archivedAt) keep(chatId)
  }
  const timer = setInterval(look, EXPIRY_CHECK_MS).unref()
  const stops = [
    publisher.subscribe('network.status.updated', look),
    publisher.subscribe('session.done', (done) => void ended(done).catch(capture)),
    publisher.subscribe('record.changed', ({ id, kind, live }) => {
      if (kind === 'agent') followTurn(id)
      const turn = kind === 'session' && !live && heldUpTurns().find(({ chatId }) => chatId === id)
      if (turn) archived(turn).catch(capture)
    }),
  ]
  for (const turn of heldUpTurns()) if (!turn.reply) settle(turn).catch(capture)
  look()
  return () => {
    clearInterval(timer)
    for (const stop of stops) stop()
    store = undefined
    retried.clear()
  }
}

/** Runs a turn again, unless the chat has gone on. It is forgotten first, so that it never runs twice. */
async function runAgain(turn: HeldUpTurn, workspaceRef: WorkspaceActorRef): Promise<void> {
  const { chatId, reply, sessionId } = turn
  if (!reply) return
  retried.set(chatId, reply)
  keep(chatId)
  const isWaiting = async () =>
    resolveChat(chatId) !== undefined && !isWorking(workspaceRef, chatId, sessionId) && (await lastMessage(turn))?.id === reply
  try {
    const model = (await isWaiting()) && (await wakeModel(await modelURIFor(turn)))
    if (model && retried.get(chatId) === reply && (await isWaiting())) {
      workspaceRef.send({ type: 'runSession', id: chatId, ifIdle: true, model, sessionId })
      return
    }
  } catch (error) {
    logger.info(`The model of a turn that waited for the connection can't be reached: ${String(error)}`)
  }
  retried.delete(chatId)
  recordChanged(chatId, 'agent')
}

/** The last message of a session, without the news that came after it. */
async function lastMessage(of: OfSession): Promise<SessionMessage | undefined> {
  const history = await ChatReads.history(of)
  return history.ok ? history.value.findLast((message) => message.role === 'assistant' || opensTurn(message)) : undefined
}

/** Whether only the lack of a connection, or the end of the app, can have kept the agent from going on after this message. */
function isUnanswered(message: SessionMessage, { getAIProviderConfigs }: Pick<WorkspaceConfig, 'getAIProviderConfigs'>): boolean {
  const { aiGatewayModel, error } = message.metadata
  if (!error) return message.role === 'user'
  // Work that the app's end has broken off may not be wanted any more.
  if (endedWithApp(message)) return message.parts.every(isDeveloperNotePart)
  if (!isConnectionFailure(error)) return false
  // A server on this computer needs no connection, so it must have another problem.
  const config = getAIProviderConfigs?.().find(({ id }) => id === aiGatewayModel?.params?.providerConfigId)
  return !config || !isOnThisComputer(baseURLWithDefault(config))
}

const isOnThisComputer = (url: string) =>
  URL.canParse(url) && /^(?:localhost|.*\.localhost|127\.[\d.]+|\[::1\]|0\.0\.0\.0)$/.test(new URL(url).hostname)
