/*
 * Runs the upgrade of two leftovers of earlier versions against small workspaces: the visible
 * folders of chat files, and the settings files beside conversations. A test usually describes the
 * workspace as a map from relative path to text, runs an upgrade function on `given`, and compares
 * `texts()` with the tree it expects, so lost, renamed and overwritten files show up alike. Other
 * tests pass values straight to the helpers that read transcript links and permissions.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { openChatFolderMoves, readChatFolderMoves } from '@tesselwick/workspace/lib/chats/paths/chat-folder-moves.ts'
import { DeviceIdSchema, newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { expect, test } from 'vitest'
import { oldFiles } from '../old-files.fixture.ts'
import { carryPermissions, convertChatSettingsFiles, chatPermissionsIn } from './chat-settings.ts'
import { moveChatFoldersToFiles } from './chats-folder.ts'
import { chatLinkedInText } from './transcript-link.ts'

const CHAT = '2025-03-03-trip-1'
const transcript = `---\nchat: tesselwick://chat/${CHAT}\n---\n\n# The trip\n`

test('sent files return to their chat, files made by the chat go to the person’s files, and nothing is overwritten', async () => {
  const { given, texts } = oldFiles({
    [`.tesselwick/chats/${CHAT}/attachments/a.txt`]: 'newer',
    [`.tesselwick/chats/${CHAT}/attachments/c.txt`]: 'c',
    'Chats/The trip/CHAT.md': transcript,
    'Chats/The trip/attachments/c.txt': 'c',
    'Chats/The trip/attachments/a.txt': 'older',
    'Chats/The trip/attachments/b.txt': 'b',
    'Chats/The trip/plan.md': 'plan',
    'Chats/Only words/CHAT.md': transcript,
    'Chats/Trip v1.2/CHAT.md': transcript,
    'Chats/Trip v1.2/plan.md': 'plan 1.2',
    'Chats/notes.md': 'loose',
    'Chats/Mine/x.txt': 'mine',
    'Files/The trip/old.txt': 'old',
    'Files/Trip v1.2/old.txt': 'old',
    'Files/notes.md': 'before',
  })
  // “The trip” and “Trip v1.2” move, while “Only words” holds nothing but a transcript and is
  // deleted. Of the three attachments, `b.txt` alone counts as returned: `c.txt` equals the chat's
  // copy and is dropped, and `a.txt` differs, so it stays in its folder and moves with it.
  expect(await moveChatFoldersToFiles(given)).toEqual({ moved: 2, deleted: 1, returned: 1, left: [] })
  const aside = `.tesselwick/.pre-chats/transcripts/${CHAT}`
  // The three transcripts name the same chat, so they meet in one folder and get numbers. A
  // folder's number follows its whole name (“Trip v1.2 2”), but a file's number goes before the
  // extension (“notes 2.md”).
  expect(texts()).toEqual({
    [`${aside}/CHAT.md`]: transcript,
    [`${aside}/CHAT 2.md`]: transcript,
    [`${aside}/CHAT 3.md`]: transcript,
    [`.tesselwick/chats/${CHAT}/attachments/a.txt`]: 'newer',
    [`.tesselwick/chats/${CHAT}/attachments/b.txt`]: 'b',
    [`.tesselwick/chats/${CHAT}/attachments/c.txt`]: 'c',
    'Chats/Mine/x.txt': 'mine',
    'Files/The trip/old.txt': 'old',
    'Files/The trip 2/attachments/a.txt': 'older',
    'Files/The trip 2/plan.md': 'plan',
    'Files/Trip v1.2/old.txt': 'old',
    'Files/Trip v1.2 2/plan.md': 'plan 1.2',
    'Files/notes.md': 'before',
    'Files/notes 2.md': 'loose',
  })
})

test('only what the app or a sync service wrote is a transcript, and notes about the chat stay with its files', async () => {
  const copies = [
    'CHAT.md',
    '.~CHAT.md.12.tmp',
    'CHAT 2.md',
    'CHAT (1).md',
    'CHAT (Ann’s conflicted copy 2026-01-02).md',
    'CHAT.sync-conflict-20260102-101112-ABCDEFG.md',
    'CHAT_LAPTOP_Nov-16-144540-2026_Conflict.md',
    'CHAT-DESKTOP-4F2K1AB.md',
  ]
  // These have the same text as the copies, link included, so the name alone must tell them apart.
  // After a hyphen, for example, the pattern accepts just `DESKTOP-` or `LAPTOP-`, which leaves
  // `CHAT-important.md` with the person's files.
  const notes = ['CHAT with my notes.md', 'CHAT - summary.md', 'CHAT-important.md', 'CHATTER.md']
  const files = [...copies, ...notes].map((name) => [`Chats/The trip/${name}`, transcript])
  // The chat needs a records folder here. Without one, transcripts count as ordinary files and
  // stay in the moved folder.
  const { given, texts } = oldFiles({ [`.tesselwick/chats/${CHAT}/a.txt`]: 'a', ...(Object.fromEntries(files) as object) })
  await moveChatFoldersToFiles(given)
  const kept = Object.keys(texts())
  expect(kept.filter((name) => name.startsWith('Files/')).toSorted()).toEqual(notes.map((name) => `Files/The trip/${name}`).toSorted())
  expect(kept.filter((name) => name.includes('.pre-chats/'))).toHaveLength(copies.length)
})

test('if a launch was killed after moving all folders, the next one finishes the rest', async () => {
  const { at, given, texts } = oldFiles({
    [`.tesselwick/chats/${CHAT}/attachments/b.txt`]: 'b',
    'Chats/.DS_Store': '',
    'Files/The trip/CHAT.md': transcript,
    'Files/The trip/plan.md': 'plan',
  })
  // Recreates the log entry that is written before a folder moves. With the folder gone from
  // `Chats`, this entry is what leads the next launch to the transcript in `Files/The trip`.
  const moves = await openChatFolderMoves({ device: DeviceIdSchema.parse(given.deviceId), devicesDir: at('.tesselwick/devices') })
  await moves.record([{ from: 'The trip', to: 'The trip', chat: ChatIdSchema.parse(CHAT) }])
  moves.close()
  // This file marks an unfinished run. Without it, a launch that finds no chat folders returns
  // early and never reaches the transcripts.
  writeFileSync(path.join(given.machineDir, 'chat-folders.json'), JSON.stringify({ [CHAT]: 'The trip' }))
  await moveChatFoldersToFiles(given)
  expect(texts()).toEqual({
    [`.tesselwick/.pre-chats/transcripts/${CHAT}/CHAT.md`]: transcript,
    [`.tesselwick/chats/${CHAT}/attachments/b.txt`]: 'b',
    'Files/The trip/plan.md': 'plan',
  })
  expect([at('Chats'), path.join(given.machineDir, 'chat-folders.json')].filter((place) => existsSync(place))).toEqual([])
})

test('two computers that empty the same folder at once have the same result as one, and know where the files went', async () => {
  const { at, given, texts } = oldFiles({
    [`.tesselwick/chats/${CHAT}/attachments/b.txt`]: 'b',
    'Chats/The trip/CHAT.md': transcript,
    'Chats/The trip/plan.md': 'plan',
  })
  const machineDir = path.join(given.machineDir, 'other')
  mkdirSync(machineDir)
  // Each run has its own device and machine folder but shares the workspace. The run that comes
  // second to a folder may find it gone in the middle of its move, and must take that as success,
  // not as an error to report.
  await Promise.all([given, { ...given, deviceId: newDeviceId(), machineDir }].map(moveChatFoldersToFiles))
  expect(texts()).toEqual({
    [`.tesselwick/.pre-chats/transcripts/${CHAT}/CHAT.md`]: transcript,
    [`.tesselwick/chats/${CHAT}/attachments/b.txt`]: 'b',
    'Files/The trip/plan.md': 'plan',
  })
  expect(readChatFolderMoves(at('.tesselwick/devices')).get('The trip')).toMatchObject({ chat: CHAT, to: 'The trip' })
})

test('a folder with that name but without a known chat belongs to the person', async () => {
  // `notes.md` stays here, although a loose file moves in the first test: loose files move only
  // when at least one folder belongs to a chat.
  const files = { 'Chats/Mine/x.txt': 'mine', 'Chats/notes.md': 'loose' }
  const { given, texts } = oldFiles(files)
  await moveChatFoldersToFiles(given)
  expect(texts()).toEqual(files)
})

// The id becomes part of a path to the chat's records, so `../../etc` must give no chat at all.
test.each([
  [transcript, CHAT],
  [`---\nchat: ${CHAT}\n---\n`, CHAT],
  [`[Open](tesselwick://chat/${CHAT})\n\nWords`, CHAT],
  ['---\nchat: ../../etc\n---\n', undefined],
  ['# Notes\n\nWords', undefined],
])('the chat that a transcript names: %j', (text, chat) => {
  expect(chatLinkedInText(text)).toBe(chat)
})

test('permissions in a workspace from elsewhere open nothing here, but refusals stay, and a newer answer counts', async () => {
  const settings = {
    grants: [{ path: '/home/sam', grantedAt: '2025-03-03T09:30:00.000Z', source: 'card' }],
    denials: [{ kind: 'folder', target: '/home/sam/Private', deniedAt: '2025-03-03T09:30:00.000Z' }],
  }
  const { given, permissions } = oldFiles({})
  const carry = (takesRights: boolean) =>
    carryPermissions([{ name: CHAT, permissions: chatPermissionsIn(settings, takesRights) }], given.machineDir)
  // The grant is dropped but the refusal is written, so the chat now has an entry in this
  // computer's permissions.
  expect(await carry(false)).toEqual(new Set([CHAT]))
  expect(permissions()).toMatchObject({ chats: { [CHAT]: { grants: [], denials: [{ target: '/home/sam/Private' }] } } })
  // This time the grant would count, but the existing entry wins whole. Nothing is merged into it,
  // and the chat isn't reported as carried.
  expect(await carry(true)).toEqual(new Set())
  expect(permissions()).toMatchObject({ chats: { [CHAT]: { grants: [] } } })
})

test('a damaged permission costs no other', () => {
  const grant = { path: '/home/sam', grantedAt: '2025-03-03T09:30:00.000Z', source: 'card' }
  const denial = { kind: 'folder', target: '/home/sam/Private', deniedAt: grant.grantedAt }
  // Entries are checked one by one, so the relative path, the `null`, the empty object and the
  // unparsable date each drop out alone.
  const settings = { grants: [{ ...grant, path: 'sam' }, grant, null], appGrants: [{}], denials: [denial, { ...denial, deniedAt: 'once' }] }
  // `toMatchObject` also compares the lengths of arrays, so a damaged entry that slipped through
  // would fail here.
  expect(chatPermissionsIn(settings, true)).toMatchObject({ grants: [{ path: '/home/sam' }], appGrants: [], denials: [{ kind: 'folder' }] })
})

test('unreadable settings, or those of a chat without records, wait for the next launch and delay no other chat', async () => {
  // Chat `a` has JSON that breaks off. Chat `b` has valid settings but no conversation that could
  // take them.
  const files = { '.tesselwick/chats/a/settings.json': '{"model', '.tesselwick/chats/b/settings.json': '{}' }
  const { at, given, texts } = oldFiles(files)
  const { left } = await convertChatSettingsFiles(given)
  // Just `a` is reported. `b` waits silently, since having no conversation yet isn't an error, and
  // its file stays for the next launch.
  expect(left).toEqual([{ where: at('.tesselwick/chats/a'), reason: expect.stringContaining('“settings.json” is damaged') }])
  expect(texts()).toEqual(files)
})
