/*
 * Checks the two texts that can be copied about a chat, from the workspace config through
 * `chatPlaces` to the finished string. The reads are stubs that a case can override one by one.
 * The config is shared state, so a test has to call `open` before `chatPlaces`, which reads it.
 */
import { fail, ok } from '@tesselwick/shared/result.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { homedir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { setWorkspaceConfig, type WorkspaceConfig } from '../base/workspace-config.ts'
import { chatDeveloperDetailsText, chatForAgentText, chatPlaces, type ChatPlaceReads } from './hand-off-texts.ts'

const id = ChatIdSchema.parse('2026-05-04-plan-x7')
const reads: ChatPlaceReads = {
  chatTitle: () => 'Plan',
  // The id may differ on every call, because the `session` stub ignores its argument.
  sessionOfChat: () => StoreId.newSessionId(),
  session: async () => ok({ project: 'p1' }),
  listProjects: async () => [{ id: 'p1', name: 'Moon' }],
}
/**
 * The cast allows a config with just the folders that these tests need.
 */
const open = (rootDir: string) =>
  setWorkspaceConfig({ rootDir, chatsDir: path.join(rootDir, 'chats'), workFoldersDir: '/work' } as WorkspaceConfig)
const appFolder = path.join(homedir(), 'Tesselwick')

// A case gives a title, the root folder, the overridden reads and how the expected blocks begin,
// in order. The folder ending in " old" shares the app folder's leading characters without being
// inside it, so both blocks that depend on the app folder must be absent, which leaves four.
test.each([
  [
    'of a project',
    appFolder,
    {},
    ['This is', 'Chat: Plan\nProject: Moon\n', 'Its records', "Its project's folder", 'Its work', "The person's"],
  ],
  ['in a folder elsewhere', `${appFolder} old`, {}, ['This is', 'Chat: Plan\nProject: Moon\n', 'Its records', 'Its work']],
  [
    'without a title or a listed project',
    appFolder,
    { chatTitle: () => undefined, listProjects: async () => [] },
    ['This is', 'Chat: Untitled\n', 'Its records', 'Its work', "The person's"],
  ],
  [
    'whose session cannot be read',
    appFolder,
    { session: async () => fail(new Error('no')) },
    ['This is', 'Chat: Plan\n', 'Its records', 'Its work', "The person's"],
  ],
])('a chat %s exports what there is of it', async (_, rootDir, more, begins) => {
  open(rootDir)
  const places = await chatPlaces(id, { ...reads, ...more })
  const blocks = chatForAgentText(places).split('\n\n')
  expect(blocks).toHaveLength(begins.length)
  // Splitting removes the break after a block. Adding one back lets 'Project: Moon\n' match the
  // complete name at the block's end.
  for (const [at, begin] of begins.entries()) expect(`${blocks[at]}\n`.startsWith(begin)).toBe(true)
})

test('a developer gets the ids, folders, threads, app and computer', async () => {
  open(appFolder)
  const places = await chatPlaces(id, { ...reads, session: async () => ok({}) })
  const extras = { app: 'Tesselwick 2', computer: 'macOS 27' }
  const text = chatDeveloperDetailsText(places, extras)
  expect(text.split('\n')).toEqual([
    'Chat: Plan',
    `Chat ID: ${id}`,
    `Work folder: ${path.join('/work', id)}`,
    `Records folder: ${path.join(appFolder, 'chats', id)}`,
    '  One log per thread per computer, settings, and attachments.',
    'App: Tesselwick 2',
    'Computer: macOS 27',
  ])
  // The leading and trailing breaks pin down whole lines, and so the thread's place directly
  // before the app.
  expect(chatDeveloperDetailsText(places, { ...extras, mainThread: 'ses_1', startedWith: 'Tesselwick 1' })).toContain(
    "\nMain thread: ses_1\n  The chat's own conversation. Each task is a thread of its own beside it.\nApp: Tesselwick 2, chat started on Tesselwick 1\n",
  )
})
