/*
 * Runs the notices end to end against a real store in a temporary folder: the functions from
 * `record.ts` write causes, `listNotices` turns them into what the bell shows, and `mark` and
 * `claimNoticeToast` note what was done with them. Small numbers such as 1, 2 and 3 are passed as
 * times in milliseconds and come back inside the ids, so an expected id shows which call a notice
 * stems from. Each test starts with its own folder and services. The fetching tests replace the
 * service with a local server or a counted function.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { setWorkspaceConfig, type WorkspaceConfig } from '../base/workspace-config.ts'
import { givePlatform } from '../platform/platform.fixture.ts'
import { fetchNotices, startNotices } from './fetch-notices.ts'
import { appAroundNotices, type NoticesServices } from './services.ts'
import { claimNoticeToast, listNotices, mark } from './list-notices.ts'
import type { Notice } from './notice.ts'
import type { OwnNoticesFacts } from './own-notices.ts'
import {
  forgetSettled,
  keepUnsentDrafts,
  noteChangedWhileSent,
  noteChatsClosed,
  noteCutOffPlacing,
  noteEarlierText,
  noteInstallFailed,
  noteMoveNotMade,
  noteSmallWindow,
  noteStartedOver,
  noteUnsentDraft,
  noteUpdate,
  noteWholeRequest,
  recordSignedOut,
} from './record.ts'
import { getNoticesStore, openNoticesStore } from './store.ts'

/**
 * A fixed time, so that the outcome for notices with an end date doesn't depend on the day the
 * tests run.
 */
const NOW = Date.parse('2026-06-01T12:00:00Z')
/**
 * With these facts alone there is no notice: no sandbox is off, nothing was left behind, and
 * version 2.0.0 matches no stored update. A test therefore sees just what it caused.
 */
const facts: OwnNoticesFacts = {
  allowsProgramsWithoutSandbox: false,
  hasReleaseNotes: true,
  isBrowserSandboxOff: false,
  leftBehind: { at: 0, count: 0 },
  launchedAt: NOW,
  sandboxOff: undefined,
  trashName: 'Trash',
  version: '2.0.0',
  workspaceId: 'home',
}
/**
 * Passes both arguments, so the defaults, which would ask the real clock and this computer's
 * sandbox, are not evaluated here. `mark` is mostly called without facts and does take them from
 * `services`.
 */
const listed = (more: Partial<OwnNoticesFacts> = {}) => listNotices(NOW, { ...facts, ...more })
let folder: string
let services: NoticesServices
// The cleanup is registered right after the folder is made, so it also runs when a later step or
// the test fails.
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'notices-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  openNoticesStore(folder)
  setWorkspaceConfig({ userDataDir: folder, workspaceMachineDir: folder } as WorkspaceConfig)
  // Tests change fields of this object after it was handed over, such as `workspaceId` or
  // `openFolder`, and count on the code seeing the change.
  services = {
    ...facts,
    channel: () => 'beta',
    isWindowFocused: () => false,
    openFolder: () => ({ path: folder, recordsId: 'old' }),
    startedOver: () => undefined,
    moveNotMade: () => undefined,
  }
  appAroundNotices.from(() => services).give()
})

test('a lost sign-in is reported once each time, more prominently if the default model needs it', () => {
  recordSignedOut('grok-account', [{ providerConfigId: 'g' }], 1)
  recordSignedOut('claude-account', [{ label: 'ida@example.org', providerConfigId: 'c' }], 2)
  // The third call names a connection that is already recorded as signed out. It has to leave the
  // file byte for byte the same, and with it the time 2, or the id would change and a dismissed
  // notice would return.
  const before = readFileSync(getNoticesStore().file, 'utf8')
  recordSignedOut('claude-account', [{ label: 'ida@example.org', providerConfigId: 'c' }], 3)
  expect(readFileSync(getNoticesStore().file, 'utf8')).toBe(before)
  expect(listed({ defaultModel: { name: 'Claude Opus 5', providerConfigId: 'c' } })).toMatchObject([
    { body: 'Sign in to ida@example.org again to keep using Claude Opus 5.', id: 'signed-out-c-2', severity: 'critical' },
    { body: 'Sign in again to use Grok’s models.', severity: 'info', title: 'You’re signed out of Grok' },
  ])
  // An empty list means that no connection of this type is signed out any more, which removes the
  // record. The next sign-out gets time 4 and thus a new id, which the mark on `signed-out-c-2`
  // doesn't cover. The Grok record is of another type and stays.
  mark(['signed-out-c-2'], 'dismissedAt', NOW)
  recordSignedOut('claude-account', [])
  recordSignedOut('claude-account', [{ providerConfigId: 'c' }], 4)
  expect(listed().map(({ id }) => id)).toEqual(['signed-out-c-4', 'signed-out-g-1'])
})

// The second note of the same model keeps the first time, so the id remains `small-window-1`.
test('a model whose server drops the beginning of chats is reported once, with what to set', () => {
  const found = { counted: 4096, model: 'Small', server: 'ollama' }
  noteSmallWindow('small', found, 1)
  noteSmallWindow('small', found, 2)
  expect(listed()).toMatchObject([
    { body: expect.stringMatching(/4,096 tokens.+Ollama’s settings/), id: 'small-window-1', severity: 'critical' },
  ])
})

test('a message from a phone that couldn’t be sent is reported by its words and leads to them', () => {
  const unsent = { draftId: 'd', href: '/draft', reason: 'No model is chosen here.', words: 'Buy the tickets' }
  noteUnsentDraft(unsent, 1)
  noteUnsentDraft(unsent, 2)
  expect(listed()).toMatchObject([
    {
      action: { href: '/draft' },
      body: 'Your phone asked this computer to send it. No model is chosen here.',
      title: '“Buy the tickets” wasn’t sent',
    },
  ])
  // A draft is stored with the workspace that was open, here `home`, and `ownNotices` drops it for
  // others.
  expect(listed({ workspaceId: 'work' })).toEqual([])
  // The set holds the ids of the drafts that still exist. A report stays while its draft is in the
  // set and goes with it.
  keepUnsentDrafts(new Set(['d']))
  expect(listed()).toHaveLength(1)
  keepUnsentDrafts(new Set())
  expect(listed()).toEqual([])
})

test('chats that belong to another account are reported until they can be read', () => {
  // Both the count and the time are part of the id: 2 chats at time 1 give `chats-closed-2-1`. A
  // count of 0 removes the entry instead of storing it.
  noteChatsClosed(2, 1)
  expect(listed()).toMatchObject([{ body: expect.stringMatching(/^2 chats belong .+chown/), id: 'chats-closed-2-1' }])
  noteChatsClosed(0)
  expect(listed()).toEqual([])
})

test('files that changed while they were being sent are named until somebody has read about them', () => {
  noteChangedWhileSent(['a.txt'], 1)
  expect(listed()).toMatchObject([{ body: expect.stringMatching(/“a.txt”.+ Trash/), severity: 'critical' }])
  // Until the notice is seen, further names join the ones it has, and `a.txt` isn't listed twice.
  // Once it is seen, the list starts anew, so time 3 brings a notice with `c.txt` alone.
  noteChangedWhileSent(['b.txt', 'a.txt'], 2)
  expect(listed()).toMatchObject([{ body: expect.stringContaining('“a.txt” and “b.txt”') }])
  mark([listed()[0].id], 'seenAt', NOW)
  noteChangedWhileSent(['c.txt'], 3)
  expect(listed()).toMatchObject([{ body: expect.not.stringContaining('a.txt'), id: 'changed-while-sent-3' }])
})

test('each interrupted save names the file and the place of its earlier text', () => {
  // Here `at` is the path of the earlier text. The store calls it `place`, as `at` is a time
  // there.
  noteEarlierText({ file: '/home/ana/May.txt', at: '/home/ana/May (earlier text).txt' }, 1)
  noteEarlierText({ file: '/home/ana/Plan.txt', at: '/home/ana/Plan (earlier text).txt' }, 1)
  // Both have time 1 and sorting keeps the order of equal times, so this shows that the later
  // entry is stored first. As the ids differ by place, dismissing one leaves the other.
  expect(listed().map(({ title }) => title)).toEqual(['“Plan.txt” may be incomplete', '“May.txt” may be incomplete'])
  mark([listed()[0].id], 'dismissedAt', NOW)
  expect(listed()).toMatchObject([{ action: { href: expect.stringContaining('May') } }])
})

test('a copy whose rest is cut off as well is told of once, with what is missing now', () => {
  const copy = { op: 'copy', folder: '/disk/Backup' } as const
  noteCutOffPlacing({ ...copy, placed: ['/home/May'], missing: ['/home/June', '/home/July'] }, 1)
  // The second call continues the first copy: June has arrived since, and July is still missing.
  // It replaces the first entry, so the button offers July alone.
  noteCutOffPlacing({ ...copy, placed: ['/home/June'], missing: ['/home/July'] }, 2)
  expect(listed()).toMatchObject([{ action: { place: { paths: ['/home/July'] } } }])
})

test('a dismissed notice stays away for good as long as its cause remains, in whatever workspace', () => {
  // One day more than the 183 days after which `mark` forgets what was done with a notice that is
  // gone.
  const HALF_YEAR = 184 * 24 * 3600 * 1000
  noteStartedOver({ at: 1, path: '/home/ana/Tesselwick' })
  expect(listed()).toMatchObject([{ body: expect.stringContaining('rename the .tesselwick folder that is there now') }])
  recordSignedOut('grok-account', [{ providerConfigId: 'g' }], 2)
  mark(['started-over-1', 'signed-out-g-2', 'of-the-service'], 'dismissedAt', NOW)
  // The sign-out belongs to `home`. Clearing Grok while `work` is open must not touch it, and
  // `mark` must still count its notice as present there, since it goes through all workspaces with
  // sign-outs.
  services.workspaceId = 'work'
  recordSignedOut('grok-account', [])
  // At this time the marks made at `NOW` are too old. Two survive because their causes are still
  // stored, while `of-the-service` has no notice left and is dropped.
  mark(['else'], 'seenAt', NOW + HALF_YEAR)
  expect(Object.keys(getNoticesStore().get('marks'))).toEqual(['started-over-1', 'signed-out-g-2', 'else'])
  services.workspaceId = 'home'
  // The record in `home` still has time 2, so this call changes nothing and the dismissed id
  // continues to apply.
  recordSignedOut('grok-account', [{ providerConfigId: 'g' }], 3)
  expect(listed()).toEqual([])
})

test('a dismissed sign-out that an earlier version noted for all workspaces stays away', () => {
  const { file } = getNoticesStore()
  const marks = { 'signed-out-g-2': { dismissedAt: 3 } }
  // The old layout has connections directly under `signedOut`. Reading it wraps them as one list
  // for any workspace, and the next record moves that list to `home` with its time 2 rather than
  // 4, so the id still matches the mark.
  writeFileSync(file, JSON.stringify({ marks, signedOut: { g: { at: 2, type: 'grok-account' } } }))
  recordSignedOut('grok-account', [{ providerConfigId: 'g' }], 4)
  expect(listed()).toEqual([])
  expect(getNoticesStore().get('signedOut')).toEqual({ home: { g: { at: 2, type: 'grok-account' } } })
})

test('notices end with their causes', () => {
  // The store's own file serves as an earlier text that exists. `gone.txt` is never created, so
  // the entries that depend on it end.
  const there = path.join(folder, 'notices.json')
  const gone = path.join(folder, 'gone.txt')
  noteStartedOver({ at: 1, path: folder })
  noteMoveNotMade({ at: 1, isFull: true, to: '/disk' })
  noteEarlierText({ file: '/May.txt', at: gone }, 1)
  noteEarlierText({ file: '/June.txt', at: there }, 1)
  noteCutOffPlacing({ op: 'copy', folder: '/disk', placed: [], missing: [gone] }, 1)
  noteSmallWindow('small', { counted: 4096, model: 'Small', server: 'ollama' }, 1)
  // A request of 4000 tokens that was read whole proves nothing, as the server was seen to read
  // 4096. The 9000 below exceed that and end the notice.
  noteWholeRequest('small', 4000)
  forgetSettled()
  const idsNow = () => listed().map(({ id }) => id)
  // All have time 1, so they appear in the order in which `ownNotices` lists them.
  expect(idsNow()).toEqual(['move-not-made-1', `earlier-text-1-${there}`, 'started-over-1', 'small-window-1'])
  noteWholeRequest('small', 9000)
  // Other records in the same folder mean that the earlier ones were put back, which ends
  // `started-over`. The failed move ends only when another folder is open.
  services.openFolder = () => ({ path: folder, recordsId: 'the one before' })
  forgetSettled()
  expect(idsNow()).toEqual(['move-not-made-1', `earlier-text-1-${there}`])
  services.openFolder = () => ({ path: '/disk/Tesselwick', recordsId: 'the one before' })
  forgetSettled()
  expect(idsNow()).toEqual([`earlier-text-1-${there}`])
})

test('a dismissed notice comes back with the next version if its cause remains', () => {
  const [notice] = listed({ sandboxOff: 'no-bubblewrap' })
  expect(notice.severity).toBe('critical')
  mark([notice.id], 'dismissedAt', NOW)
  expect(listed({ sandboxOff: 'no-bubblewrap' })).toEqual([])
  // The id contains the version and whether programs are allowed to run, so a change of either one
  // gives a notice that the mark doesn't cover.
  expect(listed({ sandboxOff: 'no-bubblewrap', version: '2.0.1' })).toHaveLength(1)
  expect(listed({ allowsProgramsWithoutSandbox: true, sandboxOff: 'no-bubblewrap' })).toMatchObject([{ severity: 'info' }])
  const command = { action: { settings: 'Permissions' }, body: expect.stringContaining('One command lets their sandbox start') }
  for (const allowsProgramsWithoutSandbox of [true, false])
    expect(listed({ allowsProgramsWithoutSandbox, sandboxOff: 'user-namespaces-closed' })).toMatchObject([command])
})

test('an update that nobody has read about is reported with the next one, which replaces a failed installation’s notice', () => {
  noteInstallFailed({ from: '1.0.0', to: '1.1.0' }, 1)
  const downloadUrl = 'https://app.example/download'
  expect(listed({ downloadUrl, version: '1.0.0' })).toMatchObject([{ action: { url: downloadUrl }, id: 'install-failed-1.1.0-1' }])
  noteUpdate({ from: '1.0.0', to: '1.1.0' }, 2)
  // Nobody has seen the notice of the first update, so the second one takes over its start: the
  // button leads to changes since 1.0.0, not 1.1.0.
  noteUpdate({ asked: true, from: '1.1.0', to: '2.0.0' }, 3)
  expect(listed()).toMatchObject([
    { action: { href: '/release-notes?since=1.0.0' }, severity: 'important', title: 'Tesselwick updated to 2.0.0' },
  ])
  // Without release notes, nothing leads to an empty page.
  expect(listed({ hasReleaseNotes: false })[0]).not.toHaveProperty('action')
  expect(getNoticesStore().get('installFailed')).toBeUndefined()
  // The stored update led to 2.0.0, so it says nothing about a build with another version.
  expect(listed({ version: '2.1.0' })).toEqual([])
})

test('each launch shows one notice as a toast, and critical ones in any case, each once', () => {
  const one = (id: string, severity: Notice['severity']) => ({
    body: '',
    id,
    kind: 'security' as const,
    publishedAt: '',
    seen: false,
    severity,
    title: '',
  })
  const all = [one('info', 'info'), one('a', 'important'), one('b', 'important'), one('c', 'critical')]
  // The first `a` uses up this launch's toast, so `b` is refused, while `c` is critical and
  // passes. The repeated ones fail because of their `toastedAt` mark. The flag for the launch
  // lives in the module and isn't reset, so another test that claims a toast in this file would
  // depend on the order.
  expect(['info', 'a', 'a', 'b', 'c', 'c', 'gone'].map((id) => claimNoticeToast(id, all))).toEqual([
    false,
    true,
    false,
    false,
    true,
    false,
    false,
  ])
})

test('requests to the service include its previous answer, and a failure or an odd entry removes nothing', async () => {
  const asked: (string | undefined)[] = []
  // Each request takes the next answer from this queue. One that comes when the queue is empty is
  // left without a response.
  const answers: ((response: ServerResponse) => void)[] = []
  const server = createServer((request: IncomingMessage, response) => {
    asked.push(`${new URL(request.url ?? '', 'http://x').searchParams.get('channel')} ${request.headers['if-none-match']}`)
    answers.shift()?.(response)
  }).listen(0, '127.0.0.1')
  // Port 0 lets the system choose a port, which is known only once the server listens.
  await new Promise((resolve) => server.once('listening', resolve))
  onTestFinished(() => void server.close())
  givePlatform({ apiBaseUrl: () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`, appVersion: '2.0.0' })
  const base = { body: 'B', kind: 'announcement', publishedAt: '2026-05-01T00:00:00Z', severity: 'info', title: 'T' }
  const send = (headers: Record<string, string>, notices: unknown[]) => (response: ServerResponse) =>
    void response.writeHead(200, headers).end(JSON.stringify({ notices, pollAfter: 60 }))
  // The first entry has a button this build can't read and loses only that. The second lacks
  // required fields and is dropped, and the third ended before `NOW`.
  answers.push(
    send({ etag: '"one"' }, [
      { ...base, action: { label: 'New', kind: 'odd' }, id: 'kept' },
      { id: 'odd' },
      { ...base, endsAt: '2026-05-02T00:00:00Z', id: 'over' },
    ]),
    (response) => void response.writeHead(304).end(),
    (response) => void response.writeHead(500).end(),
    send({ etag: '"two"' }, []),
    send({}, []),
  )
  for (const ids of [['kept'], ['kept'], ['kept'], [], []]) {
    // Two fetches at the same time must share one request: the five rounds add five entries to
    // `asked`, not ten.
    await Promise.all([fetchNotices(), fetchNotices()])
    expect(listed().map(({ id }) => id)).toEqual(ids)
  }
  // This version may understand parts of the last response that the earlier one didn't.
  givePlatform({ apiBaseUrl: () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`, appVersion: '2.1.0' })
  answers.push(send({}, [{ ...base, id: 'new' }]))
  await fetchNotices()
  expect(listed().map(({ id }) => id)).toEqual(['new'])
  expect(asked).toEqual(['beta undefined', 'beta "one"', 'beta "one"', 'beta "one"', 'beta "two"', 'beta undefined'])
})

test('a service that asks for a month’s pause is not asked constantly', async () => {
  // 30 days are 2,592,000,000 ms, more than the 2,147,483,647 that a timer in Node can hold. A
  // longer delay is cut to 1 ms, so passing the pause on directly would ask again and again within
  // the second that passes here.
  getNoticesStore().set('pollAfter', 30 * 24 * 3600)
  const apiBaseUrl = vi.fn<() => string>(() => '')
  givePlatform({ apiBaseUrl })
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  onTestFinished(startNotices())
  await vi.advanceTimersByTimeAsync(1000)
  expect(apiBaseUrl).toHaveBeenCalledOnce()
})

test('a damaged entry is ignored, and the rest is kept', () => {
  noteChatsClosed(2, 5)
  const { file } = getNoticesStore()
  // Each of these two fields has its own fallback in the schema. Without it, one bad value would
  // make the whole store unreadable and lose the closed chats too.
  writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), signedOut: 7, startedOver: 'x' }))
  openNoticesStore(folder)
  expect(listed()).toMatchObject([{ id: 'chats-closed-2-5' }])
})

test('a report that can’t be written holds up nobody, and is shown all the same', () => {
  rmSync(folder, { recursive: true })
  // A file in place of the folder makes every write below it fail. It also gives the cleanup
  // something to remove, as `rmSync` would throw if nothing were there.
  writeFileSync(folder, 'no folder')
  noteUnsentDraft({ draftId: 'a', href: '/', reason: 'The disk is full.', words: 'Hello' }, 1)
  expect(listed()).toMatchObject([{ title: '“Hello” wasn’t sent' }])
  keepUnsentDrafts(new Set())
  expect(listed()).toEqual([])
})
