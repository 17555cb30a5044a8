/*
 * Drives wakes end to end: each test opens a chat against a local provider, sends it news through
 * `enqueueWake` or a published event, and compares the transcript and the number of requests with
 * what should have happened. POST requests stand for the model being asked, GET requests for the
 * list of models being read. Replies and the model list can be held back with promises, which puts
 * a wake at an exact point of a turn or of a lookup. `open` must run first in a test, because the
 * helpers use the shared `turns`, and the cleanup closes it.
 */
import { renameSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { ok, unwrap } from '@tesselwick/shared/result.ts'
import { chatAgents } from '@tesselwick/workspace/lib/chats/chat-agents.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { refusingDisks } from '@tesselwick/workspace/lib/files/refusing-disks.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { textForMessage } from '@tesselwick/workspace/lib/session-message/readings.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { NotePart } from '../../base/turns/session-notes.ts'
import { exceptionRecorder } from '../../base/capture-exception.ts'
import { publisher } from '../../base/publisher.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import {
  killBackgroundProcess,
  promoteBackgroundProcess,
  readBackgroundProcess,
} from '../../shell/processes/background/background-processes.ts'
import { startProgram } from '../../shell/processes/launch-program.fixture.ts'
import { startProvider, type Provider } from '../../../tests/provider/start-provider.ts'
import { openTurns, type TurnsOptions } from '../session/turns.fixture.ts'
import { stopAgents } from '../stop.ts'
import { enqueueWake, writeWaitingWakes, type Wake } from './enqueue-wake.ts'
import { JOB_WAKE_DEBOUNCE_MS } from './job-wakes.ts'
import { signInWaiters } from './sign-in-wakes.ts'
import { startWakes } from './start-wakes.ts'

let turns: Awaited<ReturnType<typeof openTurns<Provider>>>
let stop = () => {}
const errors: unknown[] = []
async function open(options: TurnsOptions = {}) {
  // The options come after the defaults, so a test that passes its own `stages.hooks` replaces the
  // sign-in hook instead of adding to it.
  turns = await openTurns(await startProvider(), {
    ...options,
    stages: { hooks: [signInWaiters], ...options.stages },
  })
  stop = startWakes({ workspaceRef: turns.actor })
}
/**
 * A wake needs this in a chat where nothing has answered yet: `modelURIFor` then finds no model in
 * the history either, and `wakeModel` throws.
 */
const chooseModel = async () => {
  const { chatId, model, sessionId } = turns
  unwrap(await ChatWrites.setting(chatId, sessionId, { field: 'model', value: model.uri }))
}
beforeEach(() => void exceptionRecorder.from((error) => errors.push(error)).give())
// An exception that was captured in the background fails the test here, even if its own
// expectations passed. `splice` empties the list, so that one test's errors don't fail the next.
afterEach(async () => {
  stop()
  await turns.close()
  const unseen = errors.splice(0)
  if (unseen.length) throw new AggregateError(unseen, unseen.join('; '))
})

/**
 * The events share one id, so the tests tell them apart by their command.
 */
const news = (...commands: string[]): NotePart => ({
  type: 'data-jobEvent',
  data: { events: commands.map((command) => ({ command, durationMs: 1, id: 'bg_1', logFilePath: 'log', status: 'exited' as const })) },
})
const commandsIn = (part: NotePart) => (part.type === 'data-jobEvent' ? part.data.events.map(({ command }) => command) : [])
/**
 * The overrides come last, so a test can replace the chat, the news or the timing. Without
 * `debounceMs` or `key`, the wake has neither.
 */
const wake = (more: Partial<Wake> = {}) => enqueueWake({ chatId: turns.chatId, part: news('make'), workspaceRef: turns.actor, ...more })
/** Each message as its text, or as the news that it contains. */
const linesOf = (messages: readonly SessionMessage[]) =>
  messages.map((message) => textForMessage(message) || message.parts.flatMap((part) => commandsIn(part as NotePart)).join() || '-')
const lines = async () => linesOf(await turns.transcript())
const asked = () => turns.provider.requests.filter(({ method }) => method === 'POST')

/** Makes the next lookup of a model wait until the list of models is released. */
function forgetModels() {
  // The caller has to resolve `listed`, or the lookup hangs, and restore `unknown`, or the cache
  // keeps answering that it knows nothing.
  const listed = Promise.withResolvers<void>()
  const isList = ({ method }: { method: string }) => method === 'GET'
  const data = turns.provider.models.map((id) => ({ id, object: 'model', created: 1_700_000_000, owned_by: 'tests' }))
  turns.provider.answerWhen(isList, () => listed.promise.then(() => ({ status: 200, body: { object: 'list', data } })))
  // Clears everything known about the list, both here and in the request cache.
  const { getAIProviderConfigs, modelCache } = turns.actor.workspaceConfig
  getAIProviderConfigs!()[0].apiKey = 'another'
  const unknown = vi.spyOn(modelCache!, 'read').mockReturnValue(undefined)
  return { listed, unknown }
}

test('a wake for an idle session waits for a turn that started while its model was looked up', async () => {
  await open()
  await chooseModel()
  const { listed, unknown } = forgetModels()
  const before = turns.provider.requests.length
  const reply = Promise.withResolvers<void>()
  turns.provider.answer({ parts: ['You are ', reply.promise, 'welcome.'] }, 'It is built.')

  const woken = wake({ debounceMs: 1, restingOnly: true })
  // One more request means that the wake is past its debounce and is now held in the model lookup.
  // Only then does the person's message start a turn.
  await vi.waitFor(() => expect(turns.provider.requests.length).toBeGreaterThan(before))
  unknown.mockRestore()
  await turns.say('Thanks')
  await vi.waitFor(() => expect(asked()).toHaveLength(1))
  listed.resolve()
  await pause(100)
  // The dash is the reply, whose text isn't in the transcript yet. The news is missing, although
  // its model has been found by now.
  expect(await lines()).toEqual(['Thanks', '-'])
  expect(chatAgents().hasWakeOnItsWay(turns.chatId)).toBe(false)
  reply.resolve()
  await woken
  await turns.rest()
  // The news comes after the finished reply and not in the middle of it.
  expect(await lines()).toEqual(['Thanks', 'You are welcome.', 'make', 'It is built.'])
})

test('news that the disk refuses reaches the agent once the disk takes it', async () => {
  await open()
  await chooseModel()
  turns.provider.answer('It is built.')
  const { dataDir } = workspaceLayout(getWorkspaceConfig().rootDir)
  // The model setting has to be on disk before the folder is moved away, because otherwise its
  // write could be refused as well.
  await ChatWrites.landed(turns.chatId)
  renameSync(dataDir, `${dataDir}-away`)
  const woken = wake()
  // Shows that a write was really refused before the folder comes back. Without this wait, the
  // note might be saved at the first try.
  await vi.waitFor(() => expect(refusingDisks.get()).toHaveLength(1))
  renameSync(`${dataDir}-away`, dataDir)
  await woken
  await turns.rest()
  expect(await lines()).toEqual(['make', 'It is built.'])
})

test('a background process that ended by itself wakes its session once, unless the agent read about it or somebody stopped it', async () => {
  await open()
  await chooseModel()
  // Answers each request alike, so that an unwanted second wake would show in the count of
  // requests.
  turns.provider.answerWhen(({ method }) => method === 'POST', 'I see.')
  const settled: unknown[] = []
  const unsubscribe = publisher.subscribe('backgroundProcess.settled', (end) => settled.push(end))
  const run = (script: string) => {
    const handle = startProgram('sh', ['-c', script])
    return unwrap(promoteBackgroundProcess({ chatId: turns.chatId, sessionId: turns.sessionId, handle })).id
  }
  const { sessionId } = turns
  // Reading a process that has ended marks it as reported, which leaves no news of it.
  await readBackgroundProcess({ id: run('true'), sessionId, waitMs: 5000 })
  const endless = run('sleep 60')
  // The end of a killed process carries `stoppedBy`, for which `startJobWakes` enqueues nothing.
  await killBackgroundProcess({ by: 'user', id: endless, sessionId })
  // These two end about 0.1 seconds apart, well within the debounce of one second, and share the
  // session's key. They therefore become one note with both commands.
  run('sleep 0.1; exit 3')
  run('sleep 0.2')
  // All four ends are announced, including the two that must not wake anybody.
  await vi.waitFor(() => expect(settled).toHaveLength(4))
  expect(chatAgents().hasWakeOnItsWay(turns.chatId)).toBe(true)
  await vi.waitFor(async () => expect(await lines()).toEqual(['sh -c sleep 0.1; exit 3,sh -c sleep 0.2', 'I see.']))
  // Waits longer than the debounce, so that a second wake would have had time to start its turn.
  await pause(JOB_WAKE_DEBOUNCE_MS + 100)
  expect(asked()).toHaveLength(1)
  expect(chatAgents().hasWakeOnItsWay(turns.chatId)).toBe(false)
  unsubscribe()
})

test('an agent that wakes itself again and again stops at its limit, until the person wants it to go on', async () => {
  await open({ limits: { maxStepCount: 3 } })
  await chooseModel()
  const { chatId, model, sessionId } = turns
  turns.provider.answerWhen(({ method }) => method === 'POST', 'I start it again.')
  // Five wakes are more than the limit of three allows. Each turn comes to rest before the next
  // wake, so that the news can't be gathered into one turn.
  const wakeOften = async () => {
    for (let times = 0; times < 5; times++) {
      await wake()
      await turns.rest()
    }
  }
  await turns.say('Keep it running')
  await turns.rest()
  await wakeOften()
  // One request for the person's message and two for wakes reach the limit of three. The other
  // three wakes ask nothing.
  expect(asked()).toHaveLength(3)
  expect((await turns.transcript()).at(-1)?.metadata.finishReason).toBe('max-steps')

  await turns.say('Go on.')
  await turns.rest()
  await wakeOften()
  // The new message starts the count again: one request for it and two for wakes, so 3 + 3 = 6.
  expect(asked()).toHaveLength(6)

  unwrap(await ChatWrites.setting(chatId, sessionId, { field: 'askedAgain', value: StoreId.newMessageId() }))
  turns.runAgain(model)
  await turns.rest()
  await wake({ part: { type: 'data-signedIn', data: { waitedFor: 'image' } } })
  await turns.rest()
  await wakeOften()
  // Running again adds one request, which makes seven. The sign-in news then begins a new count of
  // three, itself and two wakes, which makes ten. If it didn't begin a new count, the total would
  // be nine.
  expect(asked()).toHaveLength(10)
})

test('news of a chat that may not continue through another connection yet is noted, and starts a turn once it may', async () => {
  await open()
  const { chatId, model, sessionId } = turns
  // Changes only the connection in the model's address; the model itself stays the same.
  const value = model.uri.replace(/providerConfigId=[^&]+/, 'providerConfigId=company')
  unwrap(await ChatWrites.setting(chatId, sessionId, { field: 'model', value }))
  await wake()
  await wake({ part: news('test') })
  expect(await lines()).toEqual(['make', 'test'])
  expect(asked()).toHaveLength(0)

  turns.provider.answer('Built.')
  await chooseModel()
  // The event is published twice to show that the kept news still starts a single turn, which
  // answers both notes.
  for (let time = 0; time < 2; time++) publisher.publish('provider-config.updated', null)
  await vi.waitFor(async () => expect(await lines()).toEqual(['make', 'test', 'Built.']))
  expect(asked()).toHaveLength(1)
})

test('news that is waiting when the app ends is saved, and starts no turn', async () => {
  await open()
  await chooseModel()
  const reply = Promise.withResolvers<void>()
  turns.provider.answer({ parts: ['Well ', reply.promise] })
  await turns.say('Go')
  await vi.waitFor(() => expect(asked()).toHaveLength(1))
  // The first wake waits for the running turn to end, the second for its debounce.
  const wakes = [wake({ debounceMs: 1, restingOnly: true }), wake({ debounceMs: 50, key: 'tasks', part: news('test') })]
  // After 20 ms the first debounce of 1 ms is over and the second of 50 ms isn't, so both kinds of
  // waiting are covered.
  await pause(20)
  await writeWaitingWakes()
  // The promises must settle even though no turn follows, or a caller that awaits its wake would
  // hang.
  await Promise.all(wakes)
  // Even later news.
  await wake({ part: news('lint') })
  reply.resolve()
  await turns.rest()
  // Outlasts the debounce of 50 ms, so that a timer left running would show as a second request.
  await pause(100)
  expect((await turns.transcript()).flatMap(({ parts }) => parts.flatMap((part) => commandsIn(part as NotePart)))).toEqual([
    'make',
    'test',
    'lint',
  ])
  expect(asked()).toHaveLength(1)
})

test('news that is waiting when the person stops the chat is saved, and starts no turn', async () => {
  await open()
  await chooseModel()
  // Both wakes are still in their debounce when the chat is stopped.
  const woken = [wake({ debounceMs: 50, key: 'tasks' }), wake({ debounceMs: 50, part: news('test'), restingOnly: true })]
  await stopAgents({ id: turns.chatId }, turns.actor)
  await Promise.all(woken)
  await pause(100)
  await turns.rest()
  expect(await lines()).toEqual(['make', 'test'])

  const { listed, unknown } = forgetModels()
  const late = wake({ part: news('lint') })
  // The note is saved before the model is known, so the stop that follows reaches the wake during
  // its lookup.
  await vi.waitFor(async () => expect(await lines()).toEqual(['make', 'test', 'lint']))
  await stopAgents({ id: turns.chatId }, turns.actor)
  // The lookup succeeds only after the stop, and even so must not start a turn.
  listed.resolve()
  await late
  unknown.mockRestore()
  await turns.rest()
  expect(asked()).toEqual([])
})

test('news that arrives together is one note and one turn, and a deleted chat gets none', async () => {
  await open()
  await chooseModel()
  turns.provider.answer('Two things.')
  const merge = (one: NotePart, other: NotePart) => news(...commandsIn(one), ...commandsIn(other))
  const touched: unknown[] = []
  const options = { beforeNote: async (part: NotePart) => touched.push(commandsIn(part)), debounceMs: 50, key: 'tasks', merge }
  // The wakes share a key and arrive within the debounce. The first two are merged; the third
  // one's `merge` returns undefined, and its news is left out while the earlier news stays.
  await Promise.all([
    wake({ ...options, part: news('a') }),
    wake({ ...options, part: news('b') }),
    wake({ ...options, part: news('c'), merge: () => undefined }),
  ])
  // Neither a chat that doesn't exist nor a part that turns out to be undefined is an error: both
  // calls resolve and write nothing.
  await wake({ chatId: '2026-01-01-gone-abc123' as Wake['chatId'] })
  await wake({ part: () => undefined })
  await turns.rest()
  expect(await lines()).toEqual(['a,b', 'Two things.'])
  // `beforeNote` runs once, with the merged news, and not once for each wake.
  expect(touched).toEqual([['a', 'b']])
})

test('a chat without a model says why there is no answer', async () => {
  await open()
  await expect(wake()).rejects.toThrow('The chat has no model chosen')
  // The news is kept although no turn can start. The failure follows as a message without parts,
  // whose reason is in its metadata.
  const [note, failed] = await turns.transcript()
  expect(note.parts).toHaveLength(1)
  expect(failed).toMatchObject({ parts: [], metadata: { finishReason: 'error', error: { message: 'The chat has no model chosen' } } })
})

test('a failed image is requested again once the person has signed in, but not after they wrote something else', async () => {
  const failure = { state: 'failure', errorType: 'no-image-model', errorMessage: 'Nothing makes images.' }
  // The tool itself succeeds and reports the failure in its output, which is where
  // `isWaitingOnSignIn` looks for it.
  await open({ tools: { generate_image: { readOnly: false, execute: async () => ok(failure) } } })
  const ask = { parts: [{ tool: 'generate_image', input: { name: 'cat' } }] }
  // The answers are used in order: three for the cat, one for the wake after signing in, two for
  // the dog and one for "Forget it". That makes the seven requests counted at the end.
  turns.provider.answer(ask, ask, 'Please sign in.', 'Here it is.', ask, 'Please sign in.', 'Never mind.')
  await turns.say('Draw a cat')
  await turns.rest()
  publisher.publish('account.signedIn', null)
  await vi.waitFor(async () => expect((await lines()).at(-1)).toBe('Here it is.'))
  await turns.rest()
  await turns.say('And a dog')
  await turns.rest()
  // A typed message after the failed image ends the waiting, so the next sign-in finds no session
  // to wake.
  await turns.say('Forget it')
  await turns.rest()
  publisher.publish('account.signedIn', null)
  await pause(50)
  expect(asked()).toHaveLength(7)
})

test('a failed image is requested again in the same turn if the person signs in in the meantime', async () => {
  const failure = { state: 'failure', errorType: 'no-image-model', errorMessage: 'Nothing makes images.' }
  await open({ tools: { generate_image: { readOnly: false, execute: async () => ok(failure) } } })
  await chooseModel()
  const reply = Promise.withResolvers<void>()
  // The second reply is held halfway, which keeps the turn running after the image has failed. The
  // third answers the news of the sign-in.
  turns.provider.answer(
    { parts: [{ tool: 'generate_image', input: { name: 'cat' } }] },
    { parts: ['Please sign in. ', reply.promise, 'The rest is done.'] },
    'Here it is.',
  )
  await turns.say('Draw a cat, and do the rest')
  await vi.waitFor(() => expect(asked()).toHaveLength(2))
  // The turn hasn't ended, so the session is known only because `begins` added it. The failed call
  // is already in the transcript, where `wakeWaiting` finds it.
  publisher.publish('account.signedIn', null)
  // The news must be in the transcript while the reply is still held, which shows that it was
  // written during the turn.
  await vi.waitFor(async () => expect((await turns.transcript()).at(-1)?.parts).toMatchObject([{ type: 'data-signedIn' }]))
  reply.resolve()
  await turns.rest()
  expect((await lines()).at(-1)).toBe('Here it is.')
  expect(asked()).toHaveLength(3)
})
