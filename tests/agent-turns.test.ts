/*
 * Runs whole agent turns against a scripted model provider and reads the results back through the
 * app's client. A test queues replies or chooses them by request, sends a message, waits until the
 * chat rests, and then compares the stored messages with the requests that the provider received.
 * The commands in the replies really run, so files and outputs carry the proof. The provider is
 * started before the app and stopped after it.
 */
import { globSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { textForMessage } from '@tesselwick/workspace/lib/session-message/readings.ts'
import { expect, test, vi } from 'vitest'
import { startProvider, type ProviderRequest } from './provider/start-provider.ts'
import { openChats } from './windows/open-chats.ts'

const bash = (command: string) => ({ tool: 'bash', input: { command, explanation: 'Doing it' } })
/**
 * Requests without tools are left out, so the counts and positions below cover only the steps of a
 * turn.
 */
const ofTurn = ({ body }: ProviderRequest) => body.tools !== undefined
const repliesOf = (messages: readonly SessionMessage[]) => messages.filter(({ role }) => role === 'assistant')
/**
 * A command that failed or was stopped counts by its error text, which takes precedence over an
 * output.
 */
const outputsOf = (messages: readonly SessionMessage[]) =>
  messages
    .flatMap(({ parts }) => parts.filter(isToolPart))
    .map(({ errorText, output }) => errorText ?? (output as { output: string }).output)

test('a turn works with real commands, is the same after a restart, and each request begins with the previous one', async () => {
  const provider = await startProvider()
  const first = await openChats(provider)
  const chat = await first.newChat('Count my notes')
  const commands = ['echo one > a.txt; echo two > b.txt; ls', 'cat a.txt b.txt | wc -l']
  provider.answer({ parts: ['I look ', 'first.', bash(commands[0])] }, { parts: [bash(commands[1])] }, 'There are two lines.')
  await chat.say('Count my notes')
  await chat.rest()
  const before = await chat.messages()
  // The two pieces of the first reply are joined into one text, and the second reply has an empty
  // text because it consists of a command alone.
  expect(repliesOf(before).map(textForMessage)).toEqual(['I look first.', '', 'There are two lines.'])
  expect(outputsOf(before)).toEqual(['a.txt\nb.txt\n', expect.stringMatching(/^\s*2\n$/)])
  await first.quit()

  const second = await openChats(provider, { home: first.home })
  const again = second.chatOf(chat.id, chat.sessionId)
  expect(await again.messages()).toEqual(before)
  const folder = path.join(first.home, 'Docs')
  mkdirSync(folder)
  writeFileSync(path.join(folder, 'c.txt'), 'three\n')
  await second.client.permissions.setFolderLevel({ path: folder, level: 'allow' })
  provider.answer({ parts: [bash(`cat ${folder}/c.txt`)] }, 'Three.')
  await again.say('And in Docs?')
  await again.rest()
  expect(outputsOf(await again.messages()).at(-1)).toBe('three\n')

  const requests = provider.requests.filter(ofTurn).map(({ body }) => ({ tools: body.tools, messages: JSON.stringify(body.messages) }))
  // Three requests come from the first turn, with its two commands and an ending, and two from the
  // turn after the restart.
  expect(requests).toHaveLength(5)
  // The entries are counted from 0 after the slice, so requests[index] is the request before this
  // one. Its closing bracket is cut off because the next list goes on there: "[a,b" begins
  // "[a,b,c]", but "[a,b]" does not.
  for (const [index, { messages, tools }] of requests.slice(1).entries()) {
    expect(messages.startsWith(requests[index].messages.slice(0, -1))).toBe(true)
    expect(tools).toEqual(requests[0].tools)
  }
  await second.quit()
  await provider.stop()
})

test('finished work gets its summary, messages name their computer, and a chat keeps the model to which it was written', async () => {
  const provider = await startProvider()
  const app = await openChats(provider, { summary: 'Counted the notes' })
  const chat = await app.newChat('Count my notes')
  // Takes the first value of a live feed; returning from the loop also ends the subscription.
  const modelOf = async () => {
    for await (const model of await app.client.workspace.chats.live.model({ id: chat.id })) return model
  }
  expect(await modelOf()).toBeNull()
  provider.answer({ parts: [bash('echo 3')] }, 'Three.')
  await chat.say('Count my notes')
  await chat.rest()
  expect(await modelOf()).toBe(app.modelURI)
  const small = AIGatewayModelURI.Schema.parse(app.modelURI.replace('large', 'small'))
  await app.client.workspace.chats.setModel({ id: chat.id, modelURI: small })
  expect(await modelOf()).toBe(small)

  // Reads the feed only up to its first reset, which carries a list of messages. If the feed ends
  // without one, the list is empty.
  const page = async () => {
    for await (const event of await app.client.workspace.message.live.feed({ id: chat.id, sessionId: chat.sessionId }))
      if (event.kind === 'reset') return event.messages
    return []
  }
  // The chat can be at rest before its summary has arrived, so the page is read again until the
  // summary is in it.
  await vi.waitFor(async () => expect(JSON.stringify(await page())).toContain('Counted the notes'))
  const [computer] = globSync(path.join(app.workspace, '.tesselwick/**/device.json')).map((file) => JSON.parse(readFileSync(file, 'utf8')))
  expect((await page()).map(({ writtenOn }) => writtenOn)).toEqual([
    expect.objectContaining({ here: true, name: computer.name }),
    undefined,
    undefined,
  ])
  await app.quit()
  await provider.stop()
})

test('ten chats work at once, each in its own folder, and a stop only ends the commands of its chat', async () => {
  const provider = await startProvider()
  const app = await openChats(provider)
  provider.answerWhen(ofTurn, ({ body }) => {
    const messages = body.messages as { role: string }[]
    const [, name] = /I am (\d)/.exec(JSON.stringify(messages)) ?? []
    const step = messages.filter(({ role }) => role === 'tool').length
    if (name === '9') return { parts: [bash('sleep 50')] }
    return step < 3 ? { parts: [bash(`echo ${name}-${step} >> log; cat log`)] } : `Done, ${name}.`
  })
  const chats = await Promise.all(Array.from({ length: 10 }, (_, name) => app.newChat(`I am ${name}`)))
  await Promise.all(chats.map((chat, name) => chat.say(`I am ${name}`)))
  const stopped = chats[9]
  // A stop should meet a running command, so the test waits until the tool part has a start time,
  // and then half a second more.
  while (!(await stopped.messages()).some(({ parts }) => parts.some((part) => isToolPart(part) && part.metadata.startedAt))) await wait(10)
  await wait(500)
  await stopped.stop()
  await Promise.all(chats.map((chat) => chat.rest()))

  const told = await Promise.all(chats.map(async (chat) => outputsOf(await chat.messages())))
  // The log has a relative path and each command prints all of it. If two chats shared a folder,
  // lines with a foreign number would appear here.
  expect(told).toEqual([
    ...Array.from({ length: 9 }, (_, name) => [`${name}-0\n`, `${name}-0\n${name}-1\n`, `${name}-0\n${name}-1\n${name}-2\n`]),
    ['This action was stopped by you.'],
  ])
  await app.quit()
  await provider.stop()
})

test('a reply of 5 MB streams to the window and is stored completely, and the model reads a part of 20 MB of output', async () => {
  const provider = await startProvider()
  const app = await openChats(provider)
  const chat = await app.newChat()
  const text = Array.from({ length: 100_000 }, (_, line) => `Line ${line}, ${Math.sin(line).toString(36)}, and what it says.\n`).join('')
  // Builds one server-sent event with a piece of the reply. The blank line at its end closes the
  // event, and the finish reason stays null until the last one.
  const event = (delta: object, end: string | null = null) =>
    `data: ${JSON.stringify({ id: 'a', model: 'm', choices: [{ index: 0, delta, finish_reason: end }] })}\n\n`
  const pieces = text.match(/[\s\S]{1,200}/g)!.map((content) => event({ content }))
  // The command prints the numbers from 0 to 2,899,999, which is about 22 million characters with
  // their line breaks.
  provider.answer(
    { status: 200, headers: { 'content-type': 'text/event-stream' }, body: `${pieces.join('')}${event({}, 'stop')}data: [DONE]\n\n` },
    { parts: [bash(`node -e 'console.log(Array.from({ length: 2900000 }, (_, line) => line).join("\\n"))'`)] },
    'Long.',
  )
  const reader = new AbortController()
  let updates = 0
  // Reading begins before the message is sent, so updates are counted while the reply streams. The
  // catch keeps the abort from failing the test when this promise is awaited.
  const reading = (async () => {
    for await (const _ of await app.client.workspace.message.live.feed(chat, { signal: reader.signal })) updates++
  })().catch(() => {}) // The test ends the feed below.
  await chat.say('Write a book')
  await chat.rest()
  reader.abort()
  await reading
  expect(updates).toBeGreaterThan(5)
  expect(textForMessage(repliesOf(await chat.messages())[0])).toBe(text.trim())

  await chat.say('Count')
  await chat.rest()
  // The first request, for the book, is skipped. The other two differ by the count command and its
  // result, so their difference in length shows how much of the output the model was given.
  const [, before, after] = provider.requests.filter(ofTurn)
  expect(outputsOf(await chat.messages())[0]).toMatch(/^0\n1\n2\n/)
  expect(after.text.length - before.text.length).toBeLessThan(100_000)
  await app.quit()
  await provider.stop()
})
