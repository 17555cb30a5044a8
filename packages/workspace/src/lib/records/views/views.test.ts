import { mkdirSync, readdirSync, rmSync, truncateSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import type { MessageId, SessionId } from '../../ids/store-id.ts'
import { StoreId } from '../../ids/store-id.ts'
import type { SessionMessage } from '../../session-message/message.ts'
import type { SessionMessagePart, StepStartPart } from '../../session-message/part.ts'
import { chat } from '../chat-records.fixture.ts'
import type { ChatRead } from '../write/chat-records.ts'
import { call, createComputer, messageOf, metadataOf, startedSession, words } from '../write/records.fixture.ts'
import { applyContextRollover, RETAINED_CHARACTERS } from './context-rollover.ts'
import { cachedLoad, INFLATED_BYTES, inflatedBlobs, MISSING_BLOB_ERROR_TEXT, UNREADABLE_BLOB_ERROR_TEXT } from './inflated-blobs.ts'
import { modelHistoryView } from './model-history.ts'
import { liveView, mergeViews, stepsView, transcriptView } from './session-views.ts'

const picture = Buffer.from('a picture').toString('base64')

function reply(sessionId: SessionId, ...kinds: ('words' | 'call' | 'step')[]): SessionMessage {
  const id = StoreId.newMessageId()
  const parts = kinds.map((kind): SessionMessagePart => {
    const metadata = metadataOf(sessionId, id)
    if (kind === 'words') return words(metadata, 'Done')
    if (kind === 'step') return { type: 'step-start', metadata } satisfies StepStartPart
    return call(metadata, { state: 'output-available', output: { base64Data: picture, mimeType: 'image/png' } })
  })
  return { id, role: 'assistant', metadata: { createdAt: new Date(), sessionId }, parts }
}

/** A chat with these messages, in a computer's records. */
async function chatOf(make: (sessionId: SessionId) => SessionMessage[]) {
  const computer = createComputer()
  const sessionId = await startedSession(computer.records)
  const messages = make(sessionId)
  for (const message of messages) await computer.records.appendMessageWithParts(chat, message)
  // Read the files again, so that everything is in its stored form.
  await computer.records.dispose()
  const records = computer.open()
  return { ...computer, records, sessionId, messages, read: () => records.read(chat) }
}

const outputs = (messages: readonly SessionMessage[]) =>
  messages.flatMap(({ parts }) => parts.flatMap((part) => ('output' in part ? [Object.keys(part.output as object).toSorted()] : [])))
const WITH_BYTES = ['base64Data', 'mimeType']
const AS_REFERENCE = ['blob', 'bytes', 'mediaType', 'mimeType']

test('a model gets the bytes of everything after the reset that applies to it', async () => {
  const { messages, read, records, sessionId } = await chatOf((id) => [
    messageOf(id, ['Look']),
    reply(id, 'call', 'step', 'words'),
    messageOf(id, ['Again']),
    reply(id, 'call'),
  ])
  const told = async (model?: string, more = {}) => outputs(await modelHistoryView(await read(), sessionId, { model, ...more }))
  expect(await told()).toEqual([WITH_BYTES, WITH_BYTES])

  await records.rollover(chat, sessionId, messages[1].id, 1000, { 'a/small': { lifted: false }, 'a/large': { lifted: true } })
  expect(await told('a/small')).toEqual([AS_REFERENCE, WITH_BYTES])
  expect(await told('a/unjudged')).toEqual([AS_REFERENCE, WITH_BYTES])
  expect(await told('a/large')).toEqual([WITH_BYTES, WITH_BYTES])

  // The unfinished step is sent again, including its results.
  await records.rollover(chat, sessionId, messages[3].id)
  expect(await told('a/small')).toEqual([AS_REFERENCE, WITH_BYTES])

  await records.rollover(chat, sessionId, StoreId.newMessageId())
  expect(await told('a/small')).toEqual([WITH_BYTES, WITH_BYTES])
})

test('a message without bytes is the same object in every request until a record of it arrives', async () => {
  const { messages, read, records, sessionId } = await chatOf((id) => [messageOf(id, ['One']), messageOf(id, ['Two'])])
  const before = await modelHistoryView(await read(), sessionId)
  await records.live(chat, sessionId).settle(words(metadataOf(sessionId, messages[1].id), 'More'))
  const after = await modelHistoryView(await read(), sessionId)
  expect(after[0]).toBe(before[0])
  expect(after[1].parts).toHaveLength(2)
})

test.each<[string, (blobs: string) => void, string]>([
  ['gone', (blobs) => rmSync(blobs, { recursive: true }), MISSING_BLOB_ERROR_TEXT],
  ['there in part', (blobs) => truncateSync(path.join(blobs, readdirSync(blobs)[0]), 3), MISSING_BLOB_ERROR_TEXT],
  [
    'unreadable',
    (blobs) => {
      const file = path.join(blobs, readdirSync(blobs)[0])
      rmSync(file)
      mkdirSync(file)
    },
    UNREADABLE_BLOB_ERROR_TEXT,
  ],
])('a call whose bytes are %s is shown as failed, and the rest of the chat is unaffected', async (_, damage, errorText) => {
  const { dir, read, sessionId } = await chatOf((id) => [messageOf(id, ['Look']), reply(id, 'call', 'words')])
  damage(path.join(dir, 'blobs'))
  inflatedBlobs.clear()
  for (const messages of [
    await modelHistoryView(await read(), sessionId),
    await transcriptView(await read(), sessionId, { bytes: true }),
  ]) {
    expect(messages.map(({ parts }) => parts.length)).toEqual([1, 2])
    expect(messages[1].parts[0]).toMatchObject({ state: 'output-error', errorText })
  }
})

test('readers see the running turn on top of what is written, as copies', async () => {
  const { messages, read, records, sessionId } = await chatOf((id) => [messageOf(id, ['Go']), reply(id, 'words', 'call')])
  const turn = records.live(chat, sessionId)
  const [said, called] = messages[1].parts
  turn.setPart({ ...words(said.metadata, 'Done and more'), state: 'streaming' })
  const next = reply(sessionId)
  turn.setMessage(next)

  const seen = await transcriptView(await read(), sessionId)
  expect(seen.map(({ id, parts }) => [id, parts.map((part) => ('text' in part ? part.text : part.type))])).toEqual([
    [messages[0].id, ['Go']],
    [messages[1].id, ['Done and more', called.type]],
    [next.id, []],
  ])
  const [live] = liveView(await read(), sessionId)
  Object.assign(live.parts[0], { text: 'Changed by a reader' })
  expect(await transcriptView(await read(), sessionId, { only: new Set([messages[1].id]) })).toEqual([seen[1]])
  expect(await transcriptView(await read(), sessionId, { live: false })).toHaveLength(2)
})

test('steps leave out what the conversation shows, and read no bytes unless they are visible', async () => {
  const { messages, read, sessionId } = await chatOf((id) => [
    messageOf(id, ['You are an agent'], 'session-context'),
    messageOf(id, ['Go']),
    reply(id, 'words', 'call'),
  ])
  const found: ChatRead = { ...(await read()), load: () => Promise.reject(new Error('read')) }
  const steps = await stepsView(found, sessionId, { bytes: false })
  expect(steps.map(({ id, parts }) => [id, parts.length])).toEqual([
    [messages[0].id, 1],
    [messages[2].id, 1],
  ])
  await expect(stepsView(found, sessionId)).rejects.toThrow('read')
})

test('views are merged by the ids of their parts, and the later one counts', () => {
  const sessionId = StoreId.newSessionId()
  const [first, second] = [messageOf(sessionId, ['a', 'b']), messageOf(sessionId, ['c'])]
  const later = { ...first, parts: [words(first.parts[1].metadata, 'B')] }
  expect(mergeViews([second, first], [later])).toEqual([{ ...first, parts: [first.parts[0], later.parts[0]] }, second])
})

test('a reset keeps the person’s last request, the current step and everything after it', () => {
  const sessionId = StoreId.newSessionId()
  const long = messageOf(sessionId, ['a'.repeat(RETAINED_CHARACTERS)])
  const [asked, after] = [messageOf(sessionId, ['Go']), messageOf(sessionId, ['Next'])]
  const ended = reply(sessionId, 'call', 'step', 'words')
  const underWay = reply(sessionId, 'words', 'step', 'call')
  const rolled = (messages: SessionMessage[], rolledOverAfterMessageId?: MessageId) =>
    applyContextRollover({ messages, rolledOverAfterMessageId })

  expect(rolled([long, asked, ended, after], ended.id)).toEqual([asked, after])
  expect(rolled([asked, ended, underWay, after], underWay.id)).toEqual([asked, { ...underWay, parts: [underWay.parts[2]] }, after])
  // The latest text is sent, however long it is.
  expect(rolled([asked, long, ended], ended.id)).toEqual([long])
  expect(rolled([asked, ended])).toEqual([asked, ended])
  expect(rolled([asked, ended], after.id)).toEqual([asked, ended])
  // The session is told again about its folders and apps.
  const metadata = metadataOf(sessionId, asked.id)
  const news: SessionMessagePart = { type: 'data-folderChanges', data: { added: [], removed: [] }, metadata }
  expect(rolled([{ ...asked, parts: [news, ...asked.parts] }, ended, after], ended.id)).toEqual([asked, after])
  // Only the latest text comes with what was on screen, and memories are sent once.
  const screen: SessionMessagePart = { type: 'data-viewContext', data: { screen: 'home' }, metadata }
  const data = { forgotten: [], memories: [], more: 0, sentAt: 0, tells: 'whole' as const, told: {} }
  const memory: SessionMessagePart = { type: 'data-memory', data, metadata }
  const given = [screen, memory]
  const [one, two, three] = [[...given], [...given], [screen]].map((parts, index) => {
    const message = messageOf(sessionId, [`${index}`])
    return { ...message, parts: [...parts, ...message.parts] }
  })
  // If no reply has followed yet, only the note contains the news.
  const wake = (): SessionMessage => ({
    ...messageOf(sessionId, []),
    parts: [{ type: 'data-signedIn', data: { waitedFor: 'image' }, metadata }],
  })
  const [heard, unheard] = [wake(), wake()]
  expect(rolled([asked, heard, ended, unheard], unheard.id)).toEqual([asked, unheard])
  const kept = rolled([one, two, three, ended], ended.id).map(({ parts }) => parts.map(({ type }) => type))
  expect(kept).toEqual([['text'], ['data-memory', 'text'], ['data-viewContext', 'text']])
})

test('recently read files stay in memory up to a limit, and the last one whatever its size', async () => {
  inflatedBlobs.clear()
  const read: string[] = []
  const load = cachedLoad(async (name) => {
    read.push(name)
    if (name === 'missing') throw new Error('No such blob')
    return new Uint8Array(name === 'huge' ? INFLATED_BYTES + 1 : INFLATED_BYTES / 2)
  })
  for (const name of ['a', 'b', 'a', 'c']) await load(name)
  expect(Array.from(inflatedBlobs.keys())).toEqual(['a', 'c'])
  await expect(load('missing')).rejects.toThrow('No such blob')
  await load('huge')
  expect(Array.from(inflatedBlobs.keys())).toEqual(['huge'])
  expect(read).toEqual(['a', 'b', 'c', 'missing', 'huge'])
  await load('b')
  expect(Array.from(inflatedBlobs.keys())).toEqual(['b'])
  inflatedBlobs.clear()
})
