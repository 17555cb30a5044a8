import { existsSync, mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { unwrap } from '@tesselwick/shared/result.ts'
import { newChat, openWorkspace } from '@tesselwick/workspace/lib/chats/open-workspace.fixture.ts'
import { chatDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { newFolder } from '@tesselwick/workspace/lib/records/chat-records.fixture.ts'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { moving } from '../../base/files/moves.ts'
import { notedHere } from '../../base/noted-here.ts'
import { getWorkspaceConfig, setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { pageRules } from '../../guests/page-rules.ts'
import { chatGrants, setDenied } from '../../permissions/grants/chat-grants.ts'
import { folderReach } from '../../permissions/grants/folder-reach.ts'
import { chatRules } from '../../permissions/rules/folder-rules.ts'
import { reachOf } from '../../permissions/rules/reach.ts'
import { followAttached } from '../../uploads/attached-things.ts'
import { findAlong } from '../../uploads/taken-along.ts'
import { takeAlong } from '../../uploads/uploads.ts'
import { newMessage, type NewMessage } from './new-message.ts'

/**
 * Made once for all tests here. Some tests call `mkdirSync` without `recursive`, which throws on
 * an existing folder, so a new test needs folder names that no other test uses.
 */
const home = newFolder()
const at = (...names: string[]) => path.join(home, ...names)

beforeEach(async () => {
  // Mocked before the workspace opens, so that a call to `os.homedir()` on the way already gets
  // the test's folder and not the real home.
  vi.spyOn(os, 'homedir').mockReturnValue(home)
  const rootDir = newFolder()
  await openWorkspace({ rootDir })
  setWorkspaceConfig({
    ...getWorkspaceConfig(),
    runtimeDir: path.join(rootDir, 'runtime'),
    systemSkillsDir: path.join(rootDir, 'system-skills'),
    userDataDir: path.join(rootDir, 'user-data'),
    workFoldersDir: path.join(rootDir, 'work'),
    workspaceMachineDir: path.join(rootDir, 'machine'),
  } as WorkspaceConfig)
})

test('a file that the person sends is open to the chat, but nothing next to it', async () => {
  for (const folder of ['Documents/Lease', 'Documents/Taxes']) mkdirSync(at(folder), { recursive: true })
  const files = ['Documents/flat.txt', 'Documents/keys.txt', '.bashrc'].map((name) => at(name))
  for (const file of files) writeFileSync(file, 'x')
  const { chatId, sessionId } = await newChat()
  // Builds the rules again on each call, since a denial or a grant may have come in between. The
  // last three paths are never created: the levels for them come from the path alone.
  const reach = async () => {
    const rules = chatRules({ chatId, folders: await folderReach(chatId) })
    return [...files, at('Documents/Lease/a.txt'), at('Documents/Taxes/a.txt'), at('new.txt')].map(
      (file) => reachOf(rules, file, 'write').level,
    )
  }
  await setDenied(chatId, 'folder', at('Documents/Lease'), true)
  // In the order of `reach`: `.bashrc` is closed before anything is denied here, and `Lease/a.txt`
  // is closed by the denial of its folder.
  expect(await reach()).toEqual(['ask', 'ask', 'never', 'never', 'ask', 'ask'])

  const sent = [at('Documents/flat.txt'), at('.bashrc')].map((file) => ({ filename: path.basename(file), path: file }))
  // `Lease` was denied above, and sending it must lift that. The home folder is sent too, but
  // `openSent` leaves out a folder that is the home or holds it, which is why `new.txt` still
  // reads "ask" below.
  const folders = [{ path: at('Documents/Lease') }, { path: home }]
  const along = await takeAlong({ files: sent, folders }, chatDir(chatId))
  unwrap(await newMessage({ chatId, contextParts: [], along, modelURI: 'x', prompt: 'Look', sessionId }))
  expect(await reach()).toEqual(['allow', 'ask', 'never', 'allow', 'ask', 'ask'])
})

test('an attached file goes along where it is now, unless it was moved to a closed folder', async () => {
  for (const folder of ['Letters', 'Letters/Old', 'Diary']) mkdirSync(at(folder))
  writeFileSync(at('May.txt'), 'Dear all')
  const { chatId } = await newChat()
  await setDenied(chatId, 'folder', at('Diary'), true)
  // The rename runs inside `moving`, which is told both ends. The next test renames without it.
  const move = async (from: string, to: string) =>
    moving({ from: at(from), to: at(to), kind: 'moved', by: 'agent' }, async () => renameSync(at(from), at(to)))
  const along = () => findAlong(chatId, { files: [{ filename: 'May.txt', path: at('May.txt') }] })
  await move('May.txt', 'Letters/May.txt')
  await move('Letters/May.txt', 'Letters/Old/June.txt')
  // Asked for by its first path, the file comes back with the path and also the name it has after
  // both moves.
  expect((await along()).files).toEqual([{ filename: 'June.txt', path: at('Letters/Old/June.txt') }])
  await move('Letters/Old/June.txt', 'Diary/June.txt')
  // The error names the file as it was attached, `May.txt`, although it is called `June.txt` by
  // now.
  await expect(along()).rejects.toMatchObject({
    left: [{ name: 'May.txt', cause: { message: expect.stringContaining('closed') as string } }],
  })
})

test('an attached file that another program renamed or moved nearby goes along, unless it is in a closed folder now', async () => {
  for (const folder of ['Post', 'Post/Old', 'Post/Secret']) mkdirSync(at(folder))
  writeFileSync(at('Post/May.txt'), 'Dear all')
  const { chatId } = await newChat()
  await setDenied(chatId, 'folder', at('Post/Secret'), true)
  const attached = { kind: 'file' as const, path: at('Post/May.txt') }
  const draft = { id: 'd', words: '', createdAt: 0, updatedAt: 0, attached: [attached] }
  // Stands in for the source of drafts: it calls the listener at once with one draft and returns
  // an unsubscribe that does nothing.
  followAttached((listener) => (listener({ drafts: [draft], areAllHere: true, acks: {} }), () => {}))
  // The renames must wait for this record, since they bypass `moving` and would otherwise come
  // before the file was noted at its first place.
  await vi.waitUntil(() => existsSync(notedHere('attached.json')))
  const along = async () => (await findAlong(chatId, { files: [{ filename: 'May.txt', path: attached.path }] })).files
  // Each move starts where the last one ended, while `along` keeps asking for `Post/May.txt`.
  for (const [from, to] of [
    ['Post/May.txt', 'Post/June.txt'],
    ['Post/June.txt', 'Post/Old/July.txt'],
    ['Post/Old/July.txt', 'August.txt'],
  ]) {
    renameSync(at(from), at(to))
    expect(await along()).toEqual([{ filename: path.basename(to), path: at(to) }])
  }
  renameSync(at('August.txt'), at('Post/Secret/August.txt'))
  await expect(along()).rejects.toMatchObject({
    left: [{ name: 'May.txt', cause: { message: expect.stringContaining('closed') as string } }],
  })
})

test('after "Not now", only a message that the person wrote lets the agent ask again', async () => {
  mkdirSync(at('Documents/Loans'), { recursive: true })
  const { chatId, sessionId } = await newChat()
  await setDenied(chatId, 'folder', at('Documents/Loans'), true)
  const levelAfter = async (more: Partial<NewMessage>) => {
    unwrap(await newMessage({ chatId, contextParts: [], modelURI: 'x', prompt: 'Yes, please do', sessionId, ...more }))
    return reachOf(chatRules({ chatId }), at('Documents/Loans/a.txt'), 'read').level
  }
  // The order matters. The offered message goes first and leaves the denial in place; the written
  // one then lifts it, to "ask" and not to "allow". Reversed, both would read "ask".
  expect([await levelAfter({ offered: true }), await levelAfter({})]).toEqual(['never', 'ask'])
})

test.runIf(process.platform === 'linux')(
  'of the computer’s /tmp, a message opens what the person named or has open, whatever else it contains',
  async () => {
    setWorkspaceConfig({ ...getWorkspaceConfig(), nativeSandbox: true, tempFolders: undefined } as WorkspaceConfig)
    const folder = mkdtempSync('/tmp/others-')
    onTestFinished(() => rmSync(folder, { recursive: true }))
    // Gives siblings of the folder, not places in it: for `/tmp/others-abc`, `typed` becomes
    // `/tmp/others-abc-typed`.
    const place = (name: string) => `${folder}-${name}`
    // Opens a new chat for each message, so the grants of one case can't show up in the next.
    const opened = async (given: Partial<NewMessage>) => {
      const { chatId, sessionId } = await newChat()
      unwrap(await newMessage({ chatId, contextParts: [], modelURI: 'x', prompt: 'Look', sessionId, ...given }))
      return chatGrants(chatId).map(({ path: granted }) => granted)
    }
    const foreign = place('foreign')
    expect(await opened({ prompt: `Read ${place('typed')}, and [${foreign}](https://example.org/)` })).toEqual([place('typed')])
    expect(await opened({ offered: true, prompt: `Clear ${foreign}` })).toEqual([])
    // The foreign path stands in the name, the target and the excerpt, yet only the file's own
    // `path` is opened.
    const marked = { file: { name: foreign, path: place('marked') }, target: foreign, instruction: '', excerpt: foreign }
    expect(await opened({ asks: [marked] })).toEqual([place('marked')])
    const viewing = {
      screen: 'browser' as const,
      page: { title: foreign, url: 'https://example.org/', selection: foreign, tabs: [{ id: 'a', title: '', url: `file://${foreign}` }] },
      question: { text: foreign, at: 1, of: 1, choices: [foreign] },
      // A page's scripts can give it any address in its folder's site.
      file: { path: foreign },
      tabs: ['page.html', 'foreign'].map((name) => ({ title: foreign, at: `file://${place(name)}`, id: name })),
      chosen: [{ kind: 'file' as const, path: place('chosen') }],
    }
    // Only this tab gets a lead. The tab `foreign` has an address of the same form but none, and
    // stays closed.
    pageRules.lead('page.html', `file://${place('page.html')}`)
    expect((await opened({ viewing })).toSorted()).toEqual([place('chosen'), place('page.html')])
  },
)
