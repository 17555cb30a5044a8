/*
 * Checks how a chat comes into being and what happens to it next: its folder name, its record and
 * index entry, the settings saved on it, and when its turn counts as settled. Each test runs in a
 * workspace opened just before it, and the code under test finds that workspace through
 * process-wide state, not through arguments. Several tests start calls without waiting between
 * them, because the order in which overlapping work finishes is what they check. Results are read
 * back through the index, the records or published events.
 */
import { mkdirSync, readdirSync } from 'node:fs'
import path from 'node:path'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { host } from '../host.ts'
import { StoreId } from '../ids/store-id.ts'
import { messageOf } from '../records/write/records.fixture.ts'
import type { WorkspaceTopics } from '../topics.ts'
import { chatAgents } from './chat-agents.ts'
import { chatOfSession, forgetChat, listChatIds, loadChatIndex, resolveChat } from './chat-index.ts'
import { ChatReads } from './chat-reads.ts'
import { ChatWrites } from './chat-writes.ts'
import { ensureChat, ensureChatSession, folderSlug, initializeRecord, MAX_SLUG_LENGTH, newChatName } from './making.ts'
import { markChatStopped, saveMark } from './marks.ts'
import { newChat, openWorkspace } from './open-workspace.fixture.ts'
import { checkSettled, startSettling } from './settling.ts'

let chatsDir: string
beforeEach(async () => {
  ;({ chatsDir } = await openWorkspace())
})

// A length of 23 just fits the whole first slug. At 22, "launch" is dropped entirely, since words
// aren't cut. Only a first word that is too long by itself is cut, as with "donau". Accents go
// because NFKD splits them from their letters.
test.each([
  ['Café – book the Q3 launch!', 'cafe-book-the-q3-launch', 23],
  ['Café – book the Q3 launch!', 'cafe-book-the-q3', 22],
  ['?!… 予約', '', undefined],
  ['Donaudampfschifffahrt now', 'donau', 5],
  [`Use ${'AKIA' + 'Z7Q2M4N6P8R1S3T5'} for the upload`, 'use-for-the-upload', undefined],
  ['[/pdf](skill:pdf) <dictated>read me</dictated>', 'pdf-read-me', undefined],
  ['Use [/workspace:tour](skill:workspace:tour) for May', 'use-tour-for-may', undefined],
])('the text %j becomes %j in a folder name', (prompt, slug, maxLength) => {
  expect(folderSlug(prompt, maxLength)).toBe(slug)
})

test('a chat’s folder name consists of its date, its first words and a random end', () => {
  // Months count from zero, so 6 is July.
  const day = new Date(2026, 6, 3)
  expect(newChatName('Book the launch', day)).toMatch(/^2026-07-03-book-the-launch-[a-z0-9]{6}$/)
  // An empty slug is left out before joining, so there is no double hyphen between day and suffix.
  expect(newChatName('!', day)).toMatch(/^2026-07-03-[a-z0-9]{6}$/)
  expect(newChatName('a'.repeat(200), day)).toContain('a'.repeat(MAX_SLUG_LENGTH))
})

// Each call that starts a chat draws its own random name, so a second creation would show up as a
// second folder. The later call finds the first one's promise in `underWay` and waits for it.
test('two first messages of one session create one chat, which contains both', async () => {
  const sessionId = StoreId.newSessionId()
  const send = async (text: string) => {
    const { id } = await ensureChat({ firstWords: text, sessionId })
    return ChatWrites.saveMessageWithParts(messageOf(sessionId, [text]), id)
  }
  expect(await Promise.all([send('One'), send('Two')])).toMatchObject([{ ok: true }, { ok: true }])
  expect(readdirSync(chatsDir)).toHaveLength(1)
  const [chatId] = listChatIds()
  await loadChatIndex()
  expect(chatOfSession(sessionId)).toBe(chatId)
  expect(await ensureChatSession(chatId)).toMatchObject({ ok: true, value: { id: sessionId, title: 'New chat' } })
})

// Covers both ways to fail: `mkdir` finds the folder taken after the chat was added to the index,
// which must be undone, or `place` throws before anything was added.
test('a chat whose folder cannot be made is not in the index', async () => {
  const chatId = newChatName('Taken')
  const sessionId = StoreId.newSessionId()
  const dir = path.join(chatsDir, chatId)
  // The index was loaded before this folder existed, so the id still counts as new and is
  // forgotten again on failure.
  mkdirSync(dir, { recursive: true })
  const make = (place: () => string) => initializeRecord({ place, chatId, sessionId })
  expect(await make(() => dir)).toMatchObject({
    ok: false,
    error: { type: 'workspace-conflict-error', message: `Chat directory already exists: ${dir}` },
  })
  const refuse = () => {
    throw new Error('No place')
  }
  expect(await make(refuse)).toMatchObject({ ok: false, error: { type: 'workspace-conflict-error', message: 'No place' } })
  // Both directions of the index are checked, from chat to session and back.
  expect([resolveChat(chatId), chatOfSession(sessionId)]).toEqual([undefined, undefined])
  expect(await ensureChatSession(chatId)).toMatchObject({ ok: false, error: { message: `${chatId} is not a chat.` } })
})

test('simultaneous marks build on each other, and write nothing else of the row again', async () => {
  const { chatId, sessionId } = await newChat()
  // Starts with a value other than "person", so that writing back an old copy of the row would be
  // noticed at the end.
  await ChatWrites.stopped(chatId, sessionId, 'agent')
  const star = saveMark(chatId, (row) => ({ ...row, starredAt: new Date() }))
  // The title shows which row this call was given: "Starred" only if it was read after the star
  // had been written.
  const rename = saveMark(chatId, (row) => ({ ...row, title: row.starredAt ? 'Starred' : 'Plain', titleSettledAt: new Date() }))
  // The person stops the turn while these are being saved.
  const stop = markChatStopped(chatId, new Date())
  expect(await Promise.all([star, rename, stop])).toEqual([true, true, true])
  // `markChatStopped` doesn't wait in the queue of `saveMark`, so its write can fall between
  // another call's read and write. "person" survives because only changed settings are written.
  const row = await ChatReads.session({ chatId, sessionId })
  expect(row).toMatchObject({ value: { title: 'Starred', starredAt: expect.any(Date), stoppedBy: 'person' } })
  forgetChat(chatId)
  // Without an index entry there is no session to write to, so the result is false and the
  // callback isn't run.
  expect(await saveMark(chatId, (given) => given)).toBe(false)
})

test('a chat settles once for each turn with a result, unless the app stopped it', async () => {
  const { chatId, sessionId } = await newChat()
  const settled: WorkspaceTopics['chat.settled'][] = []
  // Both calls return a function that ends them, run at the end of the test.
  const stops = [startSettling(), host.publisher.subscribe('chat.settled', (each) => settled.push(each))]
  let isWorking = false
  let hasWake = false
  onTestFinished(chatAgents.from({ isWorking: () => isWorking, hasWakeOnItsWay: () => hasWake }).give())
  // Plays one turn: a check while the agent works, the work itself, and a check once it is idle.
  // `splice(0)` returns the events so far and empties the same array, so each turn is judged
  // alone.
  const turn = async (work: () => Promise<unknown> = async () => {}) => {
    isWorking = true
    await checkSettled(chatId)
    await work()
    isWorking = false
    await checkSettled(chatId)
    return settled.splice(0)
  }
  // Still being saved when the turn ends.
  const say = async () => void ChatWrites.saveMessageWithParts(messageOf(sessionId, ['Said']), chatId)
  // A message saved outside a turn settles nothing, as no check has seen the chat working.
  await say()
  await checkSettled(chatId)
  expect(settled).toEqual([])

  expect(await turn(say)).toEqual([{ id: chatId, sessionId }])
  expect(await turn()).toEqual([])
  const end = (by?: 'app' | 'person') =>
    host.publisher.publish('session.done', { id: chatId, sessionId, ...(by && { notice: { by, wakesChat: true } }) })
  // `say` resolves before its message is saved, so the end of the turn is published while that
  // write may still be running.
  const stopBy = (by: 'app' | 'person') => () => say().then(() => end(by))
  expect(await turn(stopBy('person'))).toEqual([{ id: chatId, sessionId, by: 'person' }])
  expect(await turn(stopBy('app'))).toEqual([])
  // The person stopped the turn and wrote at once, so what the next turn answered is new to them.
  expect(await turn(() => stopBy('person')().then(() => end()))).toEqual([{ id: chatId, sessionId }])
  // A wake on its way holds the event back. Once it is gone, a single check publishes it, without
  // another turn.
  hasWake = true
  expect(await turn(say)).toEqual([])
  hasWake = false
  await checkSettled(chatId)
  expect(settled).toEqual([{ id: chatId, sessionId }])
  for (const stop of stops) stop()
})
