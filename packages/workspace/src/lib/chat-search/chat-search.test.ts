/*
 * Runs the real search thread against two small chats on disk and checks which chats it finds and
 * which line it gives for each. Every test opens a new workspace, and the search it started is
 * stopped afterwards. Answers can lag behind the records, so the helper repeats a search until all
 * chats are read, and tests that add or delete something also wait for the change to arrive.
 */
import { rmSync } from 'node:fs'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { afterEach, expect, test, vi } from 'vitest'
import { writeChat } from '../chat-list/written-chats.fixture.ts'
import { forgetChat, sessionOfChat } from '../chats/chat-index.ts'
import { openWorkspace } from '../chats/open-workspace.fixture.ts'
import { recordChanged } from '../chats/record-changes.ts'
import { newFolder } from '../records/chat-records.fixture.ts'
import { messageOf } from '../records/write/records.fixture.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../workspace-config.ts'
import { searchChats, startChatSearch } from './chat-search.ts'

let stop = () => {}
afterEach(() => stop())

/**
 * About 46,000 characters in one line, while the index cuts texts at 4,000. The pumpkin line thus
 * lies many pieces away from both the start and the end of its chat.
 */
const long = 'Some more words of it. '.repeat(2000)
const CHATS = {
  guests: [
    { asked: 'What can I cook?', reply: 'Three ideas.' },
    { asked: 'The second', reply: `${long}\n\n- Roast the **pumpkin** for the soup\n- 100% ginger\n\n${long}` },
    { asked: 'Thanks', reply: 'Enjoy it.' },
  ],
  trip: [{ asked: 'Überweisung für den Zug', reply: 'Fährt um 8 am Gleis 3, mit "Soup" an Bord.' }],
}

async function openChats() {
  const rootDir = newFolder()
  const chatsDir = path.join(rootDir, 'chats')
  for (const [name, turns] of Object.entries(CHATS)) writeChat(chatsDir, name, turns)
  const workspace = await openWorkspace({ rootDir })
  setWorkspaceConfig({ ...getWorkspaceConfig(), workspaceMachineDir: rootDir })
  stop = startChatSearch()
  return workspace
}

/** Searches until all chats have been read. */
async function find(words: string): Promise<Record<string, string>> {
  const { found } = await vi.waitFor(async () => {
    // A failed expectation makes `waitFor` search again, for up to 20 seconds.
    const answer = await searchChats(words)
    expect(answer.isWhole).toBe(true)
    return answer
  }, 20_000)
  return Object.fromEntries(Array.from(found, ([chat, line]) => [chat.slice('2026-07-03-'.length), line]))
}

test('chats are found by any words said in them, with the line that holds them', async () => {
  await openChats()
  const trip = CHATS.trip[0].reply
  expect(await find('soup')).toEqual({ guests: 'Roast the pumpkin for the soup', trip })
  // The two words are in different pieces of the chat. The line comes from the piece with the
  // longer word, here “pumpkin”.
  expect(await find('PUMPKIN enjoy')).toEqual({ guests: 'Roast the pumpkin for the soup' })
  expect(await find('"soup"')).toEqual({ trip })
  expect(await find('überweisung')).toEqual({ trip: CHATS.trip[0].asked })
  expect(await find('FÜ zug')).toEqual({ trip: CHATS.trip[0].asked })
  // Words under three characters are looked up with LIKE, where a bare % or _ would be a wildcard.
  // Both must match as plain characters, so “_” finds nothing below.
  expect(await find('0%')).toEqual({ guests: '100% ginger' })
  expect([await find('UBERweisung'), await find('u')]).toEqual([
    { trip: CHATS.trip[0].asked },
    { guests: 'Roast the pumpkin for the soup', trip: CHATS.trip[0].asked },
  ])
  expect([await find('soup zeppelin'), await find('_'), await find(' ')]).toEqual([{}, {}, {}])
})

test('what an earlier build kept with its accents is found without them', async () => {
  await openChats()
  await find('soup')
  stop()
  const { trip } = CHATS
  const database = new DatabaseSync(path.join(getWorkspaceConfig().rootDir, 'workspace.db'))
  const before = database
    .prepare("UPDATE said SET words = ? WHERE words LIKE '%Uberweisung%'")
    .run(`trip\n${trip[0].asked}\n${trip[0].reply}`)
  // One changed row proves that the index held the text without its accents.
  expect(before.changes).toBe(1)
  // The stamp loses its first two characters, the version of the texts. The chat then counts as
  // unread, so the thread reads it again and replaces the accented piece. The index itself is
  // kept, as the version of its tables is untouched.
  database.exec('DROP TABLE said_as_written; UPDATE searched_chats SET stamp = substr(stamp, 3)')
  database.close()
  stop = startChatSearch()
  // Each of the two lines holds one of the words. On such a tie the earlier line is given.
  expect(await find('uberweisung fahrt')).toEqual({ trip: trip[0].asked })
})

test('what the app tells the agent isn’t found', async () => {
  const { records } = await openChats()
  const [trip] = ['2026-07-03-trip'] as Parameters<typeof sessionOfChat>[0][]
  const own = sessionOfChat(trip)!
  await records.appendMessageWithParts(trip, messageOf(own, ['<skill name="system:pdf">Reads a zucchini</skill>'], 'session-context'))
  // Comes after the skill text, so that once this message is found, the lack of a hit for
  // “zucchini” isn't just a matter of time.
  await records.appendMessageWithParts(trip, messageOf(own, ['And a courgette']))
  await vi.waitFor(async () => expect(await find('courgette')).toEqual({ trip: 'And a courgette' }), 20_000)
  expect(await find('zucchini')).toEqual({})
})

test('what is new in a chat is found, and deleted chats no longer are', async () => {
  const { chatsDir, records } = await openChats()
  expect(Object.keys(await find('soup'))).toHaveLength(2)
  const [guests, trip] = ['2026-07-03-guests', '2026-07-03-trip'] as Parameters<typeof sessionOfChat>[0][]
  await records.appendMessageWithParts(guests, messageOf(sessionOfChat(guests)!, ['Add a zucchini']))
  // A changed chat is passed on about a second later. Until then a search can be whole and still
  // lack the new message, hence the second wait around the helper.
  await vi.waitFor(async () => expect(await find('zucchini')).toEqual({ guests: 'Add a zucchini' }), 20_000)
  rmSync(path.join(chatsDir, trip), { recursive: true })
  forgetChat(trip)
  // Has to follow `forgetChat`: the search looks up the chat's session when it passes the change
  // on, and a chat without one is dropped from the index.
  recordChanged(trip, 'session')
  await vi.waitFor(async () => expect(Object.keys(await find('soup'))).toEqual(['guests']), 20_000)
})
