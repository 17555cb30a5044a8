/*
 * Runs whole agent turns against a scripted local provider and checks what ends up in the
 * transcript, in the files and in the requests the provider received. A test opens the fixture,
 * queues replies with `provider.answer`, sends messages with `say`, waits for quiet with `rest`
 * and then reads the result back. Replies may contain promises, which hold a stream at a chosen
 * point so that a stop, a new message or a lost folder falls exactly there. The helpers read the
 * open fixture from a module variable, so they work only after it has been opened, and it is
 * closed after each test.
 */
import { cpSync, mkdtempSync, renameSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { AIProviderConfigIdSchema } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import { fail, ok, unwrap } from '@tesselwick/shared/result.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { TypedError } from '@tesselwick/workspace/lib/typed-error.ts'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { ChatRecords } from '@tesselwick/workspace/lib/records/write/chat-records.ts'
import { transcriptView } from '@tesselwick/workspace/lib/records/views/session-views.ts'
import { DATA_PART_SAMPLES } from '@tesselwick/workspace/lib/session-message/data-parts/samples.fixture.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { describeMessageError } from '@tesselwick/workspace/lib/session-message/error-words.ts'
import { lastAssistantTextIn, textForMessage } from '@tesselwick/workspace/lib/session-message/readings.ts'
import { chatDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { STOPPED_CALL_TEXTS } from '@tesselwick/workspace/lib/session-message/stopped-call.ts'
import type { StopNotice } from '@tesselwick/workspace/lib/topics.ts'
import { Agent, getGlobalDispatcher, setGlobalDispatcher } from 'undici'
import { afterEach, expect, test, vi } from 'vitest'
import { messages as messagesSpeech } from '../../../tests/provider/messages.ts'
import { settle } from '../../../tests/provider/reply.ts'
import { startProvider, type Provider } from '../../../tests/provider/start-provider.ts'
import { publisher } from '../../base/publisher.ts'
import type { PrepareMessages, Summary } from '../contracts.ts'
import { shouldContinueAfterHandingOff, waitsForPerson } from '../request/continuation.ts'
import { STOP_FAILSAFE_MS } from './session-actor.ts'
import { openTurns, prepareModelMessages, type SmallTool, type TurnsOptions } from './turns.fixture.ts'

/**
 * Holds the fixture of the current test. Helpers such as `live` and `onDisk` read it when they are
 * called, so after a second `open` they follow the new one.
 */
let turns: Awaited<ReturnType<typeof openTurns<Provider>>>
/**
 * Assigns as well as returns, so callers can ignore the result. A test that opens twice has to
 * close the first fixture itself, because the cleanup below sees just the latest.
 */
const open = async (options?: TurnsOptions) => (turns = await openTurns(await startProvider(), options))
afterEach(async () => {
  await turns.close()
})

const nameOf = (input: unknown) => (input as { name: string }).name
/**
 * Flattens the calls of several messages into one list, in the order of the messages and of the
 * parts within each, which the expected lists below depend on.
 */
const callsOf = (messages: readonly SessionMessage[]) => messages.flatMap(({ parts }) => parts.filter(isToolPart))
/**
 * Turns the ending of a call into one comparable string, such as `output-available: {"done":"a"}`
 * or `output-error: boom`. An error text takes precedence over an output.
 */
const endOf = ({ errorText, output, state }: ToolPart) => `${state}: ${errorText ?? JSON.stringify(output)}`
/**
 * The default keeps `name` present in the input, because a call of these tools without it is
 * rejected as invalid before it runs.
 */
const call = (tool: string, name = '') => ({ tool, input: { name } })
const repliesOf = (messages: readonly SessionMessage[]) => messages.filter(({ role }) => role === 'assistant')
/** What the person and the agent said in a request, the newest last. */
const saidIn = ({ body }: { body: Record<string, unknown> }) =>
  (body.messages as { role: string; content: unknown }[])
    .filter(({ role }) => role !== 'tool')
    .map(({ content }) => JSON.stringify(content))

/** The transcript, including the reply that is still streaming. */
const live = async () => unwrap(await ChatReads.transcript({ chatId: turns.chatId, sessionId: turns.sessionId }))

/** The transcript as another process reads it, without what this one hasn't written yet. */
async function onDisk(): Promise<SessionMessage[]> {
  // A second records instance with its own app and device id shares no memory with the one under
  // test. It has to find everything in the files below the same root.
  const other = new ChatRecords({ app: '2', device: newDeviceId(), dirOf: chatDir, workspaceRoot: turns.actor.workspaceConfig.rootDir })
  const messages = await transcriptView(await other.read(turns.chatId), turns.sessionId)
  await other.dispose()
  return messages
}

/** Records when each call runs. */
function watched() {
  // A `+` marks the start of a call and a `-` its end. Two starts in a row therefore mean that
  // calls ran at the same time: `+a +b -a -b` overlaps, `+a -a +b -b` doesn't.
  const log: string[] = []
  // The two tools differ in nothing but `readOnly`, so a difference in how they are scheduled can
  // come from that flag alone.
  const tool = (readOnly: boolean): SmallTool => ({
    readOnly,
    async execute({ input }) {
      log.push(`+${nameOf(input)}`)
      // Keeps the call open for a moment, so that a call started alongside it gets its `+` into
      // the log before this one's `-`.
      await wait(5)
      log.push(`-${nameOf(input)}`)
      return ok({ done: nameOf(input) })
    },
  })
  return { log, tools: { look: tool(true), change: tool(false) } }
}

test('a turn streams, works in batches and answers, and is saved as it happened', async () => {
  const { log, tools } = watched()
  await open({ tools })
  // Holds the stream between two pieces of the same sentence, which lets the test look at a reply
  // that has demonstrably begun and can't have ended.
  const pause = Promise.withResolvers<void>()
  turns.provider.answer(
    {
      parts: [
        { thought: 'First I look.' },
        'Looking ',
        pause.promise,
        'around.',
        call('look', 'a'),
        call('look', 'b'),
        call('change', 'c'),
        call('look', 'd'),
      ],
      usage: { input: 100, output: 20 },
    },
    '<think>Is that all?</think>\n\nAll done.',
  )
  const done: unknown[] = []
  // Subscribes before anything is sent, so that the end of the run can't be missed. The list must
  // later hold exactly one entry, although the turn takes two requests.
  const stop = publisher.subscribe('session.done', (end) => done.push(end))
  await turns.say('Tidy up')
  // The last message is the person's own until the reply begins, so this polls until the text of
  // the reply shows up in the live view.
  while (!textForMessage((await live()).at(-1)!).startsWith('Looking')) await wait(2)
  expect(turns.actor.sessionsOf(turns.chatId)).toMatchObject([{ active: true, working: true }])
  // So far the log contains the thought and that a reply has begun.
  expect((await turns.transcript()).at(-1)).toMatchObject({ parts: [{}, { type: 'reasoning', text: 'First I look.', state: 'done' }] })
  // Has to come before `rest`, which waits for the turn to end, while the turn waits for this
  // promise.
  pause.resolve()
  await turns.rest()
  stop()

  // The neighbours a and b are read-only and run together. The change c waits for both and runs
  // alone, and d starts only after c has ended, although it is read-only too: it may depend on
  // what c changed.
  expect(log).toEqual(['+a', '+b', '-a', '-b', '+c', '-c', '+d', '-d'])
  expect(done).toEqual([{ id: turns.chatId, sessionId: turns.sessionId }])
  const messages = await turns.transcript()
  // The person's message has no finish reason. The first reply ends for its tool calls, the second
  // because the model is done.
  expect(messages.map(({ metadata }) => metadata.finishReason)).toEqual([undefined, 'tool-calls', 'stop'])
  expect(messages.map(textForMessage)).toEqual(['Tidy up', 'Looking around.', 'All done.'])
  // Thoughts that a model writes between `<think>` tags in its text become a reasoning part of
  // their own. The `inline` mark tells them from thoughts sent separately, and the message text
  // keeps just the words after the tag.
  const inline = { type: 'reasoning', text: 'Is that all?', state: 'done', providerMetadata: { tesselwick: { inline: true } } }
  expect(messages[2].parts).toContainEqual(expect.objectContaining(inline))
  expect(callsOf(messages).map(endOf)).toEqual(['a', 'b', 'c', 'd'].map((name) => `output-available: {"done":"${name}"}`))
  expect(messages[1].metadata).toMatchObject({ usage: { inputTokens: 100, outputTokens: 20 }, modelId: turns.model.canonicalId })
  // The result of the last call is JSON inside a string of the JSON body, hence the escaped quotes
  // in what the provider received.
  expect(turns.provider.requests.at(-1)?.text).toContain('{\\"done\\":\\"d\\"}')

  // Whatever this process shows must also be readable from the files alone, with nothing left
  // waiting in memory.
  expect(await onDisk()).toEqual(messages)
})

test('after a question, a reply only asks further ones, and does nothing until the person has answered', async () => {
  const { log, tools } = watched()
  // Plays the tool that puts a question to the person. It answers at once with `asked`, and the
  // turn is then expected to leave the next word to the person.
  const choose: SmallTool = { readOnly: false, execute: async () => ok({ asked: true }) }
  // The two stages come from the real continuation rules, so the test covers these together with
  // the scheduling of calls.
  await open({ stages: { shouldContinue: shouldContinueAfterHandingOff, waitsForPerson }, tools: { ...tools, choose } })
  // A reply that ran out of room doesn't continue either.
  for (const stop of ['tools', 'length'] as const) {
    turns.provider.answer({
      parts: [call('look', 'a'), call('choose'), call('look', 'b'), call('change', 'c'), call('choose'), call('change', 'd')],
      stop,
    })
    await turns.say('Delete the old songs')
    await turns.rest()
    // Takes just the newest message, so the second pass checks its own six calls and not those of
    // the first.
    const ends = callsOf((await turns.transcript()).slice(-1)).map(endOf)
    const asked = 'output-available: {"asked":true}'
    const notDone = `output-error: ${STOPPED_CALL_TEXTS.question}`
    // Call by call: a stands before the question and runs, b and c stand after it and are refused,
    // the second question is still asked, and d is refused as well. Being read-only doesn't help
    // b.
    expect(ends).toEqual(['output-available: {"done":"a"}', asked, notDone, notDone, asked, notDone])
  }
  // The log spans both passes. One start and one end of a for each pass shows that b, c and d were
  // not merely reported as refused but didn't run.
  expect(log).toEqual(['+a', '-a', '+a', '-a'])
  // Two messages, two replies: a question is not followed by another request, whichever way the
  // reply stopped.
  expect(repliesOf(await turns.transcript())).toHaveLength(2)
})

test('a complete call can be read while the next one is still being written', async () => {
  await open(watched())
  const pause = Promise.withResolvers<void>()
  // The pause follows the second call, so the reply is still open while the test reads the first.
  turns.provider.answer({ parts: [call('look', 'behind every door'), call('look', 'outside'), pause.promise] }, 'Nothing.')
  await turns.say('Look around')
  // The first call still counts as streaming, yet its input is already whole. Nothing is asked of
  // the second beyond that it exists, since how much of it has arrived is a matter of timing.
  await vi.waitFor(async () =>
    expect(callsOf(await live())).toMatchObject([{ state: 'input-streaming', input: { name: 'behind every door' } }, {}]),
  )
  pause.resolve()
  await turns.rest()
})

test('fifty messages during tool calls, and one stop: runs never overlap, each message is used once, and only what the stop held back stays unanswered', async () => {
  let running = 0
  let most = 0
  const slow: SmallTool = {
    readOnly: false,
    async execute({ signal }) {
      // Counts up before the first `await`, so two overlapping calls would raise `most` to 2. The
      // tool is not read-only, which forbids overlap even within a batch.
      most = Math.max(most, ++running)
      await wait(signal.aborted ? 0 : 3)
      running--
      return ok({})
    },
  }
  await open({ tools: { slow } })
  let asked = 0
  let requests = 0
  let mostRequests = 0
  turns.provider.answerWhen(
    ({ method }) => method === 'POST',
    async () => {
      // The same count for requests: a second run in the same session would show up as two open
      // requests at a time.
      mostRequests = Math.max(mostRequests, ++requests)
      await wait(2)
      requests--
      // Replies one and two make a call, the third ends the turn with words, and so on in threes.
      // Messages thus arrive before, during and after tool calls.
      return ++asked % 3 ? { parts: [call('slow')] } : 'Noted.'
    },
  )
  const sent: string[] = []
  for (let number = 0; number < 50; number++) {
    sent.push((await turns.say(`number ${number}.`)).id)
    // The one stop comes right after message 24, so the messages from 25 on are sent after it and
    // must all be answered.
    if (number === 24) turns.stop()
    // Pauses after messages 0, 7, 14 and so on, and sends the others back to back. The turn
    // therefore meets both single messages and bursts.
    if (number % 7 === 0) await wait(4)
  }
  await turns.rest()

  expect([most, mostRequests]).toEqual([1, 1])
  const messages = await turns.transcript()
  // Comparing the ids as a list rules out lost and doubled messages and a changed order in one go.
  expect(messages.filter(({ role }) => role === 'user').map(({ id }) => id)).toEqual(sent)
  const last = saidIn(turns.provider.requests.at(-1)!).join()
  // Whatever the last request tells the model has to include everything said since the stop,
  // however the messages were spread over runs.
  for (let number = 25; number < 50; number++) expect(last).toContain(`number ${number}.`)
  expect(messages.at(-1)).toMatchObject({ role: 'assistant', metadata: { finishReason: 'stop' } })
  // No call may stay in a state between start and end, not even one that the stop caught.
  expect(callsOf(messages).filter(({ state }) => state !== 'output-available' && state !== 'output-error')).toEqual([])
})

test('messages that wait when the person stops stay unanswered, and later ones are answered', async () => {
  await open()
  const done: (StopNotice | undefined)[] = []
  const stop = publisher.subscribe('session.done', ({ notice }) => done.push(notice))
  // The second piece is a promise that never resolves, so nothing but the stop can end this reply.
  // `Yes?` stays queued for a later request.
  turns.provider.answer({ parts: ['One ', new Promise(() => {})] }, 'Yes?')
  await turns.say('first')
  while (!textForMessage((await live()).at(-1)!).startsWith('One')) await wait(2)
  await turns.say('held')
  turns.stop()
  // A second stop with another notice arrives while the first takes effect. The single entry in
  // `done` must still name the person, so the first notice counts.
  turns.actor.send({ type: 'stopSessions', id: turns.chatId, notice: { by: 'agent', wakesChat: false }, reason: 'chat' })
  await turns.rest()
  expect(done).toEqual([{ by: 'person', wakesChat: true }])
  const stopped = await turns.transcript()
  // No reply follows `held`: the stop also applies to messages that were waiting at that moment.
  expect(stopped.map(({ role }) => role)).toEqual(['user', 'assistant', 'user'])
  expect(stopped[1]).toMatchObject({
    metadata: { error: { kind: 'aborted', message: 'Aborted', reason: 'person' }, finishReason: 'aborted' },
    parts: [{ type: 'data-requestNote' }, { type: 'text', text: 'One', state: 'done' }],
  })

  await turns.say('later')
  await turns.rest()
  stop()
  // A later message starts a run again. `held` stays in the transcript where it was said, without
  // a reply of its own.
  expect((await turns.transcript()).map(textForMessage)).toEqual(['first', 'One', 'held', 'later', 'Yes?'])
  // One request for the stopped reply and one for `later`. A third would mean that `held` had been
  // answered separately.
  expect(turns.provider.requests.filter(({ method }) => method === 'POST')).toHaveLength(2)
})

test('a reply that the person stopped doesn’t go on when news comes, but does when they ask for it', async () => {
  await open()
  // Used for two of the four queued replies. It can't end by itself, so each use has to be cut off
  // by a stop.
  const poem = { parts: ['The cat sat on ', new Promise(() => {})] }
  turns.provider.answer(poem, 'The tests ended.', poem, 'the mat.')
  // Stops only once some of the poem can be read, so that there is an unfinished reply that could
  // be resumed.
  const stopOnceBegun = async () => {
    while (!textForMessage((await live()).at(-1)!).startsWith('The cat')) await wait(2)
    turns.stop()
    await turns.rest()
  }
  await turns.say('A poem')
  await stopOnceBegun()
  await turns.tell(DATA_PART_SAMPLES.jobEvent)
  await turns.rest()
  expect(lastAssistantTextIn(await turns.transcript())).toBe('The tests ended.')
  await turns.say('Another')
  await stopOnceBegun()
  turns.runAgain(turns.model)
  await turns.rest()
  // The first part of each reply notes why its request was made. News after a stop gives
  // `stopped`, and the model answers the news and leaves the poem. Running again at the person's
  // wish gives `carry-on`, and the poem is resumed.
  const notes = repliesOf(await turns.transcript()).map(({ parts: [first] }) => first.type === 'data-requestNote' && first.data.kind)
  expect(notes).toEqual(['turn', 'stopped', 'turn', 'carry-on'])
})

test('work that the person stopped during a command doesn’t go on when news comes', async () => {
  await open({ tools: { hangs: { readOnly: true, execute: () => new Promise(() => {}) } } })
  turns.provider.answer({ parts: ['On it. ', call('hangs')] }, 'The tests ended.')
  await turns.say('Tidy up')
  // The hanging call can't finish, so a finish time on the last message can only mean that the
  // reply itself is complete. The stop below therefore hits the command and not the stream.
  while (!(await live()).at(-1)!.metadata.finishedAt) await wait(2)
  turns.stop()
  await turns.rest()
  await turns.tell(DATA_PART_SAMPLES.jobEvent)
  await turns.rest()
  expect(repliesOf(await turns.transcript()).at(-1)?.parts[0]).toMatchObject({ type: 'data-requestNote', data: { kind: 'stopped' } })
})

test('if something delays a stopped run, it still ends once, and the next message gets a new run', async () => {
  const held = Promise.withResolvers<void>()
  let begun = 0
  // The hook delays the first run with a promise and lets later runs begin at once. `begun++`
  // yields 0 just the first time.
  await open({ stages: { hooks: [{ begins: () => (begun++ ? undefined : held.promise) }] } })
  const done: string[] = []
  const unsubscribe = publisher.subscribe('session.done', ({ notice }) => done.push(notice?.by ?? 'itself'))
  await turns.say('first')
  // The clock has to be faked before the stop, so that the failsafe timer is set on the fake one.
  // Only the two timeout functions are replaced; everything else keeps real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  turns.stop()
  // Lets the time limit for a stop pass at once. The session has to be gone afterwards, although
  // its hook is still waiting.
  vi.advanceTimersByTime(STOP_FAILSAFE_MS)
  vi.useRealTimers()
  expect(turns.actor.sessionsOf(turns.chatId)).toEqual([])
  turns.provider.answer({ parts: ['Yes ', wait(50), 'again.'] })
  await turns.say('second')
  // Frees the old run while the new one is under way. It must neither end the session a second
  // time nor take part in the new reply.
  held.resolve()
  await turns.rest()
  // Leaves time for a late second ending to be published before the subscription is dropped.
  await wait(50)
  unsubscribe()
  // One ending for each run: the first was stopped by the person, the second came to its own end
  // and has no notice.
  expect(done).toEqual(['person', 'itself'])
  expect((await turns.transcript()).map(textForMessage)).toEqual(['first', 'second', 'Yes again.'])
})

test('a call that finishes at the moment of the stop has exactly one ending, a hundred times', async () => {
  let finish = () => {}
  const tool: SmallTool = {
    readOnly: true,
    async *execute() {
      yield ok({ step: 1 })
      // Hands the resolver to the test, which can then finish the call at a moment of its
      // choosing.
      await new Promise<void>((resolve) => (finish = resolve))
      yield ok({ step: 2 })
    },
  }
  await open({ tools: { tool } })
  const endings = new Set<string>()
  for (let round = 0; round < 100; round++) {
    turns.provider.answer({ parts: [call('tool')] })
    finish = () => {}
    // Remembers this round's placeholder. Once `finish` is a different function, the tool has
    // passed its first result and is waiting, so the race can start.
    const idle = finish
    await turns.say(`round ${round}`)
    while (finish === idle) await wait(1)
    // Odd rounds stop first and finish right after it. Even rounds finish first and stop a varying
    // number of ticks later.
    if (round % 2) turns.stop()
    finish()
    // Each pass yields for one microtask, far finer than a timer could. The count moves with the
    // round: 0 in round 0, 140 in round 20, and 4 in round 22, because 154 wraps at 150. The stop
    // thus lands at many points of the work that follows a result.
    for (let tick = 0; tick < (round * 7) % 150; tick++) await Promise.resolve()
    if (round % 2 === 0) turns.stop()
    await turns.rest()
    // Reads the ending, waits and reads again. A result that arrives after the stop must not
    // replace an ending that was already given.
    const [ended] = callsOf((await turns.transcript()).slice(-1))
    await wait(2)
    expect(callsOf((await turns.transcript()).slice(-1))).toEqual([ended])
    endings.add(endOf(ended))
  }
  // Both outcomes have to occur within the hundred rounds, and no third. If one were missing, the
  // rounds would no longer reach both sides of the race.
  expect([...endings].toSorted()).toEqual(['output-available: {"step":2}', 'output-error: This action was stopped by you.'])
})

test('if the process dies in the middle of a turn, the chat says so and can continue', async () => {
  const { tools } = watched()
  await open({ tools: { ...tools, hangs: { readOnly: true, execute: () => new Promise(() => {}) } } })
  turns.provider.answer({ parts: ['On it. ', call('look', 'a'), call('hangs')] })
  await turns.say('Go')
  // Lists the states of the calls as the files have them. A call without a start time adds an
  // empty entry, so the comparison below also demands that the hanging call has been recorded as
  // started.
  const atWork = async () =>
    callsOf(await onDisk())
      .map(({ metadata, state }) => metadata.startedAt && state)
      .join()
  while ((await atWork()) !== 'output-available,input-available') await wait(2)
  // Copies what is on disk at this moment.
  const root = mkdtempSync(path.join(tmpdir(), 'killed-'))
  // Copying before `close` matters: the copy has to show a turn that nobody ended, as a killed
  // process leaves it.
  cpSync(turns.root, root, { recursive: true })
  const { chatId, deviceId, sessionId } = turns
  await turns.close()

  const cutOff: unknown[] = []
  // Subscribes before the second `open`, so that a notice sent while the chat is being opened
  // isn't missed.
  const stop = publisher.subscribe('sessions.cutOff', (found) => cutOff.push(found))
  // Opens the copy under the same device, chat and session, as the app does when it starts again
  // after a crash.
  await open({ again: { deviceId, of: { chatId, sessionId }, root }, tools })
  turns.provider.answer('Carrying on.')
  await turns.say('Still there?')
  await turns.rest()
  stop()
  expect(cutOff).toEqual([{ id: chatId, sessionIds: [sessionId] }])
  const messages = await turns.transcript()
  // The finished call keeps its result. The hanging one gets an error that names the closed app,
  // so the model isn't left with a call that has no answer.
  expect(callsOf(messages).map(endOf)).toEqual(['output-available: {"done":"a"}', expect.stringContaining('output-error: The app closed')])
  expect(messages.map(textForMessage)).toEqual(['Go', 'On it.', 'Still there?', 'Carrying on.'])
})

// Two degrees of a full disk: in the first just new parts are refused, in the second messages and
// changes to parts as well, so that not even the error of the reply can be written.
test.each([
  ['parts', ['savePart']],
  ['word of it', ['saveMessage', 'savePart', 'updatePart']],
] as const)('if the disk is too full for any %s, the turn ends, and readers are told', async (_, writes) => {
  await open()
  // `ENOSPC` is the system's code for a full disk. It sits in the cause of the storage error, from
  // where the turn has to recognize it as `disk-full`.
  const full = Object.assign(new Error('write'), { code: 'ENOSPC' })
  turns.provider.answer('Here.')
  await turns.say('Hello')
  // The writes are replaced after `say` has returned, so it is the reply and not the question that
  // finds no room. They return a failed result instead of throwing.
  const refusing = writes.map((write) =>
    vi.spyOn(ChatWrites, write).mockResolvedValue(fail(new TypedError.Storage('No', { cause: full })) as never),
  )
  await turns.rest()
  // Gives the disk its room back, which the second message needs in order to be answered and
  // saved.
  for (const write of refusing) write.mockRestore()
  const read = async () => unwrap(await ChatReads.transcript({ chatId: turns.chatId, sessionId: turns.sessionId }))
  const { error, finishReason } = (await read()).at(-1)!.metadata
  // Read through `ChatReads`, as other readers do: they have to learn of the failure even where it
  // couldn't be saved.
  expect([error?.kind, finishReason]).toEqual(['disk-full', 'error'])
  turns.provider.answer('Here.')
  await turns.say('And now?')
  await turns.rest()
  expect(textForMessage((await read()).at(-1)!)).toBe('Here.')
  expect(await read()).toEqual(await turns.transcript())
})

test.each(['while the reply arrives', 'at its very end'])(
  'if the workspace’s folder is away %s, all of the reply is kept, and its call and the next request wait for the folder',
  async (when) => {
    const { log, tools } = watched()
    await open({ tools })
    const workspace = turns.actor.workspaceConfig.rootDir
    const goesOn = Promise.withResolvers<void>()
    // Places the pause either inside the sentence or behind the call. In the second case the
    // provider has nothing left to send but the end of the reply when it goes on.
    const [early, late] = when === 'at its very end' ? [[], [goesOn.promise]] : [[goesOn.promise], []]
    turns.provider.answer({ parts: ['Looking ', ...early, 'around.', call('change', 'a'), ...late] }, 'All done.')
    await turns.say('Tidy up')
    while (!textForMessage((await live()).at(-1)!).startsWith('Looking')) await wait(2)
    // Renaming the folder makes every path below it disappear at once, as when a drive is
    // disconnected.
    renameSync(workspace, `${workspace} 2`)
    // Counted before the reply goes on, so that a request made while the folder is away would
    // raise the number.
    const asked = turns.provider.requests.length
    goesOn.resolve()
    // Long enough for a call or a request that doesn't wait for the folder to show itself. The
    // reply must be complete by now, the log still empty and the number of requests unchanged.
    await wait(1200)
    expect([textForMessage((await live()).at(-1)!), log, turns.provider.requests.length]).toEqual(['Looking around.', [], asked])
    renameSync(`${workspace} 2`, workspace)
    await turns.rest()
    expect(log).toEqual(['+a', '-a'])
    // Checks the files and not the memory: what arrived while the folder was away must have been
    // written after its return.
    const messages = await onDisk()
    expect(messages.map(textForMessage)).toEqual(['Tidy up', 'Looking around.', 'All done.'])
    expect(messages.every(({ metadata }) => !metadata.error)).toBe(true)
  },
)

test('a turn that waits for the workspace’s folder can be stopped, and its reply is saved later', async () => {
  const { log, tools } = watched()
  await open({ tools })
  const workspace = turns.actor.workspaceConfig.rootDir
  const goesOn = Promise.withResolvers<void>()
  turns.provider.answer({ parts: ['Looking ', goesOn.promise, 'around.', call('change', 'a')] })
  await turns.say('Tidy up')
  while (!textForMessage((await live()).at(-1)!).startsWith('Looking')) await wait(2)
  renameSync(workspace, `${workspace} 2`)
  goesOn.resolve()
  while (!textForMessage((await live()).at(-1)!).endsWith('around.')) await wait(2)
  // All of the text is in, and this gives the turn time to arrive at the point where it waits for
  // the folder.
  await wait(200)
  const stoppedAt = performance.now()
  turns.stop()
  await turns.rest()
  // The folder is still away here. A stop that waited for its return would not end at all, so the
  // limit of a second shows that it doesn't.
  expect(performance.now() - stoppedAt).toBeLessThan(1000)
  renameSync(`${workspace} 2`, workspace)
  const last = async () => (await onDisk()).at(-1)!
  // The run ended before the folder came back, so `rest` says nothing about this write. The test
  // polls the files until the reply appears.
  await expect.poll(async () => textForMessage(await last()), { timeout: 5000 }).toBe('Looking around.')
  await expect.poll(async () => (await last()).metadata.error).toMatchObject({ kind: 'aborted', reason: 'person' })
  // The call was received but hadn't run when the stop came. It ends as stopped by the person, and
  // the log stays empty.
  expect([log, callsOf([await last()]).map(endOf)]).toEqual([[], [`output-error: ${STOPPED_CALL_TEXTS.person}`]])
})

test('if the disk is too full for a call’s result, the turn ends, and readers are told', async () => {
  const full = new TypedError.Storage('No', { cause: Object.assign(new Error('write'), { code: 'ENOSPC' }) })
  const refusing: { mockRestore: () => void }[] = []
  const tool: SmallTool = {
    readOnly: true,
    async execute() {
      // The tool makes the writes fail from within its own run. The reply and the call were saved
      // before, and it is the result that finds no room.
      for (const write of ['saveMessage', 'updatePart'] as const)
        refusing.push(vi.spyOn(ChatWrites, write).mockResolvedValue(fail(full) as never))
      return ok({})
    },
  }
  const ends = vi.fn<() => void>()
  await open({ stages: { hooks: [{ ends }] }, tools: { tool } })
  turns.provider.answer({ parts: [call('tool')] })
  await turns.say('Hello')
  await turns.rest()
  for (const write of refusing) write.mockRestore()
  const read = unwrap(await ChatReads.transcript({ chatId: turns.chatId, sessionId: turns.sessionId }))
  expect(read.at(-1)!.metadata.error?.kind).toBe('disk-full')
  // The hook still runs, and once, although the turn ends through a failure.
  expect(ends).toHaveBeenCalledOnce()
})

test('a message can interrupt: the current reply ends, and the next one knows the message', async () => {
  await open()
  turns.provider.answer({ parts: ['Let me explain at length ', new Promise(() => {})] }, 'In short: yes.')
  await turns.say('Well?')
  // Waits until the first request has reached the provider, so that the message interrupts a reply
  // and doesn't just join the queue.
  await turns.provider.request(0)
  await turns.say('Keep it short', { interrupt: true })
  await turns.rest()
  const messages = await turns.transcript()
  // For a message with an error this shows its reason, otherwise its role. The interrupted reply
  // therefore appears as `message` in second place.
  expect(messages.map(({ metadata, role }) => metadata.error?.reason ?? role)).toEqual(['user', 'message', 'user', 'assistant'])
  // Just the interrupting message is marked as having joined during a turn; the first one started
  // it.
  expect(messages.map(({ metadata }) => metadata.joinedMidTurn)).toEqual([undefined, undefined, true, undefined])
  expect(saidIn(turns.provider.requests.at(-1)!).join()).toContain('Keep it short')
})

const refused = (status: number, error: object, headers?: Record<string, string>) => ({ status, body: { error }, headers })
const EVENTS = { 'content-type': 'text/event-stream' }
/**
 * 2,000 repeats of 44 characters, 88,000 in all. The reply that uses them stays open afterwards,
 * so it can end only by being recognized as a loop.
 */
const loop = 'I will check the file once more to be sure. '.repeat(2000)
// Each row gives the queued answers, the number of requests expected and the summary of the final
// error, or `undefined` where the last reply succeeds. Throttled twice, for example, takes two
// refusals and an answer, so 3. Where the provider stays unwell, nine refusals are queued but 6
// requests are made: the first and five repeats. Refusals that a repeat can't cure, such as a bad
// key, stop at 1.
test.each([
  ['a refused key', [refused(401, { message: 'bad key' })], 1, 'The provider refused access'],
  ['a spent allowance', [refused(429, { code: 'usage_limit_reached' })], 1, 'Your account is out of usage for now'],
  ['an account without credit', [refused(429, { code: 'insufficient_quota' })], 1, 'Your account has run out of credit'],
  ['throttled twice', [refused(429, { message: 'slow' }), refused(429, { message: 'slow' }), 'Here.'], 3, undefined],
  ['unwell for good', Array.from({ length: 9 }, () => refused(503, { message: 'busy' })), 6, 'The provider had a problem'],
  ['told not to ask again', [refused(503, { message: 'no' }, { 'x-should-retry': 'false' })], 1, 'The provider had a problem'],
  ['a connection that breaks once', [{ parts: ['a'], stream: { dropAt: 0 } }, 'Here.'], 2, undefined],
  ['a connection that breaks in the middle', [{ parts: ['Well, '.repeat(50)], stream: { dropAt: 2000 } }, 'Here.'], 2, undefined],
  ['an answer that never comes', [{ parts: [new Promise(() => {})] }], 1, 'The model stopped answering'],
  ['a loop', [{ parts: [loop, new Promise(() => {})] }], 1, 'The model started repeating itself'],
  ['a reply that it cuts off for its content', [{ parts: ['Well, '], stop: 'refused' }], 1, 'The provider declined the request'],
  [
    'an end that is an error',
    [{ status: 200, body: 'data: {"choices":[{"index":0,"delta":{},"finish_reason":"error"}]}\n\n', headers: EVENTS }, 'Here.'],
    2,
    undefined,
  ],
  ['a call of no tool', [{ parts: [call('nothing')] }, 'Here.'], 2, undefined],
  [
    'calls that fit no tool, for ever',
    Array.from({ length: 9 }, () => ({ parts: [{ tool: 'look', input: { nme: 1 } }] })),
    6,
    'The model made a call that couldn’t be read',
  ],
  [
    'no JSON',
    [{ status: 200, body: '<html>Log in to the network</html>', headers: { 'content-type': 'text/html' } }, 'Here.'],
    2,
    undefined,
  ],
  ['an empty stream', [{ status: 200, body: '', headers: { 'content-type': 'text/event-stream' } }, 'Here.'], 2, undefined],
  [
    'words without an end',
    [
      {
        status: 200,
        body: 'data: {"id":"a","choices":[{"index":0,"delta":{"content":"Here."}}]}\n\n',
        headers: { 'content-type': 'text/event-stream' },
      },
      'Here.',
    ],
    2,
    undefined,
  ],
] as const)('a provider with %s', async (_, answers, requests, summary) => {
  // On a busy computer, text that is being streamed can take longer than this.
  const limits = summary === 'The model stopped answering' ? { llmRequestChunkTimeoutMs: 400 } : undefined
  await open({ limits, tools: watched().tools })
  turns.provider.answer(...(answers as Parameters<typeof turns.provider.answer>))
  await turns.say('Hello')
  await turns.rest()
  const replies = repliesOf(await turns.transcript())
  expect(turns.provider.requests.filter(({ method }) => method === 'POST')).toHaveLength(requests)
  // A failed attempt stays in the transcript as a reply of its own, so there are as many replies
  // as requests.
  expect(replies).toHaveLength(requests)
  const { error } = replies.at(-1)!.metadata
  expect(error && describeMessageError(error).summary).toBe(summary)
  // With a summary expected, this compares it with itself and passes. Without one, it requires the
  // last reply to be `Here.`.
  expect(summary ?? textForMessage(replies.at(-1)!)).toBe(summary ?? 'Here.')
  // Rows with bad calls must leave each of them with an error; for the others the list is empty.
  expect(callsOf(replies).filter(({ state }) => state !== 'output-error')).toEqual([])
})

test('if the provider ends a reply in the middle of a call, the request is repeated', async () => {
  const provider = await startProvider()
  const id = AIProviderConfigIdSchema.parse('tests')
  const connection = { id, type: 'anthropic', apiKey: 'key', baseURL: provider.address, cacheIdentifier: 'tests' } as const
  // Calls `openTurns` itself because the connection needs the address of the started provider. The
  // result still goes into `turns`, where the cleanup looks for it.
  turns = await openTurns(provider, { connection, tools: watched().tools })
  const said = { parts: ['I look.', call('look', 'behind every door')] }
  // Writes the reply as the stream of events this type of provider sends, then cuts it before the
  // first event that contains `every`. The call has begun by then, but its input is incomplete and
  // no event says that the reply is over.
  const events = messagesSpeech.events(settle(said), 'model-large', {}).filter((event) => typeof event === 'string')
  const body = events
    .slice(
      0,
      events.findIndex((event) => event.includes('every')),
    )
    .join('')
  provider.answer({ status: 200, body, headers: EVENTS }, 'Here.')
  await turns.say('Look around')
  await turns.rest()
  // The cut is classed as transient, which is why a second request follows. The broken reply stays
  // in front of the good one.
  expect(repliesOf(await turns.transcript())).toMatchObject([{ metadata: { error: { classification: 'transient' } } }, {}])
  expect(textForMessage((await turns.transcript()).at(-1)!)).toBe('Here.')
})

test('a character that arrives in two halves is one character, and half of one does not break later requests', async () => {
  const answered = { execute: async () => ok({ cut: 'output \ud83d' }), readOnly: true }
  await open({ tools: { look: answered } })
  const headers = { 'content-type': 'text/event-stream' }
  const says = (delta: object) => `data: ${JSON.stringify({ id: 'a', choices: [{ index: 0, delta }] })}\n\n`
  const calls = { index: 0, id: 'c', type: 'function', function: { name: 'look', arguments: '{"name":"input \\ud83d"}' } }
  // The first two pieces split 😀 between them, and the second ends with another half that is never
  // completed. `JSON.stringify` writes such halves as escapes, so they survive the way through the
  // response.
  const body = [{ content: 'A \ud83d' }, { content: '\ude00 and \ud83d' }, { tool_calls: [calls] }].map(says).join('')
  const end = 'data: {"id":"a","choices":[{"index":0,"delta":{},"finish_reason":"tool_calls"}]}\n\ndata: [DONE]\n\n'
  turns.provider.answer({ status: 200, headers, body: body + end }, 'Fine.')
  await turns.say('person \ud83d')
  await turns.rest()
  const { text } = turns.provider.requests.at(-1)!
  // Neither the raw text nor an escape may bring a lone half into the next request, which would
  // otherwise carry it along for the rest of the chat.
  expect(text).not.toMatch(/\\ud83d/i)
  expect(text).toContain('A 😀 and \ufffd')
  // One replacement each for the input of the call, its output and the person's words, so all
  // three ways into the history are covered.
  expect(text.match(/(?:input|output|person) \ufffd/g)).toHaveLength(3)
  const stored = await turns.transcript()
  // Text that isn't well formed would turn the left side into `false`, which can't equal the list,
  // so one line checks both.
  expect(JSON.stringify(stored).isWellFormed() && stored.map(textForMessage)).toEqual(['person \ufffd', 'A 😀 and \ufffd', 'Fine.'])
})

test('a turn shows until when it waits for a provider that limits requests', async () => {
  await open()
  turns.provider.answer(refused(429, { message: 'slow' }, { 'retry-after-ms': '300' }), 'Here.')
  await turns.say('Hello')
  await turns.rest()
  const [limited, answered] = repliesOf(await turns.transcript())
  const { finishedAt, retryAt } = limited.metadata
  // The provider asks for 300 ms, and the waiting time counts from the end of the refused reply.
  expect(retryAt!.getTime() - finishedAt!.getTime()).toBeGreaterThanOrEqual(300)
  // The next reply must not begin before the promised time. One millisecond of slack allows for
  // timers and clock readings that don't agree exactly.
  expect(answered.metadata.createdAt.getTime()).toBeGreaterThanOrEqual(retryAt!.getTime() - 1)
  expect(textForMessage(answered)).toBe('Here.')
})

test('a turn that is stopped while it waits for a provider counts as stopped, not as failed', async () => {
  await open()
  // A minute is far longer than the test may take, so the turn can't end by simply waiting it out.
  turns.provider.answer(refused(429, { message: 'slow' }, { 'retry-after-ms': '60000' }))
  await turns.say('Hello')
  // A visible retry time proves that the turn is now waiting, which is the moment the stop is
  // meant to hit.
  await vi.waitFor(async () => expect(repliesOf(await turns.transcript())[0]?.metadata.retryAt).toBeDefined())
  turns.stop()
  await turns.rest()
  const [reply, ...more] = repliesOf(await turns.transcript())
  // The refusal is replaced by the stop, the retry time is gone so that no reader counts down to a
  // request that won't come, and no further reply follows.
  expect([reply.metadata.error, reply.metadata.retryAt, more]).toEqual([
    expect.objectContaining({ kind: 'aborted', reason: 'person' }),
    undefined,
    [],
  ])
})

test('a turn that waits for a provider continues at once with another model, and answers only once if two are chosen', async () => {
  await open()
  turns.provider.answer(refused(429, { message: 'slow' }, { 'retry-after-ms': '60000' }), { parts: ['Here', wait(50), '.'] })
  await turns.say('Hello')
  await vi.waitFor(async () => expect(repliesOf(await turns.transcript())[0]?.metadata.retryAt).toBeDefined())
  // Choosing a model cuts the minute short. The second choice comes once the new request has
  // arrived, and must not add another reply.
  turns.runAgain(turns.otherModel)
  await turns.provider.request(1)
  turns.runAgain(turns.otherModel)
  await turns.rest()
  const [, answered, ...more] = repliesOf(await turns.transcript())
  expect([textForMessage(answered), answered.metadata.modelId, more]).toEqual(['Here.', turns.otherModel.canonicalId, []])
})

test('a question whose reply failed is asked again, although the agent has answered news since', async () => {
  await open()
  turns.provider.answer(
    refused(400, { message: 'Bad request' }),
    'The tests ended.',
    refused(400, { message: 'Bad request' }),
    'It costs 12.',
  )
  await turns.say('What does it cost?')
  await turns.rest()
  await turns.tell(DATA_PART_SAMPLES.jobEvent)
  await turns.rest()
  // The first repeat is refused like the original, the second succeeds. The failed repeat must not
  // make the turn forget which question is still open.
  for (const _ of [1, 2]) {
    turns.runAgain(turns.model)
    await turns.rest()
  }
  const requests = await Promise.all([0, 1, 2, 3].map((at) => turns.provider.request(at)))
  // Requests 0 and 1 are the question and the news. Both repeats tell the model that the person
  // asks again, so it doesn't take the answer to the news for the end of the matter.
  expect(requests.map((request) => saidIn(request).at(-1)?.includes('they ask for it again'))).toEqual([false, false, true, true])
  // Failed replies have no text, hence the empty strings at the first and third place.
  expect(repliesOf(await turns.transcript()).map(textForMessage)).toEqual(['', 'The tests ended.', '', 'It costs 12.'])
})

test('a model may be silent for longer than requests usually wait', async () => {
  const usual = getGlobalDispatcher()
  // Sets limits of 1 ms for the whole process. Requests to a model that went through this
  // dispatcher would be in danger of failing during the silences below.
  setGlobalDispatcher(new Agent({ bodyTimeout: 1, headersTimeout: 1 }))
  try {
    let summary: Summary | undefined
    // Wraps the usual preparation to ask for a summary first. That covers both kinds of request:
    // the summary takes the first queued answer, the turn the second.
    const prepare: PrepareMessages = async (given) => {
      summary = await given.summarize?.([{ role: 'user', content: 'Hello' }])
      return prepareModelMessages(given)
    }
    await open({ stages: { prepareModelMessages: prepare } })
    const words = 'It was said at length. '.repeat(20).trim()
    // The summary is silent before it begins. The reply is silent before its start too, and holds
    // a pause of its own between its pieces.
    turns.provider.answer(
      () => wait(1500).then(() => words),
      () => wait(1500).then(() => ({ parts: ['Well, ', wait(1500), 'yes.'] })),
    )
    await turns.say('Is it so?')
    await turns.rest()
    expect(summary?.summary).toBe(words)
    expect((await turns.transcript()).map(textForMessage)).toEqual(['Is it so?', 'Well, yes.'])
  } finally {
    // The dispatcher belongs to the process and not to this test, so it is put back even if an
    // expectation fails.
    setGlobalDispatcher(usual)
  }
})

test('readers are told while a provider sends nothing, and no longer than that', async () => {
  await open()
  // Two pauses: one before the first word and one in the middle, so that the end of the silence
  // can be seen while the reply is still open.
  const [speaks, ends] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  turns.provider.answer({ parts: [speaks.promise, 'Well ', ends.promise, 'rested.'] })
  await turns.say('Go')
  const silentSince = async () =>
    unwrap(await ChatReads.transcript({ chatId: turns.chatId, sessionId: turns.sessionId })).at(-1)?.metadata.silentSince
  await expect.poll(silentSince, { timeout: 5000 }).toBeInstanceOf(Date)
  speaks.resolve()
  // The mark has to go as soon as words arrive and not at the end of the reply, which still waits
  // for `ends`.
  await expect.poll(silentSince, { timeout: 2000 }).toBeUndefined()
  ends.resolve()
  await turns.rest()
  const reply = (await turns.transcript()).at(-1)!
  expect([textForMessage(reply), reply.metadata.silentSince]).toEqual(['Well rested.', undefined])
})

test(
  'a provider that stops inside a sentence is told of after ten seconds, even if it keeps the connection alive',
  { timeout: 30_000 },
  async () => {
    // Twenty minutes, so the limit for silence can't end the turn while the test waits for the
    // notice.
    await open({ limits: { llmRequestChunkTimeoutMs: 1_200_000 } })
    const ends = Promise.withResolvers<void>()
    // Breaks off inside a word and then sends signs of life every 500 ms. These keep the
    // connection open but must not count as progress.
    turns.provider.answer({ parts: ['It can be lo', ends.promise, 'ng.'], stream: { aliveEveryMs: 500 } })
    await turns.say('Go')
    const reply = async () => unwrap(await ChatReads.transcript({ chatId: turns.chatId, sessionId: turns.sessionId })).at(-1)!
    await expect.poll(async () => (await reply()).metadata.silentSince, { interval: 200, timeout: 15_000 }).toBeInstanceOf(Date)
    const { metadata } = await reply()
    // The date tells when the silence began and not when it was noticed, so it lies about ten
    // seconds back when it first appears. 9,000 ms leaves a second of margin.
    expect(Date.now() - metadata.silentSince!.getTime()).toBeGreaterThan(9000)
    ends.resolve()
    await turns.rest()
    expect(textForMessage(await reply())).toBe('It can be long.')
  },
)

test('a reply continues after the computer was asleep for longer than the limit for silence', async () => {
  await open({ limits: { llmRequestChunkTimeoutMs: 500 } })
  const awake = Promise.withResolvers<void>()
  turns.provider.answer({ parts: ['Well ', awake.promise, 'rested.'] })
  await turns.say('Go')
  const said = async () => textForMessage(unwrap(await ChatReads.transcript({ chatId: turns.chatId, sessionId: turns.sessionId })).at(-1)!)
  await vi.waitFor(async () => expect(await said()).toContain('Well'))
  // Blocks the whole process while time passes.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1000)
  // The process was blocked for 1,000 ms with a limit of 500, so the timer for silence is overdue
  // when it wakes. The rest of the reply comes 20 ms later, so the overdue timer gets its chance
  // to end the turn first and must not take it.
  setTimeout(awake.resolve, 20)
  await turns.rest()
  expect(await said()).toBe('Well rested.')
})

test('a reply that reaches the length limit is continued a few times, and an interrupted call tells the model why', async () => {
  await open({ tools: watched().tools })
  // A reply that ends for its length; queued four times behind the one with the broken call.
  const cut = { parts: ['More.'], stop: 'length' as const }
  const event = (delta: object, end: string | null = null) =>
    `data: ${JSON.stringify({ id: 'a', model: 'm', choices: [{ index: 0, delta, finish_reason: end }] })}\n\n`
  // The arguments end inside a string, without the closing quote and brace, as when the limit
  // falls in the middle of a call.
  const half = { index: 0, id: 'c', type: 'function', function: { name: 'look', arguments: '{"name":"a long' } }
  const body = `${event({ tool_calls: [half] })}${event({}, 'length')}data: [DONE]\n\n`
  turns.provider.answer({ status: 200, headers: { 'content-type': 'text/event-stream' }, body }, cut, cut, cut, cut)
  await turns.say('Write a book')
  await turns.rest()
  const replies = repliesOf(await turns.transcript())
  // The broken call and four cut replies. After the fourth continuation the turn gives up,
  // although the last reply was cut off as well.
  expect(replies).toHaveLength(5)
  // What had arrived of the input is kept as a readable value, and the error names the limit, so
  // the model learns why the call didn't run.
  expect(callsOf(replies)).toMatchObject([
    { state: 'output-error', input: { name: 'a long' }, errorText: expect.stringContaining('limit') as string },
  ])
  // The last reply closes with a part for the reader that gives the number of continuations, while
  // each continued request can be told by its `output-limit` note.
  expect(replies.at(-1)?.parts.at(-1)).toMatchObject({ type: 'data-outputLimit', data: { continuations: 4 } })
  expect(replies[1].parts[0]).toMatchObject({ type: 'data-requestNote', data: { kind: 'output-limit' } })
})

test('an invalid input for a call is explained without repeating all of it', async () => {
  await open({ tools: watched().tools })
  // The input lacks `name` and carries 14,000 characters in a field the tool doesn't know. The
  // exact match below shows that none of these return in the error, where they would fill up the
  // next request.
  turns.provider.answer({ parts: [{ tool: 'look', input: { text: 'A whole book. '.repeat(1000) } }, call('look')] }, 'Done.')
  await turns.say('Write a book')
  await turns.rest()
  const ending = 'output-error: Invalid input for tool look: name: Invalid input: expected string, received undefined'
  expect(callsOf(await turns.transcript()).map(endOf)[0]).toBe(ending)
})

test('a call in which the model repeats the mark for a cleared text doesn’t run', async () => {
  const { log, tools } = watched()
  await open({ tools })
  // The mark stands for text that was taken out of an earlier request. Run with it, a tool that
  // changes things would write the mark in place of the text.
  turns.provider.answer({ parts: [call('change', '[5800 characters cleared from context]')] }, 'I write it anew.')
  await turns.say('Write it again')
  await turns.rest()
  expect(callsOf(await turns.transcript()).map(endOf)).toEqual([expect.stringMatching(/^output-error: The call did not run\./)])
  expect(log).toEqual([])
})

test('a run ends at its step limit, and a reply is corrected once', async () => {
  const notes = ['The link opens nothing.', 'Again.']
  // Each question for a note takes the next one off the list, so what is left shows how often the
  // hook was asked.
  await open({ limits: { maxStepCount: 3 }, stages: { endOfTurnNote: async () => notes.shift() }, tools: watched().tools })
  turns.provider.answer('See [it](a).', 'See it.', { parts: [call('look')] }, { parts: [call('look')] }, { parts: [call('look')] })
  await turns.say('Where?')
  await turns.rest()
  // `Again.` is still there: the corrected reply wasn't judged a second time, which prevents a run
  // from correcting itself without end.
  expect(notes).toEqual(['Again.'])
  expect(saidIn(turns.provider.requests.at(-1)!).at(-1)).toContain('The link opens nothing.')
  // Three replies with calls use up the three steps. The turn then writes a message of its own,
  // marked as synthetic, instead of sending a fourth request.
  await turns.say('Look for ever')
  await turns.rest()
  expect((await turns.transcript()).at(-1)).toMatchObject({
    metadata: { finishReason: 'max-steps', synthetic: true, modelId: 'synthetic', providerId: 'system' },
    parts: [{ type: 'data-maxSteps', data: { maxStepCount: 3 } }],
  })
})

test('a new message is answered before an earlier reply is corrected', async () => {
  let judged = 0
  const endOfTurnNote = async () => {
    // Just the first judgement has an effect: it sends a message while the reply is being judged,
    // then asks for a correction all the same. Later judgements have nothing to say.
    if (judged++) return undefined
    await turns.say('And when?')
    return 'The link opens nothing.'
  }
  await open({ stages: { endOfTurnNote } })
  turns.provider.answer('See [it](a).', 'At nine.')
  await turns.say('Where?')
  await turns.rest()
  expect(judged).toBe(2)
  // The correction gives way to the person's question and isn't slipped in with it. The second
  // judgement belongs to the answer `At nine.`.
  expect(saidIn(turns.provider.requests.at(-1)!).join()).not.toContain('The link opens nothing.')
})

test('a chat that is being deleted runs nothing, unless the deletion is canceled', async () => {
  await open()
  const { actor, chatId } = turns
  turns.provider.answer({ parts: [new Promise(() => {})] }, 'Back again.')
  await turns.say('Hello')
  // The reply has to be under way, so that the deletion is seen to end running work and not just
  // to refuse new work.
  await turns.provider.request(0)
  actor.send({ type: 'prepareToTrashChat', id: chatId })
  await turns.rest()
  // Said during the deletion, this must not start a session. `Back again.` therefore stays queued
  // for the message after the cancellation.
  await turns.say('Lost')
  expect(actor.sessionsOf(chatId)).toEqual([])
  // Lifts the block, after which the chat takes messages again as before.
  actor.send({ type: 'removeChatBeingTrashed', id: chatId })
  await turns.say('Still there?')
  await turns.rest()
  expect(textForMessage((await turns.transcript()).at(-1)!)).toBe('Back again.')
})

test.each<[string, SmallTool['execute'], string, number?]>([
  ['fails', async () => fail(new Error('No such file')), 'output-error: No such file'],
  ['fails without a word', async () => fail(new AggregateError([])), 'output-error: The tool failed and did not say why.'],
  ['throws', () => Promise.reject(new Error('boom')), "output-error: Something went wrong while running 'tool-tool': boom"],
  // oxlint-disable-next-line require-yield
  ['streams nothing', async function* () {}, 'output-error: The tool ended without an answer.'],
  ['never ends', () => new Promise(() => {}), 'output-error: The call was stopped because it took longer than 50 ms.', 50],
])('if a tool %s, the model still gets an answer', async (_, execute, ending, timeoutMs) => {
  // The time limit is spread in just for the row that has one, so the other tools don't carry a
  // `timeoutMs` at all.
  await open({ tools: { tool: { readOnly: true, execute, ...(timeoutMs && { timeoutMs }) } } })
  turns.provider.answer(
    {
      parts: [
        { ...call('tool'), id: 'same' },
        { ...call('tool'), id: 'other' },
      ],
    },
    'I see.',
  )
  await turns.say('Go')
  await turns.rest()
  const messages = await turns.transcript()
  // Two calls of the same tool with different ids each get their own ending. One failing call
  // neither hides the other nor stops the turn from asking the model again.
  expect(callsOf(messages).map(endOf)).toEqual([ending, ending])
  expect(textForMessage(messages.at(-1)!)).toBe('I see.')
})
