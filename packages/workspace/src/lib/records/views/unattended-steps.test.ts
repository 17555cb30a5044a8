/*
 * Checks how `unattendedSteps` counts replies in a chat with two tasks. One story is built step by
 * step, and the counts are read again after each act by the person, so every expectation depends
 * on the messages added before it.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { StoreId } from '../../ids/store-id.ts'
import type { DataPart } from '../../session-message/part.ts'
import type { SessionMessage } from '../../session-message/message.ts'
import type { FoldedSession } from '../fold/folded-chat.ts'
import { unattendedSteps } from './unattended-steps.ts'

function session(parent?: FoldedSession) {
  const id = StoreId.newSessionId()
  const messages: SessionMessage[] = []
  const add = (role: SessionMessage['role'], type?: DataPart['type'], metadata = {}) => {
    const parts = type ? [{ type, data: {} } as unknown as DataPart] : []
    messages.push({ id: StoreId.newMessageId(), role, metadata: { createdAt: new Date(), sessionId: id, ...metadata }, parts })
  }
  const folded = { id, messages, settings: {}, ...(parent && { parent: parent.id }) } as unknown as FoldedSession
  return { add, folded }
}

test('steps count from when the person last did something anywhere in the chat, and those of its tasks together', async () => {
  const chat = session()
  const [one, other] = [session(chat.folded), session(chat.folded)]
  const sessions = [chat, one, other].map(({ folded }) => folded)
  const count = ({ folded }: typeof chat) => unattendedSteps({ sessions }, folded.id)
  // The pauses keep the time of this act apart from those of the messages around it.
  const act = async (work: () => void) => {
    await pause(2)
    work()
    await pause(2)
  }
  chat.add('user')
  chat.add('assistant')
  one.add('user', 'data-fromChat')
  for (const each of [one, one, other]) each.add('assistant')
  one.add('assistant', undefined, { error: { kind: 'api-call', message: 'Busy' } })
  chat.add('user', 'data-taskEvent')
  chat.add('assistant')
  // Neither the task event nor the chat's message to its task restarts the count, and the failed
  // reply isn't counted: 2 in `one` plus 1 in `other` make 3.
  expect([chat, one, other].map(count)).toEqual([{ own: 2 }, { own: 2, ofTasks: 3 }, { own: 1, ofTasks: 3 }])

  await act(() => other.add('user', 'data-permissionAnswer'))
  other.add('assistant')
  expect([chat, one, other].map(count)).toEqual([{ own: 0 }, { own: 0, ofTasks: 1 }, { own: 1, ofTasks: 1 }])

  // With `at` at the epoch, only the newly made message id can move the start past the last reply.
  await act(() => Object.assign(chat.folded.settings, { askedAgain: { at: new Date(0), value: StoreId.newMessageId() } }))
  expect(count(other)).toEqual({ own: 0, ofTasks: 0 })
})
