import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { beforeAll, expect, test, vi } from 'vitest'
import type { Draft } from '../../../src/shared/drafts.ts'
import { createTestWindows, settled, type TestWindow } from '../../../tests/windows/open-window.ts'
import { openBookmarks } from '../bookmarks/bookmarks.ts'
import { setDesktop } from '../desktop.ts'
import { applyDraftOpsInMain, openDrafts, watchDrafts } from '../drafts/drafts.ts'
import { keptState } from '../kept-state/kept-state.ts'
import { configureUserDataDirectory } from '../launch/user-data-folder.ts'
import { beginRun } from '../workspaces/run.ts'
import { serveWindows } from './serve-windows.ts'

// A process has one workspace, so these tests share it.
const home = mkdtempSync(path.join(tmpdir(), 'windows-'))
const machineDir = path.join(home, 'machine')
const root = path.join(home, 'workspace')
const windows = createTestWindows()
const bridge = serveWindows({ appWindowIdOf: windows.appWindowIdOf })
bridge.attach(windows.desktop)
const chat = ChatIdSchema.parse('2026-10-14-plans-x1')
const draft = (id: string, words = ''): Draft => ({ id, words, createdAt: 1, updatedAt: 1 })
const wordsOf = (window: TestWindow | Awaited<ReturnType<TestWindow['reload']>>, id: string) =>
  window.drafts().find((each) => each.id === id)?.words
const keptFile = (name: string): unknown => JSON.parse(readFileSync(path.join(machineDir, 'window', name), 'utf8'))

let one: TestWindow
let two: TestWindow
let earlyChange: unknown
beforeAll(async () => {
  mkdirSync(path.join(machineDir, 'window'), { recursive: true })
  mkdirSync(workspaceLayout(root).dataDir, { recursive: true })
  writeFileSync(path.join(machineDir, 'window/layout.json'), JSON.stringify({ 'apps-seen-at.v1': 5, 'compose.v2': ['old'] }))
  configureUserDataDirectory({ environment: { USER_DATA_DIR: path.join(home, 'data') }, home, platform: 'linux' })
  setDesktop(windows.desktop)
  beginRun({ kind: 'placed', workspace: { path: root, machineDir } as never })
  const early = await windows.open(bridge, 'early')
  earlyChange = await early.changeBookmarks({ type: 'remove', id: 'x' }).catch((error: unknown) => error)
  await early.window.close()
  await openBookmarks(newDeviceId())
  const read = new Promise<void>((resolve) => watchDrafts(({ areAllHere }) => areAllHere && resolve()))
  await openDrafts(newDeviceId())
  await read
  one = await windows.open(bridge, 'app')
  two = await windows.open(bridge, 'two')
})

test('the first script has the kept state, and the values of earlier builds belong to their only window', async () => {
  expect(one.api).toMatchObject({ windowType: 'app', homeDir: '/home/me' })
  expect(one.api.keptState.initial).toMatchObject({ layout: { 'apps-seen-at.v1': 5 }, window: { 'compose.v2': ['old'] } })
  expect(two.api.keptState.initial.window).toEqual({})
  expect(two.api.keptState.otherWindows('compose.v2')).toEqual([['old']])
  keptState.flushKeptState()
  expect([keptFile('layout.json'), keptFile('windows/app.json')]).toEqual([{ 'apps-seen-at.v1': 5 }, { 'compose.v2': ['old'] }])
})

test('two windows that write the same value at the same moment end up with the value in the file', async () => {
  for (const round of [1, 2, 3]) {
    one.kept.writeKept('view', 'zoom.v1', round)
    two.kept.writeKept('view', 'zoom.v1', -round)
    one.kept.writeKept('window', 'own.v1', round)
  }
  await settled()
  keptState.flushKeptState()
  const { 'zoom.v1': zoom } = keptFile('view.json') as Record<string, number>
  expect(Math.abs(zoom)).toBe(3)
  expect([one, two].map(({ api }) => api.keptState.initial.view?.['zoom.v1'])).toEqual([zoom, zoom])
  expect(two.api.keptState.initial.window).toEqual({})
  keptState.tellWindowKeptState('two', two.window, 'own.v1', 'carried')
  await settled()
  expect([one, two].map(({ api }) => api.keptState.initial.window?.['own.v1'])).toEqual([3, 'carried'])
})

test('text that two windows type at once never jumps back, and only a refused change disappears', async () => {
  const seen: (string | undefined)[] = []
  await one.changeDrafts({ type: 'create', draft: draft('a', 'a') })
  const watching = setInterval(() => seen.push(wordsOf(one, 'a')), 0)
  const update = (id: string, words: string) => ({ type: 'update', id, set: { words }, at: Date.now() }) as const
  const sent = [
    one.changeDrafts(update('a', 'ab')),
    one.changeDrafts({ ...update('a', 'no'), set: { words: 5 as never } }),
    one.changeDrafts(update('a', 'abc')),
  ]
  const others = two.changeDrafts({ type: 'create', draft: draft('b', 'of two') })
  expect(wordsOf(one, 'a')).toBe('abc')
  const [first, refused, last] = await Promise.allSettled([...sent, others])
  expect([first.status, last.status]).toEqual(['fulfilled', 'fulfilled'])
  expect(refused).toMatchObject({ status: 'rejected', reason: new Error('Not a batch of draft changes') })
  await settled()
  clearInterval(watching)
  expect(new Set(seen)).toEqual(new Set(['abc']))
  expect(one.drafts()).toEqual(two.drafts())
  expect([wordsOf(two, 'a'), wordsOf(one, 'b')]).toEqual(['abc', 'of two'])
})

test('a change before the workspace has opened is refused', () => {
  expect(earlyChange).toEqual(new Error('The bookmarks were changed before the workspace opened'))
})

test('if two windows change bookmarks at once, both changes are kept', async () => {
  const bookmark = { id: 'm', order: 0, title: 'M', url: 'https://m.test' }
  await one.changeBookmarks({ type: 'add', bookmark })
  await Promise.all([
    one.changeBookmarks({ type: 'rename', id: 'm', title: 'New' }),
    two.changeBookmarks({ type: 'move', id: 'm', order: 7 }),
    two.changeBookmarks({ type: 'add', bookmark: { ...bookmark, id: 'n', order: 3 } }),
  ])
  await settled()
  expect(one.bookmarks()).toEqual([
    { ...bookmark, id: 'n', order: 3 },
    { ...bookmark, order: 7, title: 'New' },
  ])
  expect(two.bookmarks()).toEqual(one.bookmarks())
})

test('a claim is saved before its batch is confirmed, and another program’s change reaches every window', async () => {
  await one.changeDrafts({ type: 'create', draft: draft('c', 'soon') })
  await one.changeDrafts({ type: 'claim', id: 'c', chatId: chat, at: 9000, words: 'now' })
  const folder = one.drafts().find(({ id }) => id === 'c')?.folder ?? ''
  const file = path.join(folder, readdirSync(folder)[0])
  expect(readFileSync(file, 'utf8')).toContain(`sending: tesselwick://chat/${chat}`)
  await applyDraftOpsInMain([{ type: 'release', id: 'c' }])
  writeFileSync(file, readFileSync(file, 'utf8').replace('now', 'elsewhere'))
  await vi.waitFor(() => expect([one, two].map((window) => wordsOf(window, 'c'))).toEqual(['elsewhere', 'elsewhere']))
})

test('changes on a disk that was away are shown when the person returns to a window', async () => {
  await one.changeDrafts({ type: 'create', draft: draft('away', 'before') })
  // Wait until the watcher has settled, because nothing reports a disk that is mounted again.
  await new Promise((resolve) => setTimeout(resolve, 300))
  renameSync(root, `${root}-pulled-out`)
  cpSync(`${root}-pulled-out`, root, { recursive: true })
  const file = path.join(one.drafts().find(({ id }) => id === 'away')?.folder ?? '', 'DRAFT.md')
  writeFileSync(file, readFileSync(file, 'utf8').replace('before', 'on the phone'))
  await one.window.focus()
  await vi.waitFor(() => expect(wordsOf(one, 'away')).toBe('on the phone'))
})

test('a window that reloads, or opened before a change, gets the current state', async () => {
  const state = bridge.stateFor('late')
  one.kept.writeKept('layout', 'x.v1', 'new')
  await one.changeDrafts({ type: 'create', draft: draft('d', 'late') })
  const late = await windows.open(bridge, 'late', state)
  late.kept.writeKept('view', 'zoom.v1', 2)
  await settled()
  expect(late.api.keptState.initial.view?.['zoom.v1']).toBe(2)
  expect([wordsOf(late, 'd'), late.api.keptState.initial.layout?.['x.v1']]).toEqual(['late', 'new'])
  const again = await late.reload()
  expect([wordsOf(again, 'd'), again.api.keptState.initial.layout?.['x.v1']]).toEqual(['late', 'new'])
})

test('leaving waits for everything that a window has postponed, even if some of it fails', async () => {
  const done: string[] = []
  const wait = (name: string, time: number) => async () => {
    await new Promise((resolve) => setTimeout(resolve, time))
    done.push(name)
  }
  one.api.onLeaving(wait('slow', 40))
  one.api.onLeaving(wait('quick', 1))
  one.api.onLeaving(() => {
    throw new Error('fails')
  })
  one.api.onLeaving(wait('taken back', 1))()
  const gone = await windows.open(bridge, 'gone')
  gone.api.onLeaving(() => new Promise(() => {}))
  await settled()
  const leaving = [bridge.finish(one.window, 'leaving-1'), bridge.finish(gone.window, 'leaving-1')]
  await gone.window.close()
  await Promise.all(leaving)
  expect(done).toEqual(['quick', 'slow'])
})
