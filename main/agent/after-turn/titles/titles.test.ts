import { AIProviderConfigIdSchema } from '@tesselwick/ai-gateway/lib/provider-config.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { unwrap } from '@tesselwick/shared/result.ts'
import { renameChat } from '@tesselwick/workspace/lib/chat-list/chat-changes.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { ensureChat } from '@tesselwick/workspace/lib/chats/making.ts'
import { startSettling } from '@tesselwick/workspace/lib/chats/settling.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { TypedError } from '@tesselwick/workspace/lib/typed-error.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import { APICallError, RetryError } from 'ai'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { startProvider, type Provider, type ProviderRequest, type Reply } from '../../../../tests/provider/start-provider.ts'
import { exceptionRecorder } from '../../../base/capture-exception.ts'
import { nameOfNewChat } from '../../contracts.ts'
import { sendMessage } from '../../send.ts'
import { openTurns } from '../../session/turns.fixture.ts'
import { isNonRetryableGatewayError, TITLE_INSTRUCTION, titleFrom } from './ask-title.ts'
import { titleSourceText } from './title-source.ts'
import { nameWithFirstMessage, retitleAsAsked, retitleOnSettle, startTitles } from './titles.ts'

let turns: Awaited<ReturnType<typeof openTurns<Provider>>>
let stops: (() => void)[] = []
/** What the titler was asked, and what it answers next. */
let titling: string[] = []
let titles: (string | Promise<string>)[] = []
const isTitling = ({ text }: ProviderRequest) => text.includes(JSON.stringify(TITLE_INSTRUCTION).slice(1, 60))

type Opening = { reply?: Reply | string; type?: AIProviderType }

async function open({ reply = 'Rent is due on the first.', type = 'openai-compatible' }: Opening = {}) {
  const provider = await startProvider()
  const connection = { id: AIProviderConfigIdSchema.parse('tests'), type, baseURL: `${provider.address}/v1`, cacheIdentifier: 'tests' }
  turns = await openTurns(provider, { connection: { ...connection, apiKey: 'key' } })
  titling = []
  turns.provider.answerWhen(isTitling, ({ text }) => {
    titling.push(text)
    return titles.shift() ?? 'Out of names'
  })
  turns.provider.answerWhen(({ method }) => method === 'POST', reply)
  const ofTitles = [startTitles(), nameOfNewChat.from(nameWithFirstMessage).give()]
  stops = [startSettling(), () => ofTitles.forEach((stop) => stop())]
}
afterEach(async () => {
  for (const stop of stops) stop()
  await turns.close()
})

const send = (prompt: string) => sendMessage({ id: turns.chatId, modelURI: turns.model.uri, prompt }, turns.actor)
const session = async () => unwrap(await ChatReads.session(turns))
const titled = (title: string, isSettled: boolean) =>
  vi.waitFor(async () => {
    const { title: now, titleSettledAt } = await session()
    expect([now, titleSettledAt !== undefined]).toEqual([title, isSettled])
  })

test('a chat gets a title from its first message, and a better one when it settles, different from all other chats', async () => {
  await open()
  const other = await ensureChat({ firstWords: 'Flat', sessionId: StoreId.newSessionId() })
  await renameChat(other.id, 'Lisbon flat')
  const first = Promise.withResolvers<string>()
  titles = [first.promise, 'Rent dates.', '"Lisbon Flat"', '**Lisbon flat!**']
  await send('When is the rent due?')
  await vi.waitFor(() => expect(titling).toHaveLength(1))
  expect(titling[0]).toContain('Lisbon flat')
  first.resolve('Rent')
  await titled('Rent dates', true)
  expect(titling[1]).toContain("The chat's name now: Rent")
  expect(titling[1]).toContain('Rent is due on the first.')
  expect((await session()).titleByApp).toBe(true)

  // The person asks for another title, and the titler only suggests one that is taken.
  expect(await retitleAsAsked(turns.chatId)).toBe('Lisbon flat! 2')
  expect(titling[3]).toContain('is called \\"Lisbon Flat\\" already')
  await titled('Lisbon flat! 2', true)
  await send('And in May?')
  await turns.rest()
  expect(titling).toHaveLength(4)
})

test.each([
  ['comes', true],
  ['is stopped', false],
])('titles do not delay replies from a server on the same computer: they are requested once %s', async (_, comes) => {
  const rest = Promise.withResolvers<void>()
  await open({ reply: { parts: ['Rent is ', rest.promise, 'due.'] }, type: 'ollama' })
  titles = ['Rent']
  await send('When is the rent due?')
  await turns.provider.request(0)
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(titling).toEqual([])
  if (comes) rest.resolve()
  else turns.stop()
  await titled('Rent', comes)
  expect(titling).toHaveLength(1)
})

test('a running request for a title there gives way to the person’s next message, and is repeated afterwards', async () => {
  await open({ type: 'ollama' })
  titles = [new Promise(() => {}), 'Rent']
  await send('When is the rent due?')
  await vi.waitFor(() => expect(titling).toHaveLength(1))
  const asked = turns.provider.requests.find(isTitling)!
  await send('And in May?')
  expect(await asked.ended).toBe('left')
  await titled('Rent', true)
  expect(titling).toHaveLength(2)
})

test.each([
  ['first', []],
  ['second', ['Rent']],
])('a title that the person chooses while the app looks for the %s one is kept', async (_, before) => {
  await open()
  const late = Promise.withResolvers<string>()
  titles = [...before, late.promise, 'Even later']
  await send('When is the rent due?')
  await turns.rest()
  await vi.waitFor(() => expect(titling).toHaveLength(before.length + 1))
  await renameChat(turns.chatId, 'My own')
  late.resolve('Rent dates')
  await new Promise((resolve) => setTimeout(resolve, 50))
  await titled('My own', true)
  expect(titling).toHaveLength(before.length + 1)
})

test('a title that could not be saved is not reported, and is requested again', async () => {
  await open()
  titles = ['Rent']
  await send('When is the rent due?')
  stops.pop()!()
  await titled('Rent', false)
  await turns.rest()
  const reported: unknown[] = []
  onTestFinished(exceptionRecorder.from((error) => reported.push(error)).give())
  const disk = vi.spyOn(ChatWrites, 'setting').mockResolvedValue({ ok: false, error: new TypedError.Storage('The disk is full') })
  titles = ['Rent dates', 'Rent dates', 'Rent dates']
  expect(await retitleAsAsked(turns.chatId)).toBe('Rent')
  await retitleOnSettle(turns)
  disk.mockRestore()
  expect(reported).toHaveLength(2)
  await titled('Rent', false)
  await retitleOnSettle(turns)
  await titled('Rent dates', true)
})

test('a chat without a reply cannot get a title, and is left alone after the third try', async () => {
  await open()
  stops.pop()!()
  for (const [asks, isSettled] of [
    [2, false],
    [1, true],
  ] as const) {
    for (let count = 0; count < asks; count++)
      unwrap(await ChatWrites.saveMessageWithParts(message([{ type: 'text', text: 'Hm' }]), turns.chatId))
    expect(await retitleAsAsked(turns.chatId)).toBeUndefined()
    await retitleOnSettle(turns)
    await titled('New chat', isSettled)
  }
  expect(titling).toEqual([])
})

function message(parts: object[]): SessionMessage {
  const id = StoreId.newMessageId()
  const createdAt = new Date()
  const metadata = () => ({ id: StoreId.newPartId(), createdAt, messageId: id, sessionId: turns.sessionId })
  const made = parts.map((part) => ({ metadata: metadata(), ...part }))
  return { id, role: 'user', metadata: { createdAt, sessionId: turns.sessionId }, parts: made as SessionMessage['parts'] }
}

test('if a person asks for a title and the model finds none, they are told so', async () => {
  await open()
  stops.pop()!()
  await send('When is the rent due?')
  await turns.rest()
  titles = ['---']
  await expect(retitleAsAsked(turns.chatId)).rejects.toThrow('The model answered no title')

  // What was said before a reply was stopped is enough.
  const { metadata, ...stopped } = message([])
  const error = { kind: 'aborted' as const, message: 'Aborted', reason: 'person' }
  unwrap(await ChatWrites.saveMessageWithParts({ ...stopped, role: 'assistant', metadata: { ...metadata, error } }, turns.chatId))
  titles = ['Rent']
  expect(await retitleAsAsked(turns.chatId)).toBe('Rent')
})

test('attachments can name a chat too, and the title is found in the model’s answer', async () => {
  await open()
  const files = [{ filename: 'lease.pdf' }, { filename: 'keys.jpg' }]
  const asks = [
    { file: { name: 'plan.md' }, target: 'line 3', instruction: ' shorter ' },
    { file: { name: 'plan.md' }, target: 'the title', instruction: ' ' },
  ]
  const parts = [
    { type: 'data-attachments', data: { files, folders: [{ path: `${process.env.HOME}/Flat` }] } },
    { type: 'data-asks', data: { asks } },
  ]
  expect(titleSourceText(message(parts)).split('\n\n')).toEqual([
    'Changes asked for: plan.md, line 3: shorter; plan.md, the title',
    'Files attached by user: lease.pdf, keys.jpg',
    'Folders attached by user: ~/Flat',
  ])
  const answers = {
    '<think>Hm. "Rent"?</think>\n\nTitle: “Rent”': 'Rent',
    '\n---\n': undefined,
    ['word '.repeat(30)]: 'word '.repeat(12).trim(),
    '"Rent in May."': 'Rent in May',
    'Review of “Dune”': 'Review of “Dune”',
    'Taxes in the U.S.': 'Taxes in the U.S.',
    'Sure! Here is a name:\n\n**Rent dates**': 'Rent dates',
    'Here’s a title: Rent dates': 'Rent dates',
    'Title:\nRent: dates': 'Rent: dates',
  }
  expect(Object.keys(answers).map(titleFrom)).toEqual(Object.values(answers))
  const refusal = (responseBody: string) => new APICallError({ message: '', requestBodyValues: {}, responseBody, statusCode: 429, url: '' })
  const last = refusal('{"error":{"retryable":false}}')
  const wrapped = new RetryError({ message: '', reason: 'maxRetriesExceeded', errors: [last] })
  expect(
    [last, wrapped, refusal('{"error":{"message":"slow"}}'), refusal('<html>'), new Error('x')].map(isNonRetryableGatewayError),
  ).toEqual([true, true, false, false, false])
})
