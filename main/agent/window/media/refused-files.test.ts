/*
 * Runs an agent session against a local provider that answers 400 while a request holds either of
 * two pictures, and checks that the chat still gets its answer. The message with the pictures is
 * written straight to the chat, so the first turn already finds it in the history. Refusals are
 * counted over both turns, and the last request shows what was left out.
 */
import { unwrap } from '@tesselwick/shared/result.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import sharp from 'sharp'
import { afterEach, expect, test } from 'vitest'
import { startProvider, type Provider } from '../../../../tests/provider/start-provider.ts'
import { openTurns, userMessage } from '../../session/turns.fixture.ts'
import { createTurnStages } from '../../turn-stages.ts'

let turns: Awaited<ReturnType<typeof openTurns<Provider>>>
afterEach(() => turns.close())

test.each([
  { how: 'names one after the other', refusal: { code: 'invalid_image', message: 'Unable to process input image' }, left: 1, refusals: 2 },
  { how: 'refuses without saying why', refusal: { message: 'Bad request' }, left: 0, refusals: 1 },
])('if a provider $how of several files, they are left out, and the chat continues', async ({ left, refusal, refusals }) => {
  const provider = await startProvider()
  turns = await openTurns(provider, { stages: createTurnStages() })
  const { chatId, model, sessionId } = turns
  // Without this feature the pictures would be dropped as unsupported, with a different note,
  // before the provider could refuse them.
  Object.assign(model, { features: [...model.features, 'inputImage'] })
  const pictures = await Promise.all(
    ['#a00', '#0a0', '#00a'].map(async (background) => {
      // Different colours give different bytes, so each picture can be found in a request by its
      // base64 text.
      const png = sharp({ create: { width: 40, height: 40, channels: 3, background } }).png()
      return (await png.toBuffer()).toString('base64')
    }),
  )
  const message = userMessage({ sessionId }, 'What do these show?')
  const files = pictures.map((data) =>
    SessionMessagePart.coerce({
      type: 'file',
      mediaType: 'image/png',
      url: `data:image/png;base64,${data}`,
      metadata: { ...message.parts[0].metadata, id: StoreId.newPartId() },
    }),
  )
  unwrap(await ChatWrites.saveMessageWithParts({ ...message, parts: [...files, ...message.parts] }, chatId))
  const [first, second, third] = pictures
  let refused = 0
  provider.answerWhen(
    ({ method }) => method === 'POST',
    ({ text }) => {
      // The first picture is acceptable, so a request that still carries it can succeed.
      if (!text.includes(second) && !text.includes(third)) return 'One is red.'
      refused++
      return { status: 400, body: { error: refusal } }
    },
  )
  for (const words of ['Well?', 'And now?']) {
    await turns.say(words)
    await turns.rest()
  }
  expect(refused).toBe(refusals)
  const { text } = provider.requests.at(-1)!
  // Splitting gives one piece more than there are occurrences: with `left` 1, the picture is there
  // once and two notes replace the others; with 0, there are three notes.
  expect(text.split(first)).toHaveLength(left + 1)
  expect(text.match(/image\/png omitted: the model's provider refused it/g)).toHaveLength(pictures.length - left)
})
