/*
 * Checks how a sent prompt is shown before its message is stored, and when a stored message takes
 * its place. Sessions from the fixture play the stored side, one with older messages and one that
 * starts now.
 */
import { expect, test } from 'vitest'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { openerOf } from '@tesselwick/workspace/lib/transcript/turns/opener.ts'
import { createSession, transcriptOf } from '@tesselwick/workspace/lib/transcript/transcript.fixture.ts'
import { pendingPrompt, unsettledPrompts } from './pending-prompts.ts'

test('attachments appear above a new message from the start, but cannot be opened yet', () => {
  const files = [{ filename: 'a.txt', path: '/home/ann/a.txt' }]
  const sent = pendingPrompt({ messages: [], sent: { files, prompt: 'Read it' }, sessionId: StoreId.newSessionId() })
  expect(openerOf(sent!.message)).toMatchObject({ files: [{ agentPath: '', filename: 'a.txt' }], text: { text: 'Read it' } })
})

test('each stored message replaces one prompt that was sent before it', () => {
  const old = createSession()
  old.user('go')
  const { sessionId } = old
  const now = createSession(sessionId, Date.now())
  // Leaves out the old message, so that the prompts haven't seen it and only its time can rule it
  // out.
  const before = transcriptOf(old.messages.slice(1))
  const send = (prompt: string) => pendingPrompt({ messages: before, sent: { prompt }, sessionId })!
  const pending = [send('go'), send(' go\n')]

  // The old message arrived with a page of older turns, after the new one was sent.
  expect(unsettledPrompts(pending, old.transcript())).toEqual(pending)
  // Spaces at the ends don't count, so both prompts match. The first takes this message and the
  // second goes on waiting.
  now.user('go ')
  expect(unsettledPrompts(pending, [...old.transcript(), ...now.transcript()])).toEqual([pending[1]])
  now.user('go')
  expect(unsettledPrompts(pending, now.transcript())).toEqual([])

  // Same words and a fitting time, but another session, so nothing is settled.
  const elsewhere = createSession(StoreId.newSessionId(), Date.now())
  elsewhere.user('go')
  expect(unsettledPrompts(pending, elsewhere.transcript())).toEqual(pending)
  expect(pendingPrompt({ messages: [], sent: { prompt: ' \n' }, sessionId })).toBeUndefined()
})
