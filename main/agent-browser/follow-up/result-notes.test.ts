/*
 * Checks the notes added to a command's result: who else used a tab, which popups opened, what an
 * alert said, how a download ended and whether a screenshot reached the height limit. Tab news
 * runs against a real workspace, since the names of agents come from saved sessions, while tabs
 * and popups are stubbed. Notes with nothing to tell must be empty strings, because callers join
 * them directly.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { unwrap } from '@tesselwick/shared/result.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { newChat, openWorkspace } from '@tesselwick/workspace/lib/chats/open-workspace.fixture.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { expect, onTestFinished, test } from 'vitest'
import { alertNews, downloadNews } from './page-news.ts'
import { cutScreenshotNote, pageOpenedTabsNote, tabNewsNote } from './result-notes.ts'

test('an agent is told who else used its tabs', async () => {
  await openWorkspace()
  const [chat, other] = [await newChat(), await newChat()]
  const [me, task, forgotten] = [StoreId.newSessionId(), StoreId.newSessionId(), StoreId.newSessionId()]
  const at = new Date()
  // Only this session is saved, with a handle, so it can be named as task t2. `forgotten` has no
  // record and falls back to "task of this chat".
  const row = { id: task, createdAt: at, updatedAt: at, title: 'Prices', handle: 't2', parentId: chat.sessionId }
  unwrap(await ChatWrites.saveSession(row, chat.chatId))
  const act = (sessionId: typeof me, ago: number, { chatId } = chat) => ({ chatId, sessionId, at: 1_000_000 - ago })
  // The ages lie on both sides of the change of unit: 119,000 ms reads as 119 s, but 121,000 ms as
  // 2 min. The last agent belongs to the other chat, which is mentioned without a name.
  const agents = [act(task, 4000), act(chat.sessionId, 119_000), act(forgotten, 121_000), act(other.sessionId, 300_000, other)]
  const takeTabNews = () => [
    { targetId: 'tab_a', agents, personAt: 1_000_000 },
    { targetId: 'tab_b', agents: [], personAt: 990_000 },
  ]
  const of = { chatId: chat.chatId, sessionId: me }
  // The advice on sharing comes once after both tabs, and the empty last item shows that the note
  // ends with a newline.
  expect((await tabNewsNote({ takeTabNews }, of, 1_000_000)).split('\n')).toEqual([
    'Tab tab_a was used since your last command in it, by task t2 4 s ago and the chat 119 s ago and task of this chat 2 min ago and another chat 5 min ago and the user 1 s ago.',
    'Tab tab_b was used since your last command in it, by the user 10 s ago.',
    expect.stringContaining('share every tab'),
    '',
  ])
  expect(await tabNewsNote({ takeTabNews: () => [] }, of, 0)).toBe('')
  expect(pageOpenedTabsNote({ takePopups: () => [{ from: 'tab_a', tabId: 'tab_c', url: 'https://a.example/' }] }, of)).toMatch(
    /^The page in tab tab_a opened https:\/\/a\.example\/ as a popup, .*, tab_c: `agent-browser tab tab_c` switches to it\.\nSuch a tab closes .*\n$/,
  )
  expect(pageOpenedTabsNote({ takePopups: () => [] }, of)).toBe('')
})

test('an agent is told what a page showed in alerts, and which files it downloaded', () => {
  // Line breaks and repeated spaces in an alert collapse, so the news stays on one line.
  expect(alertNews('No such\n  date')).toBe('The page showed an alert: "No such date"')
  expect(downloadNews({ filename: 'bill.pdf', path: '/home/ann/Downloads/bill.pdf' })).toContain('/home/ann/Downloads/bill.pdf')
  // A missing path is what marks a download as failed.
  expect(downloadNews({ filename: 'bill.pdf' })).toBe('The download of bill.pdf failed.')
})

// The note starts exactly at 16,384 pixels, so 16,383 gives none. The row of zeros stands for a
// picture that doesn't exist.
test.each([
  [800, 16_384, /^The screenshot is 16384 pixels tall, the most/],
  [16_384, 16_384, /^The screenshot is 16384 pixels tall and wide, /],
  [800, 16_383, /^$/],
  [0, 0, /^$/],
])('a picture of %i by %i', async (width, height, told) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'picture-'))
  // Registered before any expectation, so the folder is removed even if the test fails.
  onTestFinished(() => rmSync(folder, { recursive: true }))
  // The first 24 bytes of a PNG suffice: the signature takes 8, and width and height are
  // big-endian numbers at 16 and 20. Writing as latin1 keeps `\x89` a single byte, where UTF-8
  // would use two and damage the signature.
  const header = Buffer.alloc(24)
  header.write('\x89PNG\r\n\x1A\n', 'latin1')
  header.writeUInt32BE(width, 16)
  header.writeUInt32BE(height, 20)
  if (width) writeFileSync(path.join(folder, 'a.png'), header)
  expect(await cutScreenshotNote(path.join(folder, 'a.png'))).toMatch(told)
})
