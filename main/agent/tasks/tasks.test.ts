/*
 * Runs whole tasks against a scripted provider and checks what the chat says, what it is told and
 * what the task list shows. Replies to a task are chosen by the text of its request, while those
 * to the chat are mostly taken from a queue in order. Promises inside replies hold a task at a
 * chosen point, and vi.waitFor waits for each state before the next action, because tasks, reports
 * and the chat's turns run side by side. One chat is open per test and is closed after it.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import path from 'node:path'
import type { ListedTask } from '@tesselwick/workspace/lib/transcript/listed-task.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { textForMessage } from '@tesselwick/workspace/lib/session-message/readings.ts'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { startProvider, type Provider } from '../../../tests/provider/start-provider.ts'
import { stopAgents } from '../stop.ts'
import { hasWakeOnItsWay } from '../wakes/on-its-way.ts'
import type { TurnsOptions } from '../session/turns.fixture.ts'
import { MAX_OUTPUT_LIMIT_RUN } from '../step/turn-note.ts'
import { createTurnStages } from '../turn-stages.ts'
import { goOnWith } from './hand-work.ts'
import { listedTasks, liveTasks } from './live-tasks.ts'
import { taskBrowser } from './services.ts'
import { checkOverdue } from './reports/overdue.ts'
import { messagesOf, turnStartIn } from './reports/task-event.ts'
import { interruptTasksForQuit } from './start-tasks.ts'
import { openTasks, shell, startingTasks } from './tasks.fixture.ts'

/**
 * Shared by the helpers and the tests. A test has to call open before it uses this, and once at
 * most, since afterEach closes just the latest chat.
 */
let chat: Awaited<ReturnType<typeof openTasks<Provider>>>
const open = async (provider?: Provider, options?: TurnsOptions) => (chat = await openTasks(provider ?? (await startProvider()), options))
afterEach(() => chat.close())

/** Only a task's requests contain this text, not those of its chat. */
const OF_TASK = 'carrying on in the background while the conversation goes on without you'
/** Answers a task's requests with these replies, one after the other. */
function answerTask(provider: Provider, words: string, ...answers: Parameters<Provider['answer']>) {
  // One command can name several tasks, so finding the words somewhere in the request wouldn't
  // tell siblings apart. They have to come after the last OF_TASK. A later message to the task
  // must therefore repeat its TASK words, as the one sent to t1 further below does.
  const isIts = (text: string) => text.includes(OF_TASK) && text.lastIndexOf(`TASK ${words}`) > text.lastIndexOf(OF_TASK)
  provider.answerWhen(
    ({ text }) => isIts(text),
    (request) => {
      const answer = answers.shift() ?? 'There is nothing left to say.'
      // A function is called when its request arrives, which lets a reply have an effect at that
      // moment, such as setting the clock.
      return typeof answer === 'function' ? answer(request) : answer
    },
  )
}
/**
 * A reply that contains this stays open until something stops it.
 */
const endless = new Promise(() => {})

test('a chat starts a task, continues without it, and tells the person the result', async () => {
  const { chatId, provider } = await open()
  const work = Promise.withResolvers<void>()
  answerTask(
    provider,
    'prices',
    { parts: [shell('echo 12')] },
    { parts: [work.promise, 'The blue one is cheapest.\n```files\nprices.md\n```'] },
  )
  // The second reply ends the chat's own turn while the task is still held. The third answers the
  // turn that the task's report starts.
  provider.answer({ parts: [startingTasks('prices')] }, 'I am on it.', 'Take the blue one.')
  const seen: ListedTask[] = []
  const following = new AbortController()
  // Collects each state of the first task in the background. The loop ends when following is
  // aborted, so followed must be awaited before seen is compared as a whole.
  const followed = (async () => {
    for await (const [task] of liveTasks(chatId, following.signal)) if (task) seen.push(task)
  })()
  await chat.say('Which one is cheapest?')
  await vi.waitFor(async () => expect(await chat.said()).toEqual(['I am on it.']))
  const [task] = await chat.tasks()
  expect(task).toMatchObject({ handle: 't1', title: 'TASK prices' })
  await vi.waitFor(() => expect(chat.actor.sessionsOf(chatId).map(({ sessionId }) => sessionId)).toEqual([task.id]))
  await vi.waitFor(() => expect(seen.at(-1)?.step).toBe('Working'))
  work.resolve()
  await vi.waitFor(async () => expect(await chat.said()).toEqual(['I am on it.', 'Take the blue one.']))
  const { id: sessionId } = task
  const summary = expect.stringContaining('The blue one') as string
  expect(await chat.told()).toEqual([[expect.objectContaining({ files: ['prices.md'], handle: 't1', sessionId, status: 'done', summary })]])

  // The provider's cache already contains what the chat has sent.
  const [asked, ofTask] = [await provider.request(0), provider.requests.find(({ text }) => text.includes(OF_TASK))!]
  const sent = asked.body.messages as unknown[]
  // The task's request has to begin with exactly the messages that the chat sent first, or the
  // cached part couldn't be used again.
  expect((ofTask.body.messages as unknown[]).slice(0, sent.length)).toEqual(sent)

  // The task never seems idle before its work is done.
  await vi.waitFor(() => expect(seen.at(-1)?.working).toBe(false))
  following.abort()
  await followed
  const lines = seen.map(({ status, working }) => `${working} ${status.kind}: ${status.line}`)
  // Repeats are folded by the Set, which keeps first occurrences in order. Any idle state in
  // between would show up as a third line.
  expect(Array.from(new Set(lines))).toEqual(['true running: Working', 'false done: The blue one is cheapest.'])
  expect(seen.at(-1)).toMatchObject({ chatId, id: sessionId, slices: [{ line: 'The blue one is cheapest.' }], stoppable: false })
})

test('a chat is told that a report was cut off at the output limit, even if the clock was set back', async () => {
  const { provider } = await open()
  const half = () => {
    // Just Date is faked, so real timers still drive the waiting. Each cut-off reply moves the
    // clock back a minute, so later messages can carry earlier times than those before them.
    vi.useFakeTimers({ now: Date.now() - 60_000, toFake: ['Date'] })
    return { parts: ['The first half'], stop: 'length' as const }
  }
  // The array holds the function itself and not its result, so the clock moves once per request.
  // This many cut-offs in a row end the task.
  answerTask(provider, 'long', ...Array.from({ length: MAX_OUTPUT_LIMIT_RUN }, () => half))
  provider.answer({ parts: [startingTasks('long')] }, 'I am on it.', 'Half of it is there.')
  await chat.say('Compare all of them')
  await vi.waitFor(async () => expect(await chat.said()).toEqual(['I am on it.', 'Half of it is there.']))
  vi.useRealTimers()
  const told = provider.requests.at(-1)!.text
  // The request is compared as raw JSON text, in which a line break is a backslash and an n.
  expect(told).toContain('ended before it was through.\\n  Its report: The first half\\n  How it ended: Cut off at the output limit')
  expect(told).toContain('A message carries it on: `tesselwick task send t1`')
})

test('a finished report reaches the chat even if the step that corrects its links fails or is stopped', async () => {
  // Replies that begin with Wrote get a note and so another step. The partial Wro doesn't match,
  // so it asks for no further correction.
  const stages = createTurnStages({
    endOfTurnNote: async ({ messages }) => (textForMessage(messages.at(-1)!).startsWith('Wrote') ? 'A link opens nothing.' : undefined),
  })
  const { actor, chatId, provider } = await open(undefined, { stages })
  // The correction of the first task fails at the provider, and that of the second hangs until it
  // is stopped. In both cases the finished report before it must remain the summary.
  answerTask(provider, 'one', 'Wrote one.', { status: 400, body: { error: { message: 'No' } } })
  answerTask(provider, 'two', 'Wrote two.', { parts: ['Wro', endless] })
  provider.answerWhen(({ text }) => text.includes('News of '), 'So it is.')
  provider.answer({ parts: [startingTasks('one', 'two')] }, 'Begun.')
  await chat.say('Do both')
  await vi.waitFor(async () => expect((await chat.told()).flat()).toMatchObject([{ handle: 't1', status: 'done', summary: 'Wrote one.' }]))
  const two = (await chat.tasks()).find(({ handle }) => handle === 't2')!
  // Waits until the partial correction is stored, so the stop really falls in the middle of that
  // step.
  await vi.waitFor(async () => expect(await chat.said(two.id)).toEqual(['Wrote two.', 'Wro']))
  await stopAgents({ id: chatId, sessionId: two.id }, actor)
  await vi.waitFor(async () =>
    expect((await chat.told()).flat().slice(1)).toMatchObject([{ handle: 't2', stoppedBy: 'person', summary: 'Wrote two.' }]),
  )
})

test('eight simultaneous tasks are reported once each, in the order in which they ended, except one that the chat stopped', async () => {
  const { actor, chatId, provider } = await open()
  const names = ['one', 'two', 'three', 'four', 'five', 'six', 'seven', 'eight']
  const work = new Map(names.map((name) => [name, Promise.withResolvers<void>()]))
  for (const name of names)
    answerTask(provider, name, { parts: [shell(`echo ${name}`)] }, { parts: [work.get(name)!.promise, `Did ${name}.`] })
  provider.answerWhen(({ text }) => text.includes('News of '), 'So it is.')
  // The chat stops t8 itself with a command in its second turn, so it needs no report about that
  // one.
  provider.answer({ parts: [startingTasks(...names)] }, 'Begun.', { parts: [shell('tesselwick task stop t8')] }, 'Stopped.')
  await chat.say('Do all of it')
  await vi.waitFor(async () => expect(await chat.said()).toEqual(['Begun.']))
  await chat.say('Not the eighth')
  await vi.waitFor(async () => expect(await chat.said()).toEqual(['Begun.', 'Stopped.']))
  const tasks = new Map((await chat.tasks()).map((task) => [task.title.replace('TASK ', ''), task]))
  const isOver = (name: string) => !actor.sessionsOf(chatId).some(({ sessionId }) => sessionId === tasks.get(name)?.id)

  // Each task is released after the one before it is over. This fixes the order of the endings,
  // which differs from the order in which they were started.
  for (const name of ['three', 'one', 'two']) {
    work.get(name)!.resolve()
    await vi.waitFor(() => expect(isOver(name)).toBe(true))
  }
  await stopAgents({ id: chatId, sessionId: tasks.get('seven')!.id }, actor)
  for (const name of ['six', 'five', 'four']) {
    work.get(name)!.resolve()
    await vi.waitFor(() => expect(isOver(name)).toBe(true))
  }
  // Eight tasks less the one that the chat stopped make seven. The rest that follows gives a
  // duplicate or an eighth report time to appear before the lists are compared.
  await vi.waitFor(async () => expect((await chat.told()).flat()).toHaveLength(7))
  await chat.rest()
  const told = (await chat.told()).flat()
  expect(told.filter(({ stoppedBy }) => !stoppedBy).map(({ summary }) => summary)).toEqual(
    ['three', 'one', 'two', 'six', 'five', 'four'].map((name) => `Did ${name}.`),
  )
  expect(told.filter(({ stoppedBy }) => stoppedBy)).toEqual([
    expect.objectContaining({ ended: 'Stopped by the user while working', handle: 't7', stoppedBy: 'person' }),
  ])
  // Both stops are recorded on the tasks themselves, including the one that the chat wasn't told
  // about.
  expect((await chat.tasks()).flatMap(({ handle, stoppedBy }) => (stoppedBy ? `${handle} ${stoppedBy}` : [])).toSorted()).toEqual([
    't7 person',
    't8 agent',
  ])
})

test('a task that was cut off or failed goes on under its one card, and one to which the chat sends more gets another', async () => {
  const { actor, chatId, provider } = await open()
  // The text repeats TASK one so that answerTask still recognises the request as belonging to t1.
  const sendingOn = { parts: [shell("tesselwick task send t1 <<'EOF'\nTASK one: and the red one?\nEOF")] }
  answerTask(provider, 'one', { parts: ['The blue one is ', endless] }, 'is cheapest.', { parts: ['Let me ', endless] }, 'It is red.')
  // The header keeps the request from being retried, which would use up the reply meant for the
  // continuation.
  answerTask(provider, 'two', { status: 503, headers: { 'x-should-retry': 'false' } }, 'Did two.')
  // Once the person has asked about the red one, the chat's requests contain those words and take
  // their replies from the queue below instead.
  provider.answerWhen(({ text }) => text.includes('News of ') && !text.includes('red one'), 'So it is.')
  provider.answer({ parts: [startingTasks('one', 'two')] }, 'Begun.', sendingOn, 'Asked.', sendingOn, 'Asked again.', 'It is.')
  await chat.say('Do both')
  const taskNow = async (handle: string) => (await listedTasks(chatId, [])).find((task) => task.handle === handle)!
  const rests = (handle: string, line: string) =>
    vi.waitFor(async () => expect(await taskNow(handle)).toMatchObject({ status: { line }, working: false }))
  const goOn = async (handle: string) =>
    goOnWith(
      (await chat.tasks()).find((task) => task.handle === handle)!,
      actor,
    )
  await vi.waitFor(async () => expect(await chat.said((await taskNow('t1')).id)).toEqual(['The blue one is']))
  // Stops the task as the end of the app would, without waking the chat.
  actor.send({ type: 'stopSessions', id: chatId, notice: { by: 'app', wakesChat: false }, sessionId: (await taskNow('t1')).id })
  await rests('t1', 'Interrupted when the app closed')
  await vi.waitFor(async () => expect(await taskNow('t2')).toMatchObject({ status: { kind: 'failed' }, working: false }))

  // Going on with t1 twice at once must start it once. A second start would take the next reply,
  // which hangs, and t1 wouldn't come to rest with this line.
  await Promise.all([goOn('t1'), goOn('t1'), goOn('t2')])
  await rests('t1', 'The blue one is cheapest.')
  await rests('t2', 'Did two.')
  expect((await chat.told()).flat()).toContainEqual(expect.objectContaining({ handle: 't1', status: 'overdue' }))
  // What is done doesn't begin again.
  await goOn('t2')
  // Going on clears the mark of the interruption, and both tasks still have a single slice. Each
  // message that the chat sends later adds one, which makes three at the end.
  expect((await taskNow('t1')).stoppedBy).toBeUndefined()
  expect([(await taskNow('t1')).slices.length, (await taskNow('t2')).slices.length]).toEqual([1, 1])

  await chat.say('And the red one?')
  await vi.waitFor(async () => expect(await chat.said((await taskNow('t1')).id)).toContain('Let me'))
  await stopAgents({ id: chatId, sessionId: (await taskNow('t1')).id }, actor)
  await rests('t1', 'Stopped')
  await chat.say('Do ask')
  await rests('t1', 'It is red.')
  expect((await taskNow('t1')).slices).toMatchObject([{ line: 'The blue one is cheapest.' }, { stopped: true }, { line: 'It is red.' }])
})

test('stopping the chat while it starts tasks leaves none of them running', async () => {
  const { actor, chatId, provider } = await open()
  provider.answerWhen(({ text }) => text.includes(OF_TASK), { parts: [endless] })
  provider.answer({ parts: [startingTasks('one', 'two', 'three')] })
  await chat.say('Do all of it')
  // Polls every millisecond to catch the moment when t2 exists and t3 doesn't yet.
  const second = await vi.waitFor(async () => (await chat.tasks()).find(({ handle }) => handle === 't2')!.id, { interval: 1 })
  await stopAgents({ id: chatId }, actor)
  // An empty list of sessions could also mean that t2 hadn't begun, so its messages have to be
  // there before the list is checked.
  await vi.waitFor(async () => expect(await messagesOf({ chatId, id: second })).not.toEqual([]))
  await vi.waitFor(() => expect(actor.sessionsOf(chatId)).toEqual([]))
  expect(await chat.tasks()).toHaveLength(2)
})

test('a task that finished just before the person stopped its chat starts no turn there', async () => {
  const { actor, chatId, provider } = await open()
  const [asked, answered] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  // Holds the task between the end of its work and its report: asked tells the test that this
  // point is reached, and answered lets it continue.
  const browser = { openTabsOf: async () => (asked.resolve(), await answered.promise, []), endCommandsOf: async () => {} }
  onTestFinished(taskBrowser.from(browser).give())
  answerTask(provider, 'one', 'Did it.')
  provider.answer({ parts: [startingTasks('one')] }, 'Begun.', 'It is done.')
  await chat.say('Do it')
  await asked.promise
  await vi.waitFor(() => expect(actor.sessionsOf(chatId)).toEqual([]))
  await stopAgents({ id: chatId }, actor)
  // The report is released after the stop. It must still be written into the chat, but without a
  // wake, so the queued reply about it stays unused.
  answered.resolve()
  await vi.waitFor(async () => expect((await chat.told()).flat()).toMatchObject([{ summary: 'Did it.' }]))
  await vi.waitFor(() => expect(hasWakeOnItsWay(chatId)).toBe(false))
  await chat.rest()
  expect(await chat.said()).toEqual(['Begun.'])
})

test('when the app quits, the chat records what had ended and what was interrupted, and starts no turn', async () => {
  const { actor, chatId, provider } = await open()
  const work = Promise.withResolvers<void>()
  answerTask(provider, 'done', { parts: [work.promise, 'Did it.'] })
  answerTask(provider, 'calls', { parts: [shell('sleep 60')] })
  answerTask(provider, 'writes', { parts: ['Let me ', endless] })
  provider.answer({ parts: [startingTasks('done', 'calls', 'writes')] }, 'Begun.')
  await chat.say('Do all of it')
  // All three tasks have to be truly under way, and the call of t2 started, or quitting would find
  // less to interrupt.
  await vi.waitFor(async () => {
    const [calls] = (await chat.tasks()).filter(({ handle }) => handle === 't2')
    const started = (await messagesOf(calls)).flatMap(({ parts }) => parts.filter((part) => isToolPart(part) && part.metadata.startedAt))
    expect(started).toHaveLength(1)
    expect(actor.sessionsOf(chatId)).toHaveLength(3)
    const begun = await Promise.all((await chat.tasks()).map(async (task) => turnStartIn(await messagesOf(task))))
    expect(begun.filter(Boolean)).toHaveLength(3)
  })

  // If tasks run for long, the chat is asked to check on them, but not too often.
  const overdue = new Set<string>()
  const lookAfter = async (minutes: number) => {
    await checkOverdue(actor, (_, { handle, inFlight }) => overdue.add(`${handle} ${minutes} ${inFlight}`), Date.now() + minutes * 60_000)
  }
  // The minutes are added to the present instead of waited for. At 19 it is too early, 21 brings
  // the first notice, 40 is too soon after that one, and 42 brings the second.
  for (const minutes of [19, 21, 40, 42]) await lookAfter(minutes)
  const call = 'bash: Works on it (running)'
  expect(
    Array.from(overdue)
      .filter((told) => !told.startsWith('t1'))
      .toSorted(),
  ).toEqual([`t2 21 ${call}`, `t2 42 ${call}`, 't3 21 undefined', 't3 42 undefined'])

  work.resolve()
  // Two sessions left means that t1 has ended by itself and must not count as interrupted.
  await vi.waitFor(() => expect(actor.sessionsOf(chatId)).toHaveLength(2))
  const before = provider.requests.length
  chat.stopFollowing()
  await interruptTasksForQuit(actor)
  // What had ended and what was interrupted are told in separate notes. A task without a report
  // shows how it ended, and t2 also names its activity because a call was running.
  expect(
    (await chat.told()).map((events) => events.map(({ ended, handle, stoppedBy, summary }) => [handle, stoppedBy, summary ?? ended])),
  ).toEqual([
    [['t1', undefined, 'Did it.']],
    [
      ['t2', 'app', 'Interrupted when the app closed, while working'],
      ['t3', 'app', 'Interrupted when the app closed'],
    ],
  ])
  expect(provider.requests).toHaveLength(before)
  const [calls] = (await chat.tasks()).filter(({ handle }) => handle === 't2')
  // The interrupted call is closed as an error, so it doesn't stay in the transcript as running.
  expect((await messagesOf(calls)).flatMap(({ parts }) => parts.flatMap((part) => (isToolPart(part) ? part.state : [])))).toEqual([
    'output-error',
  ])
})

test('after the app was killed, the chat is told once about the task that had just finished and about the interrupted one', async () => {
  const provider = await startProvider()
  answerTask(provider, 'done', 'Did it.')
  answerTask(provider, 'writes', { parts: ['Let me ', endless] })
  provider.answer({ parts: [startingTasks('writes', 'done')] }, 'Begun.', 'Here I am.', 'Still here.')
  const program = path.join(import.meta.dirname, 'killed-tasks.fixture.ts')
  // The app runs in a process of its own, because SIGKILL gives it no chance to record anything.
  // The provider lives in this process and outlasts it.
  const child = spawn(process.execPath, [program, provider.address], { stdio: ['ignore', 'pipe', 'inherit'] })
  const [told] = (await once(child.stdout, 'data')) as [Buffer]
  child.kill('SIGKILL')
  // The process must be gone before the same workspace is opened again.
  await once(child, 'exit')

  await open(provider, { again: JSON.parse(told.toString()) as TurnsOptions['again'] })
  // The second turn is there to show that what was told in the first isn't told again.
  for (const words of ['Still there?', 'Sure?']) {
    await chat.say(words)
    await chat.rest()
  }
  const events = (await chat.told()).flat().map(({ handle, stoppedBy, summary }) => `${handle} ${stoppedBy ?? summary}`)
  expect(events.toSorted()).toEqual(['t1 app', 't2 Did it.'])
})
