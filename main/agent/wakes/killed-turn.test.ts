/*
 * Starts a turn in a child process, kills that process at a chosen point, then opens the same data
 * here to see how the broken turn is shown and whether the chat can go on. The child and this
 * process use one provider, so its requests are counted across both: number 0 is the child's,
 * number 1 belongs to the turn after the restart. The child's first output says where its data is,
 * so the kill has to wait for it.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import path from 'node:path'
import { chatById } from '@tesselwick/workspace/lib/chat-list/listed-chats.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { textForMessage } from '@tesselwick/workspace/lib/session-message/readings.ts'
import { expect, test } from 'vitest'
import { startProvider, type ReplyPart } from '../../../tests/provider/start-provider.ts'
import { publisher } from '../../base/publisher.ts'
import { openTurns, type TurnsOptions } from '../session/turns.fixture.ts'

const program = path.join(import.meta.dirname, 'killed-turn.fixture.ts')
/**
 * As part of a reply it never settles, so the stream stays open until the kill.
 */
const endless = new Promise(() => {})
const call: ReplyPart = { tool: 'hangs', input: { name: 'a' } }

// The half-received "Let me " isn't expected back: that reply reads as empty and carries an error.
// The cut-off call leaves its error on the tool part, not on the message.
test.each([
  { until: 'call', parts: ['Looking.', call], said: 'Looking.', ends: ['The app closed while this call was under way'], error: undefined },
  { until: 'reply', parts: ['Let me ', endless], said: '', ends: [], error: 'aborted' },
])(
  'if the app is killed in the middle of a $until, the next start says so, and the chat continues',
  async ({ ends, error, parts, said, until }) => {
    const provider = await startProvider()
    provider.answer({ parts }, 'Carrying on.')
    const child = spawn(process.execPath, [program, provider.address, until], { stdio: ['ignore', 'pipe', 'inherit'] })
    const [told] = (await once(child.stdout, 'data')) as [Buffer]
    await provider.request(0)
    child.kill('SIGKILL')
    // The child must be gone before its data is opened again, so that two processes don't use it
    // at once.
    await once(child, 'exit')

    const cutOff: unknown[] = []
    // Subscribed before the data is opened, because an announcement made during the start would
    // otherwise be missed.
    const stop = publisher.subscribe('sessions.cutOff', (found) => cutOff.push(found))
    const turns = await openTurns(provider, { again: JSON.parse(told.toString()) as TurnsOptions['again'] })
    const { chatId, sessionId } = turns
    // The chat appears in the list of chats.
    expect(await chatById(chatId)).toMatchObject({ status: 'idle', working: false })
    const [, reply] = await turns.transcript()
    expect(textForMessage(reply)).toBe(said)
    expect(reply.metadata.error?.kind).toBe(error)
    expect(reply.metadata.finishedAt).toBeInstanceOf(Date)
    expect(reply.parts.filter(isToolPart).map(({ errorText }) => errorText)).toEqual(
      ends.map((end) => expect.stringContaining(end) as string),
    )

    await turns.say('Still there?')
    await turns.rest()
    expect((await turns.transcript()).map(textForMessage)).toEqual(['Go', said, 'Still there?', 'Carrying on.'])
    // The agent must learn of the cut-off call too, so the text is looked for in the request
    // itself.
    for (const end of ends) expect((await provider.request(1)).text).toContain(end)
    expect(cutOff).toEqual([{ id: chatId, sessionIds: [sessionId] }])
    stop()
    await turns.close()
  },
)
