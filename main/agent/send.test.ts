/*
 * Drives sending, stopping, taking back and rerunning through the real procedures, with real chat
 * folders on disk and a scripted provider in place of a model. Each test first calls `open`, which
 * fills the shared `turns` that the helpers read, then queues the provider's answers, sends, and
 * awaits `turns.rest()` before it looks at the transcript, the records or the requests. Where
 * timing matters, a test holds the code at a chosen point with a promise or a spied file method,
 * so that the order of events does not depend on luck.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { open as openFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { call } from '@orpc/server'
import { fail, unwrap } from '@tesselwick/shared/result.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { chatDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { foldChatInFolder } from '@tesselwick/workspace/lib/records/fold/fold-folder.ts'
import { textForMessage } from '@tesselwick/workspace/lib/session-message/readings.ts'
import { TypedError } from '@tesselwick/workspace/lib/typed-error.ts'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { startProvider, type Provider } from '../../tests/provider/start-provider.ts'
import { publisher } from '../base/publisher.ts'
import { nameOfNewChat } from './contracts.ts'
import { newMessage } from './messages/new-message.ts'
import { agent, createMessage, takeBackMessage } from './procedures.ts'
import { agentsAtWork } from './session/agents-at-work.ts'
import { startRun } from './session/start-run.ts'
import { openTurns, type TurnsOptions } from './session/turns.fixture.ts'
import { createTurnStages } from './turn-stages.ts'

let turns: Awaited<ReturnType<typeof openTurns<Provider>>>
const open = async (options?: TurnsOptions) => (turns = await openTurns(await startProvider(), options))
afterEach(() => turns.close())

/**
 * A function and not a constant, because `turns` is empty until `open` has run and is replaced in
 * the next test.
 */
const context = () => ({ context: { workspaceConfig: turns.actor.workspaceConfig, workspaceRef: turns.actor } })
/**
 * `more` is spread last, so a test can also replace the defaults, for example `modelURI`.
 */
const send = (prompt: string, more: object = {}) =>
  call(createMessage, { id: turns.chatId, modelURI: turns.model.uri, prompt, ...more }, context())
const asked = () => turns.provider.requests.filter(({ method }) => method === 'POST')

test('the model gets everything that a person sends, and each request begins with the previous one', async () => {
  await open({ stages: createTurnStages() })
  const settled: unknown[] = []
  const stops = [publisher.subscribe('chat.settled', (chat) => settled.push(chat)), startRun({ ...context().context })]
  const file = path.join(chatDir(turns.chatId), 'plan.txt')
  writeFileSync(file, 'Monday: rest')
  const reading = { tool: 'read_file', input: { explanation: 'Reading the plan', activity: 'Reading the plan', file_path: file } }
  // Three answers for two messages: the call to `read_file` makes the first turn take a second
  // request, and "Sure?" uses the third answer.
  turns.provider.answer({ parts: ['Let me see. ', reading] }, 'You rest on Monday.', 'Yes.')
  const named: string[] = []
  // `give` returns the function that undoes it, which runs when the test ends. Naming is asked for
  // only if the session had no messages before, so two sends must leave one entry in `named`.
  onTestFinished(nameOfNewChat.from(async ({ message }) => void named.push(textForMessage(message))).give())

  expect(await send('What is on Monday?', { files: [{ filename: 'a b.txt', content: btoa('hello') }] })).toEqual({
    sessionId: turns.sessionId,
  })
  await turns.rest()
  await send('Sure?')
  await turns.rest()
  expect(readFileSync(path.join(chatDir(turns.chatId), 'attachments/a b.txt'), 'utf8')).toBe('hello')
  expect(named).toEqual(['What is on Monday?'])
  expect((await turns.transcript()).filter(({ role }) => role !== 'session-context').map(textForMessage)).toEqual([
    'What is on Monday?',
    'Let me see.',
    'You rest on Monday.',
    'Sure?',
    'Yes.',
  ])
  // Messages are turned into strings one by one, so the comparisons below work on whole messages
  // and even a changed key order counts as a difference. The start of request 1 must equal all of
  // request 0, and the start of request 2 all of request 1.
  const requests = asked().map(({ body }) => (body.messages as unknown[]).map((message) => JSON.stringify(message)))
  expect(requests).toHaveLength(3)
  expect(requests[1].slice(0, requests[0].length)).toEqual(requests[0])
  expect(requests[2].slice(0, requests[1].length)).toEqual(requests[1])
  expect(requests[2].join()).toContain('a b.txt')
  // The events may come after the turns have come to rest, so this polls until both turns have
  // been announced. The subscriptions must stay until then.
  while (settled.length < 2) await new Promise((resolve) => setTimeout(resolve, 5))
  for (const stop of stops) stop()
})

test('the model is told every place that the person marked, and how to reach the file', async () => {
  await open({ stages: createTurnStages() })
  turns.provider.answer('Done.')
  const file = path.join(chatDir(turns.chatId), 'plan.txt')
  // This place lies outside the chat's folder, so the message has to say that no reachable folder
  // covers it, while `plan.txt` gets a path that the agent can use.
  const closed = path.join(os.homedir(), '.ssh', 'config')
  const askAbout = (at: string, more: object) => ({
    file: { name: path.basename(at), path: at },
    target: 'line 2',
    instruction: '',
    ...more,
  })
  await send('', { asks: [askAbout(file, { instruction: 'Make it later', excerpt: 'Monday: rest' }), askAbout(closed, {})] })
  await turns.rest()
  // The body is searched as JSON, in which a line break is a backslash and an n. That is why the
  // expected text below has `\\n`.
  const request = JSON.stringify(asked()[0]?.body)
  expect(request).toContain('marked 2 places')
  expect(request).toContain(`you reach it at \`${file}\`)\\n   > Monday: rest\\n   Asked: Make it later`)
  expect(request).toContain(`(\`${closed}\`; no folder you can reach covers it yet`)
})

test('messages are saved and read in order, and a refused one leaves nothing', async () => {
  await open()
  // Answers by rule instead of from a list, because the number of requests is not fixed: one step
  // may take up several of the ten messages.
  turns.provider.answerWhen(({ method }) => method === 'POST', 'Fine.')
  // All ten gather at the same time, but `inOrder` queues their writes in the order of the calls.
  // This holds as long as none needs more than two seconds to gather.
  await Promise.all(Array.from({ length: 10 }, (_, number) => send(`${number}`)))
  await turns.rest()
  const people = (await turns.transcript()).filter(({ role }) => role === 'user')
  expect(people.map(textForMessage)).toEqual(Array.from({ length: 10 }, (_, number) => `${number}`))

  // Nothing below may change this list, whether a send fails before anything is written or in the
  // middle of the write.
  const before = unwrap(await ChatReads.messageIds(turns))
  await expect(send('x', { modelURI: turns.model.uri.replace('model-large', 'model-gone') })).rejects.toThrow('choose another one')
  await expect(send('x', { files: [{ filename: 'a', path: '/nowhere/a', size: 1 }] })).rejects.toThrow(
    '“a” can’t go along: it is no longer there.',
  )
  // Node does not export the class of file handles, so its prototype is taken from an open handle.
  // A spy there also reaches the handles that the app opens later.
  const folder = await openFile(os.tmpdir())
  const flush = vi.spyOn(Object.getPrototypeOf(folder) as typeof folder, 'sync')
  await folder.close()
  // Only one flush fails. The message may be in the log by then, so `writeMessage` retracts it,
  // and that write must be able to flush.
  flush.mockRejectedValueOnce(new Error('EIO'))
  await expect(send('x')).rejects.toThrow('EIO')
  flush.mockRestore()
  // This comes last because the chat refuses messages from here on.
  turns.actor.send({ type: 'prepareToTrashChat', id: turns.chatId })
  await expect(send('x')).rejects.toThrow('Trash')
  expect(unwrap(await ChatReads.messageIds(turns))).toEqual(before)
  const [{ messages }] = (await foldChatInFolder(chatDir(turns.chatId))).sessions
  expect(messages.map(({ id }) => id)).toEqual(before)
})

test('a message is placed where the agent read it, even if it arrived while a request was being made', async () => {
  const stages = createTurnStages()
  // `asks` tells that a request is being prepared, and `mayRead` holds it there until "Two" is
  // saved. Later steps pass straight through, since both promises are settled by then.
  const [asks, mayRead] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const prepareModelMessages: typeof stages.prepareModelMessages = async (given) => {
    asks.resolve()
    await mayRead.promise
    return stages.prepareModelMessages(given)
  }
  await open({ stages: { ...stages, prepareModelMessages } })
  turns.provider.answer('Both.', 'Fine.')
  await send('One')
  await asks.promise
  await send('Two')
  mayRead.resolve()
  await turns.rest()
  await send('Thanks')
  await turns.rest()
  const said = (await turns.transcript()).filter(({ role }) => role !== 'session-context').map(textForMessage)
  // "Two" was read by the request that was being held, so it stands before "Both." and gets no
  // answer of its own. The run drops it from its queue because the step reports it as heard.
  expect(said).toEqual(['One', 'Two', 'Both.', 'Thanks', 'Fine.'])
  const [first, second] = asked().map(({ body }) => JSON.stringify(body.messages))
  // Without its closing bracket, the first array is a prefix of a longer one: `[a,b` begins
  // `[a,b,c]`.
  expect(second.startsWith(first.slice(0, -1))).toBe(true)

  // Copying what belongs to the message may take long. Meanwhile, the agent takes steps without it.
  const replies: string[] = []
  // Mints an id while the message is still being put together, as an agent's step would, and adds
  // no parts. Ids sort by when they were minted, so the message must get its own only after this
  // has run.
  const contextParts = [async () => (replies.push(StoreId.newMessageId()), [])]
  const { id } = unwrap(await newMessage({ ...turns, contextParts, modelURI: turns.model.uri, prompt: 'Look at this' }))
  expect(id > replies[0]).toBe(true)
})

test('a stop reaches the chat and records the tasks that waited on a card, even if those cannot be read', async () => {
  await open()
  const tasks = vi.spyOn(ChatReads, 'sessions').mockRejectedValue(new Error('no tasks'))
  // The promise never settles, which keeps the reply open until the stop cuts it off.
  turns.provider.answer({ parts: ['Well ', new Promise(() => {})] })
  await send('Go')
  await turns.provider.request(0)
  // The caller learns of the failed read, but the checks below show that the stop itself was
  // carried out and recorded.
  await expect(call(agent.stop, { id: turns.chatId }, context())).rejects.toThrow('no tasks')
  await turns.rest()
  expect(unwrap(await ChatReads.session(turns)).stoppedBy).toBe('person')
  expect((await turns.transcript()).at(-1)?.metadata.error).toMatchObject({ reason: 'person' })
  tasks.mockRestore()
  await call(agent.stop, { id: turns.chatId }, context())
})

test('while a message waits, Stop breaks off the work before it and answers the message, and a second Stop ends all', async () => {
  await open()
  const never = new Promise(() => {})
  turns.provider.answer({ parts: ['One ', never] }, { parts: ['Two ', never] })
  // Waits until the partial reply is in the records. A stop before that could leave a reply
  // without words, and the list at the end would differ.
  const isSaid = (words: string) =>
    vi.waitFor(async () => expect(textForMessage(unwrap(await ChatReads.transcript(turns)).at(-1)!)).toContain(words))
  await send('Delete the photos')
  await isSaid('One')
  await send('Only those of the kitchen')
  // "Only those of the kitchen" is waiting, so this stop ends just the current reply, with the
  // reason `message`, and the run goes on to answer. Nothing waits at the next stop, which
  // therefore ends the run with the reason `person`.
  await call(agent.stop, { id: turns.chatId }, context())
  await isSaid('Two')
  expect(unwrap(await ChatReads.session(turns)).stoppedBy).toBeUndefined()
  await call(agent.stop, { id: turns.chatId }, context())
  await turns.rest()
  expect(unwrap(await ChatReads.session(turns)).stoppedBy).toBe('person')
  const said = (await turns.transcript()).filter(({ role }) => role !== 'session-context')
  // Pairs each text with the reason it was broken off, or `false` if it was not.
  expect(
    said.map((message) => [textForMessage(message), message.metadata.error?.kind === 'aborted' && message.metadata.error.reason]),
  ).toEqual([
    ['Delete the photos', false],
    ['One', 'message'],
    ['Only those of the kitchen', false],
    ['Two', 'person'],
  ])
})

test('a message whose file takes long lets later ones go first, and a stop holds for it too', async () => {
  await open()
  turns.provider.answerWhen(({ method }) => method === 'POST', 'Fine.')
  const draft = path.join(workspaceLayout(turns.actor.workspaceConfig.rootDir).draftsDir, 'film')
  mkdirSync(draft, { recursive: true })
  const file = path.join(draft, 'film.mp4')
  writeFileSync(file, 'A film')
  const handle = await openFile(file)
  const [isCopying, mayCopy] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  // Holds the copy at its first `stat`. The replacement is used up by that call, so the inner
  // `this.stat()` reaches the real method. It has to be a `function`, because an arrow function
  // would not get the handle as `this`.
  const slow = vi.spyOn(Object.getPrototypeOf(handle) as typeof handle, 'stat').mockImplementationOnce(async function (
    this: typeof handle,
  ) {
    isCopying.resolve()
    await mayCopy.promise
    return this.stat()
  })
  await handle.close()
  const sending = send('Look at this', { files: [{ filename: 'film.mp4', path: file }] })
  await isCopying.promise
  expect(await agentsAtWork({ kind: 'chat', id: turns.chatId })).toContainEqual(expect.objectContaining({ kind: 'sending', fate: 'kept' }))
  // No agent is working yet, so the stop marks the send itself, which is still under way.
  await call(agent.stop, { id: turns.chatId }, context())
  // This waits its turn behind the film for up to `OVERTAKEN_AFTER_MS`, 2000 ms from the film's
  // send, and then goes first.
  await send('Something else')
  await turns.rest()
  mayCopy.resolve()
  await sending
  await turns.rest()
  slow.mockRestore()
  const said = (await turns.transcript()).filter(({ role }) => role !== 'session-context')
  // The film's message is written last and its run is stopped at once, so its only step records
  // the stop as an empty reply. No request is made for it, which leaves one in total.
  expect(said.map(textForMessage)).toEqual(['Something else', 'Fine.', 'Look at this', ''])
  expect(said.at(-1)?.metadata.error).toMatchObject({ kind: 'aborted', reason: 'person' })
  expect(unwrap(await ChatReads.session(turns)).stoppedBy).toBe('person')
  expect(asked()).toHaveLength(1)
})

test('a message that is taken back while its files are copied leaves nothing behind', async () => {
  await open()
  const draft = path.join(workspaceLayout(turns.actor.workspaceConfig.rootDir).draftsDir, 'film')
  mkdirSync(draft, { recursive: true })
  const file = path.join(draft, 'film.mp4')
  writeFileSync(file, 'A film')
  const handle = await openFile(file)
  // Takes the message back from inside the copy, when the send is certain to be under way. The
  // draft's id must match the `fromDraft` of the send below, or nothing would be aborted.
  const copying = vi.spyOn(Object.getPrototypeOf(handle) as typeof handle, 'stat').mockImplementationOnce(async function (
    this: typeof handle,
  ) {
    await call(takeBackMessage, { fromDraft: 'film' }, context())
    return this.stat()
  })
  await handle.close()
  const sending = send('Look at this', { files: [{ filename: 'film.mp4', path: file }], fromDraft: 'film' })
  await expect(sending).rejects.toThrow('The message was taken back.')
  copying.mockRestore()
  expect(readdirSync(path.join(chatDir(turns.chatId), 'attachments'))).toEqual([])
  // Sent files leave the draft only after the message is saved, so the person still has the
  // original.
  expect(existsSync(file)).toBe(true)
  expect((await turns.transcript()).filter(({ role }) => role === 'user')).toEqual([])
})

test('a message that cannot be saved leaves no copies of its files', async () => {
  await open()
  // The failure is returned as a result, not thrown. Gathering has succeeded by then, so the
  // copies exist and `sendMessage` has to discard them when `writeMessage` throws.
  const save = vi.spyOn(ChatWrites, 'saveMessageWithParts').mockResolvedValueOnce(fail(new TypedError.FileSystem('The disk is full')))
  await expect(send('Hello', { files: [{ filename: 'a.txt', content: btoa('hello') }] })).rejects.toThrow('The disk is full')
  save.mockRestore()
  expect(readdirSync(path.join(chatDir(turns.chatId), 'attachments'))).toEqual([])
})

test('a run over the stored session answers what is there once', async () => {
  await open()
  // The refused request is not tried again, so it uses one answer and leaves an empty reply that
  // carries the error.
  turns.provider.answer({ status: 401, body: { error: { message: 'no' } } }, 'Now it works.')
  await send('Hello')
  await turns.rest()
  const run = { id: turns.chatId, ifIdle: true, modelURI: turns.model.uri, sessionId: turns.sessionId }
  // Both calls ask for a run at the same moment. A second answer would show up as a third request,
  // beyond the failed one and the one that works.
  await Promise.all([call(agent.run, run, context()), call(agent.run, run, context())])
  await turns.rest()
  expect((await turns.transcript()).map(textForMessage)).toEqual(['Hello', '', 'Now it works.'])
  expect(asked()).toHaveLength(2)
})
