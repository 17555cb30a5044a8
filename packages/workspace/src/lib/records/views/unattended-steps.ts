import { idCreatedAt } from '../../ids/mint.ts'
import type { SessionId } from '../../ids/store-id.ts'
import type { SessionMessage } from '../../session-message/message.ts'
import { isTypedByUser } from '../../session-message/predicates.ts'
import type { FoldedChat, FoldedSession } from '../fold/folded-chat.ts'

/** How many steps agents have taken since the person last did something in their chat. */
export type UnattendedSteps = {
  /** Those of the session itself. */
  own: number
  /** For a task: those of all tasks of its chat. */
  ofTasks?: number
}

/** Counts what is stored, so neither a restart nor news that wakes an agent begins a new count. */
export function unattendedSteps({ sessions }: FoldedChat, sessionId: SessionId): UnattendedSteps {
  let since = 0
  for (const session of sessions) since = lastActIn(session, since)
  const stepsOf = ({ messages }: FoldedSession) => {
    const before = messages.findLastIndex(({ id }) => idCreatedAt(id) < since)
    return messages.slice(before + 1).filter(isStep).length
  }
  const session = sessions.find(({ id }) => id === sessionId)
  if (!session) return { own: 0 }
  const own = stepsOf(session)
  if (!session.parent) return { own }
  return { own, ofTasks: sessions.reduce((steps, each) => steps + (each.parent ? stepsOf(each) : 0), 0) }
}

/** Returns when the person last did something in the session, or `since` if that is later. */
function lastActIn({ answers = [], messages, settings }: FoldedSession, since: number): number {
  const given = answers.flatMap(({ at, given: { kind } }) => (kind === 'stopped' ? [] : [at.getTime()]))
  const latest = Math.max(since, settings.askedAgain ? idCreatedAt(settings.askedAgain.value) : 0, ...given)
  const message = messages.findLast((each) => idCreatedAt(each.id) < latest || isAct(each))
  return message ? Math.max(latest, idCreatedAt(message.id)) : latest
}

/** Whether the person wrote the message, or it tells of a card or a sign-in that they completed. */
const isAct = (message: SessionMessage) =>
  message.role === 'user' && (isTypedByUser(message) || message.parts.some(({ type }) => ANSWERS.has(type)))
const ANSWERS: ReadonlySet<string> = new Set(['data-appEvent', 'data-permissionAnswer', 'data-questionAnswer', 'data-signedIn'])

/** Failed attempts don't count: their calls never run, and a turn makes only a few of them. */
const isStep = ({ metadata, role }: SessionMessage) => role === 'assistant' && !metadata.synthetic && !metadata.error
