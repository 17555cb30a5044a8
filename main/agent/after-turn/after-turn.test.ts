/*
 * Checks what follows once a chat's turn is over: suggested next messages, the rating card, and
 * the clearing of work folders and temporary files. The tests run turns against a scripted
 * provider, then watch published events, the transcript or the disk. Those that need a chat call
 * open first, which sets the shared turns and stops, and add whatever they start to stops. After
 * each test these are stopped, the session is closed, and any error captured meanwhile fails the
 * test. Replies held open by a promise stand for a chat that is still running.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { ok, unwrap } from '@tesselwick/shared/result.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ensureChat } from '@tesselwick/workspace/lib/chats/making.ts'
import { startSettling } from '@tesselwick/workspace/lib/chats/settling.ts'
import { chatTempDir, chatToolsDir, workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { afterEach, expect, test, vi } from 'vitest'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { startProvider, type Provider, type ProviderRequest, type Reply } from '../../../tests/provider/start-provider.ts'
import { exceptionRecorder } from '../../base/capture-exception.ts'
import { publisher } from '../../base/publisher.ts'
import { openTurns, userMessage, type TurnsOptions } from '../session/turns.fixture.ts'
import { createTurnStages } from '../turn-stages.ts'
import { RATING_CARD_MIN_MESSAGES, RATING_CARD_MIN_STEPS, startRatingCards } from './rating-cards.ts'
import { NEXT_MESSAGE_INSTRUCTION, startNextMessageSuggestions, suggestedMessages } from './next-message.ts'
import { suggestionsFrom } from './next-message.ts'
import { followPersonsTempFiles, personsTempFiles } from './persons-temp-files.ts'
import { emptyRestedFolders } from './program-folders.ts'
import { announcePersonsFile } from '../../base/files/persons-files.ts'
import { reapWorkDir } from './work-folders.ts'

let turns: Awaited<ReturnType<typeof openTurns<Provider>>>
let stops: (() => void)[] = []
const errors: unknown[] = []
async function open(options: TurnsOptions = {}) {
  // Errors that the app captures would otherwise go unnoticed by a test; they are collected here
  // for afterEach to throw.
  exceptionRecorder.from((error) => errors.push(error)).give()
  turns = await openTurns(await startProvider(), options)
  // Replaces the list, so a test has to call open before it pushes its own stops.
  stops = [startSettling()]
}
afterEach(async () => {
  for (const stop of stops) stop()
  // Tests that never call open, such as those of suggestionsFrom, leave this list empty and have
  // no session to close.
  if (stops.length) await turns.close()
  stops = []
  // Empties the shared array as it reads it, so that one test's errors don't fail the next.
  const unseen = errors.splice(0)
  if (unseen.length) throw new AggregateError(unseen, unseen.join('; '))
})

/**
 * Stringified because quotes and line breaks are escaped in a JSON body; the slice leaves out the
 * opening quote and needs only the beginning.
 */
const isSuggesting = ({ text }: ProviderRequest) => text.includes(JSON.stringify(NEXT_MESSAGE_INSTRUCTION).slice(1, 80))

test('a settled chat suggests the next message, based on the turn’s own request, until the next turn settles', async () => {
  const stages = createTurnStages()
  await open({ stages })
  const late = Promise.withResolvers<string>()
  // One answer per settled turn. The first says the same thing twice, apart from case and list
  // mark, and should give one suggestion. The second stays open until the test resolves it, and
  // the third has nothing to suggest.
  const answers: (string | Promise<string>)[] = ['1. Yes, save it\n- yes, save it', late.promise, 'NONE']
  const asked: ProviderRequest[] = []
  turns.provider.answerWhen(isSuggesting, (request) => {
    asked.push(request)
    return answers.shift() ?? 'NONE'
  })
  // The fourth reply never finishes, so that turn runs until the test stops it.
  turns.provider.answer('Want me to save it as a file?', 'Saved.', 'You are welcome.', { parts: ['Well ', new Promise(() => {})] })
  // Records the suggestions as they stand at each event, which also shows when they were cleared.
  const told: unknown[] = []
  stops.push(
    startNextMessageSuggestions({ stages }),
    publisher.subscribe('chat.nextMessage', ({ id }) => told.push(suggestedMessages(id))),
  )

  await turns.say('Write a plan')
  await vi.waitFor(() => expect(told).toEqual([['Yes, save it']]))
  const messagesOf = ({ body }: ProviderRequest) => (body.messages as unknown[]).map((message) => JSON.stringify(message))
  const turn = turns.provider.requests.find((request) => request.method === 'POST' && !isSuggesting(request))!
  // The suggestion request has to open with exactly the messages of the turn's own request and
  // carry the same tools; anything of its own comes after them.
  expect(messagesOf(asked[0]).slice(0, messagesOf(turn).length)).toEqual(messagesOf(turn))
  expect(asked[0].body.tools).toEqual(turn.body.tools)

  // Suggestions for an earlier reply are never offered.
  await turns.say('Yes, save it')
  await vi.waitFor(() => expect(asked).toHaveLength(2))
  // The empty list is the earlier suggestion being withdrawn. The new answer is still pending, so
  // nothing has replaced it.
  expect(told).toEqual([['Yes, save it'], []])
  await turns.say('Thanks')
  // Nobody needs this answer any more, and the next reply doesn't wait for it.
  expect(await asked[1].ended).toBe('left')
  await vi.waitFor(() => expect(asked).toHaveLength(3))
  // The answer arrives after its request was abandoned. The count of two events at the end shows
  // that it was ignored.
  late.resolve('Print it')
  await turns.rest()
  await turns.say('One more')
  // That something doesn't happen can't be waited for, so the pauses give an unwanted request or
  // event time to show up.
  await pause(50)
  turns.stop()
  await turns.rest()
  await pause(50)
  // Still three requests: the turn that was stopped didn't ask for suggestions.
  expect([told.length, asked.length, suggestedMessages(turns.chatId)]).toEqual([2, 3, []])
})

test('suggestions disappear at once when the person turns them off', async () => {
  const stages = createTurnStages()
  await open({ stages })
  // Read through the callback, so the test can change the setting while suggestions are showing.
  let maySuggest = true
  turns.provider.answerWhen(isSuggesting, 'Save it')
  turns.provider.answer('Here it is.')
  stops.push(startNextMessageSuggestions({ maySuggest: () => maySuggest, stages }))
  await turns.say('Write a plan')
  await vi.waitFor(() => expect(suggestedMessages(turns.chatId)).toEqual(['Save it']))
  // The first update leaves the setting on and must change nothing. The checks follow each publish
  // without waiting, so the suggestions have to be cleared within the call.
  publisher.publish('preferences.updated', null)
  expect(suggestedMessages(turns.chatId)).toEqual(['Save it'])
  maySuggest = false
  publisher.publish('preferences.updated', null)
  expect(suggestedMessages(turns.chatId)).toEqual([])
})

// The cases cover reasoning, tags, an introductory line, list marks and labels, a maximum of three
// lines, and a line that is too long. Quotation marks go only when they enclose the whole line:
// "Dune" or "Emma"? begins and ends differently and keeps them.
test.each([
  ['NONE', []],
  ['(nothing).', []],
  ['<think>Maybe "no"?</think><suggestions>\n<suggestion>Compare them</suggestion>\n</suggestions>', ['Compare them']],
  ['Here are some suggestions:\n• Suggestion: “Book the second”\n2) let me know\nI’ll do it', ['Book the second', 'let me know']],
  ['a\nb\nc\nd', ['a', 'b', 'c']],
  ['* Translate "hello"\n"Dune" or "Emma"?\n‘Don’t save it’', ['Translate "hello"', '"Dune" or "Emma"?', 'Don’t save it']],
  ['x'.repeat(200), []],
])('the answer %j leads to the suggestion %j', (answer, lines) => {
  expect(suggestionsFrom(answer)).toEqual(lines)
})

test('if two chats settle together after some work, only one asks how it went, and only once', async () => {
  await open({ tools: { look: { readOnly: true, execute: async () => ok({}) } } })
  stops.push(startRatingCards())
  const work: Reply = { parts: Array.from({ length: RATING_CARD_MIN_STEPS }, () => ({ tool: 'look', input: { name: '' } })) }
  // Answers by what came last: after a tool result the turn ends with "Done.", otherwise it gets
  // work to do. Were it always given work, the turn would go on calling tools.
  turns.provider.answerWhen(
    ({ method }) => method === 'POST',
    ({ body }) => ((body.messages as { role: string }[]).at(-1)?.role === 'tool' ? 'Done.' : work),
  )
  // The fixture opens one chat, so the second is made here with a session of its own.
  const sessionId = StoreId.newSessionId()
  const chats: OfSession[] = [turns, { chatId: (await ensureChat({ firstWords: 'Other', sessionId })).id, sessionId }]
  // Counts the rating cards in each chat's transcript, in the order of chats.
  const cards = async () => {
    const all = await Promise.all(chats.map(async (chat) => unwrap(await ChatReads.transcript(chat))))
    return all.map((messages) => messages.flatMap(({ parts }) => parts.filter(({ type }) => type === 'data-ratingCard')).length)
  }
  // Goes one round past the minimum: no card before it, one when it is reached, and still only
  // that one afterwards.
  for (let count = 1; count <= RATING_CARD_MIN_MESSAGES + 1; count++) {
    const settled = new Set<string>()
    // Subscribed before the messages are sent, so that neither chat can settle unseen. The set
    // counts a chat once however often it settles.
    const stop = publisher.subscribe('chat.settled', ({ id }) => settled.add(id))
    // Both messages go out without waiting in between, so the two chats are at work at the same
    // time.
    for (const { chatId, sessionId: to } of chats) {
      const message = userMessage({ sessionId: to }, 'Look around')
      turns.actor.send({ type: 'addMessage', id: chatId, sessionId: to, message, model: turns.model, saved: false })
    }
    await vi.waitFor(() => expect(settled.size).toBe(2))
    stop()
    await pause(30)
    // Zeros are filtered out, so [1] means that a single chat has a single card, whichever of the
    // two it is.
    await vi.waitFor(async () => expect((await cards()).filter(Boolean)).toEqual(count < RATING_CARD_MIN_MESSAGES ? [] : [1]))
  }
})

test('a work folder is deleted once it is empty and nothing in the chat is running', async () => {
  await open()
  const folder = workDir(turns.chatId)
  mkdirSync(folder, { recursive: true })
  // This file, which macOS leaves in folders, doesn't stop a folder from counting as empty.
  writeFileSync(path.join(folder, '.DS_Store'), '')
  const reply = Promise.withResolvers<void>()
  turns.provider.answer({ parts: ['Well ', reply.promise] })
  await turns.say('Go')
  // The folder already counts as empty here, so it is the open reply that keeps it.
  expect(reapWorkDir(turns.chatId, turns.actor)).toBe(false)
  reply.resolve()
  await turns.rest()
  // Now the chat is at rest but the folder has a real file. The refusal must also leave .DS_Store
  // alone, as the check below shows.
  writeFileSync(path.join(folder, 'plan.txt'), '')
  expect(reapWorkDir(turns.chatId, turns.actor)).toBe(false)
  expect(existsSync(path.join(folder, '.DS_Store'))).toBe(true)
  rmSync(path.join(folder, 'plan.txt'))
  expect(reapWorkDir(turns.chatId, turns.actor)).toBe(true)
  expect(existsSync(folder)).toBe(false)
})

test('a chat’s files in /tmp and caches are deleted after 30 days without activity', async () => {
  await open()
  const tools = chatToolsDir(turns.chatId)
  // The third folder, config, lies beside the caches but has to survive.
  const folders = [chatTempDir(turns.chatId), path.join(tools, 'caches'), path.join(tools, 'config')]
  for (const folder of folders) mkdirSync(folder, { recursive: true })
  // Moves the clock passed in rather than waiting: 86,400,000 is the number of milliseconds in a
  // day.
  const areThereAfter = async (days: number) => {
    await emptyRestedFolders({ now: Date.now() + days * 86_400_000, workspaceRef: turns.actor })
    return folders.map((folder) => existsSync(folder))
  }
  const reply = Promise.withResolvers<void>()
  turns.provider.answer({ parts: ['Well ', reply.promise] })
  await turns.say('Go')
  // Past the 30 days, but the reply is still open, so nothing may go.
  expect(await areThereAfter(31)).toEqual([true, true, true])
  reply.resolve()
  await turns.rest()
  // The two calls run in the order written. The 29 days must come first, because the call for 31
  // deletes the folders.
  expect([await areThereAfter(29), await areThereAfter(31)]).toEqual([
    [true, true, true],
    [false, false, true],
  ])
})

test('what the person has written in stays in a chat’s /tmp', async () => {
  await open()
  // Has to start before the announcement below; what it returns stops it again.
  const follow = followPersonsTempFiles()
  const folder = path.join(chatTempDir(turns.chatId), 'letter')
  mkdirSync(folder, { recursive: true })
  // Two files in one folder, of which only the draft is announced as the person's.
  for (const name of ['draft.md', 'log.txt']) writeFileSync(path.join(folder, name), '')
  announcePersonsFile({ at: path.join(folder, 'draft.md') })
  // The announcement is handled in the background, so the test waits until the file is on the list
  // before it stops following and clears.
  await vi.waitFor(async () => expect(await personsTempFiles()).toHaveLength(1))
  follow()
  await emptyRestedFolders({ now: Date.now() + 31 * 86_400_000, workspaceRef: turns.actor })
  // Only log.txt is gone. The list still protects the draft after following has stopped, and the
  // folder stays because of it.
  expect(readdirSync(folder)).toEqual(['draft.md'])
})
