/*
 * Runs the first two makers of `CONTEXT_PARTS` on a history of one question and one reply, and
 * checks which parts they return as the minutes passed, the answering model and the history vary.
 */
import { listedModel } from '@tesselwick/ai-gateway/lib/model.fixture.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { expect, test } from 'vitest'
import { userMessage } from '../session/turns.fixture.ts'
import { CONTEXT_PARTS } from './context-parts.ts'

const sessionId = StoreId.newSessionId()
const [before, now] = [listedModel('gpt-5'), listedModel('gpt-6')]

test('the agent is told that the person came back after a while, and that another model is answering', async () => {
  const asked = userMessage({ sessionId }, 'Hi')
  const { canonicalId: modelId } = before
  const reply: SessionMessage = { ...asked, role: 'assistant', metadata: { ...asked.metadata, aiGatewayModel: before, modelId } }
  const toldAfter = async (minutes: number, model: typeof now, history = [asked, reply]) => {
    const createdAt = new Date(asked.metadata.createdAt.getTime() + minutes * 60_000)
    const chatId = ChatIdSchema.parse('2026-07-03-chat-x7k2qd')
    const turn = { chatId, createdAt, history, model, modelURI: model.uri, prompt: '', sessionId }
    // The slice relies on the order of the list: the makers for the model change and the message
    // gap must stay its first two, in this order.
    return (await Promise.all(CONTEXT_PARTS.slice(0, 2).map(async (make) => make(turn)))).flat()
  }
  // One minute below the limit of 60, and with the same model, so neither maker has anything to
  // tell.
  expect(await toldAfter(59, before)).toEqual([])
  expect(await toldAfter(90, now)).toMatchObject([
    { type: 'data-modelChange', data: { from: { modelId }, to: { modelId: now.canonicalId } } },
    { type: 'data-messageGap', data: { minutes: 90 } },
  ])
  // With an empty history there is no earlier message to measure from and no earlier model to
  // compare with.
  expect(await toldAfter(90, now, [])).toEqual([])
})
