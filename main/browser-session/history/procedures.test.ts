/*
 * Exercises the history store and the procedures on top of it, using real databases in temporary
 * folders. The procedures are called directly, without a window. Live ones return an iterator: its
 * first value is the current state, and later values follow changes in the store, so the tests
 * change the store between reads and end the iterator afterwards.
 */
import { mkdirSync, mkdtempSync, renameSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { call } from '@orpc/server'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ProcedureContext } from '../../base/procedures.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { userDataViewRule } from '../../files/view-rule.ts'
import { createChatDisk } from '../../shell/file-system/chat-disk.fixture.ts'
import { openHistoryStore } from './history-store.ts'
import { createHistoryProcedures } from './procedures.ts'

function folder() {
  const at = mkdtempSync(path.join(tmpdir(), 'history-'))
  onTestFinished(() => rmSync(at, { recursive: true, force: true }))
  return at
}

test('recent files follow moved files, and are there after a restart', () => {
  const browserDir = path.join(folder(), 'browser')
  const store = openHistoryStore(browserDir)
  const changes = vi.fn<() => void>()
  store.subscribe('files', changes)
  const open = (file: string, at: number) => store.addFileOpen({ path: file, at, via: 'files' })
  open('/docs/a.md', 1)
  open('/docs-old/b.md', 2)
  open('/texts/a.md', 3)
  open('/docs/é/c.md', 4)
  open('/docs/a.md', 5)
  open('/docs/a.md', 2)
  // Counts files, not openings: a.md was opened three times but counts once, beside é/c.md. The
  // folder /docs-old only shares the beginning of its name and stays.
  expect(store.moveFiles('/docs', '/texts')).toBe(2)
  expect(store.moveFiles('/nowhere', '/texts')).toBe(0)
  // Six openings and one move that matched files; the move from /nowhere reports no change.
  expect(changes).toHaveBeenCalledTimes(7)
  // Both a.md files end up at one path, which keeps the latest time: 5 from the moved file, not 3.
  // The late report with time 2 doesn't lower it either.
  const opened = [
    { path: '/texts/a.md', openedAt: 5 },
    { path: '/texts/é/c.md', openedAt: 4 },
    { path: '/docs-old/b.md', openedAt: 2 },
  ]
  expect(store.openedFiles(9)).toEqual(opened)
  // A second store on the same folder has to read from disk. Limit 1 after skipping 1 gives the
  // middle entry.
  expect(openHistoryStore(browserDir).openedFiles(1, 1)).toEqual([opened[1]])
})

test('if the history can’t be opened, recent files and pages are refused with the reason', async () => {
  const browserDir = folder()
  // A folder that isn't empty takes the place of the database file, so opening it fails.
  mkdirSync(path.join(browserDir, 'history.db/taken'), { recursive: true })
  const { live } = createHistoryProcedures({
    noteTypedPage() {},
    store: () => openHistoryStore(browserDir),
    viewRule: () => userDataViewRule({ home: browserDir, userDataDir: browserDir }),
  })
  const refusal = { defined: true, message: expect.stringContaining('can’t be opened') }
  const context = {} as ProcedureContext
  // The call itself rejects, before there is an iterator, since the store is opened ahead of the
  // handler.
  await expect(call(live.files, {}, { context })).rejects.toMatchObject(refusal)
  await expect(call(live.startPages, { excludedUrls: [] }, { context })).rejects.toMatchObject(refusal)
})

test('a window gets the most recently opened files that still exist', async () => {
  const { at, home, write } = createChatDisk()
  const store = openHistoryStore(path.join(folder(), 'browser'))
  const history = createHistoryProcedures({
    noteTypedPage() {},
    store: () => store,
    viewRule: () => userDataViewRule({ home, userDataDir: getWorkspaceConfig().userDataDir }),
  })
  const context = {} as ProcedureContext
  for (const name of ['a.txt', 'b.txt', 'c.txt']) {
    write(at(name), name)
    await call(history.noteFileOpened, { path: at(name), via: 'files' }, { context })
  }
  renameSync(at('c.txt'), at('d.txt'))
  const lists = await call(history.live.files, { limit: 1 }, { context })
  // The latest entry, c.txt, no longer exists under that name, so the search goes on to the next
  // batch of one. The size is 5 because each file contains its own name.
  expect((await lists.next()).value).toMatchObject([{ name: 'b.txt', path: at('b.txt'), size: 5, mimeType: 'text/plain' }])
  await call(history.noteFileOpened, { path: at('d.txt'), via: 'external' }, { context })
  expect((await lists.next()).value).toMatchObject([{ name: 'd.txt' }])
  await lists.return()
})

test('a link without the final slash gets the title of its page, and of no other page', async () => {
  const store = openHistoryStore(path.join(folder(), 'browser'))
  const history = createHistoryProcedures({
    noteTypedPage() {},
    store: () => store,
    viewRule: () => ({ refused: [], viewable: [], work: [] }),
  })
  const context = {} as ProcedureContext
  const read = vi.spyOn(store, 'titleOf')
  const titles = await call(history.live.title, { url: 'https://a.test' }, { context })
  expect((await titles.next()).value).toBeNull()
  // Not awaited yet, since it stays pending until the title changes.
  const next = titles.next()
  store.setFetchedTitle('https://b.test/', 'B', 1)
  // Gives a mistaken second reading time to happen before the count is checked.
  await new Promise(setImmediate)
  expect(read).toHaveBeenCalledOnce()
  // Stored with the slash but requested without it: both the filter for changes and the title
  // lookup accept either spelling.
  store.setFetchedTitle('https://a.test/', 'A', 1)
  expect((await next).value).toBe('A')
  await titles.return()
})
