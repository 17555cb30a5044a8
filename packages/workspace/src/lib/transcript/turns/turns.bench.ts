import { measure } from '../../../../../../tests/bench/measure.ts'
import { TranscriptProjection, type TranscriptPage } from '../feed.ts'
import { applyFeedEvent } from '../held-page.ts'
import { call, createSession, text, thought } from '../transcript.fixture.ts'
import { turnsOf, type TurnCache } from './turns.ts'

/** A chat with this many messages. Every turn is a question, some work and an answer. */
function chatOf(count: number) {
  const session = createSession()
  for (let at = 0; at < count; at += 4) {
    session.user(`Question ${at}: which of these is the best?`)
    session.agent([
      thought('They want to compare.'),
      call('web_search', { activity: 'Comparing', explanation: 'Look for prices', query: 'prices' }),
    ])
    session.agent([call('bash', { activity: 'Comparing', explanation: 'List them', command: 'ls -la' }), text('I found three.')])
    session.agent([text(`The first one is the best. ${'It costs least and lasts longest. '.repeat(8)}`)])
  }
  return session
}

const long = chatOf(20_000)
const transcript = long.transcript()
await measure({
  name: 'folding 20,000 messages into turns, against a structured clone of them',
  ours: () => void turnsOf(transcript, { isRunning: false }),
  floor: () => void structuredClone(transcript),
  atMost: 1.5,
})

const PIECE = ' And then some more.'
const PIECES = 200

/** A reply that arrives in pieces at the end of a chat, from the record to the turns that a window draws. */
function createArrival({ agent, messages }: ReturnType<typeof chatOf>) {
  const projection = new TranscriptProjection()
  let reply = agent([text('Well.', 'streaming')], { finishedAt: undefined })
  let page: TranscriptPage = applyFeedEvent(undefined, projection.reset(messages))
  const cache: TurnCache = new Map()
  return () => {
    let most = 0
    for (let at = 0; at < PIECES; at++) {
      const [part] = reply.parts
      if (part.type !== 'text') throw new Error('The reply has lost its words')
      reply = { ...reply, parts: [{ ...part, text: part.text + PIECE }] }
      const event = projection.update({ changed: [reply], removed: [] })
      if (!event) throw new Error('Nothing was sent')
      most = Math.max(most, JSON.stringify(event).length)
      page = applyFeedEvent(page, event)
      turnsOf(page.messages, { isRunning: true }, cache)
    }
    return most
  }
}

const atTheEnd = createArrival(long)
await measure({
  name: `${PIECES} pieces of text at the end of a chat of 20,000 messages, against one of 200`,
  ours: () => void atTheEnd(),
  floor: (() => {
    const arrive = createArrival(chatOf(200))
    return () => void arrive()
  })(),
  atMost: 1.5,
  runs: 25,
})

const sent = atTheEnd() - PIECE.length
console.log(`one piece of text: ${sent} bytes sent besides the text`)
if (sent > 400) process.exitCode = 1
