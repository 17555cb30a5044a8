/*
 * Checks that drafts survive when the workspace's disk refuses writes, goes away or stops
 * answering. Disk failures are produced by setting `refusal`, by renaming the workspace folder, by
 * `tellRefusal`, or by holding up the disk work handed to the store. Each test makes two temporary
 * folders and calls `start` on them, often more than once: a later call plays a restart, where
 * words can come back from the workspace or from the early drafts, which serve as the store's
 * refuge. The tests share `refusal`, so it has to be unset again after each one.
 */
import { mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { tellRefusal, untilTaken } from '@tesselwick/workspace/lib/files/refusing-disks.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Draft, DraftOp } from '../../../src/shared/drafts.ts'
import type * as draftFile from '../../draft-files/draft-file.ts'
import { workOnDrafts } from '../../draft-files/draft-work.ts'
import type { DoWork } from './draft-disk.ts'
import { createDraftStore } from './draft-store.ts'
import { createEarlyDrafts } from './early-drafts.ts'

/** The error with which every write to the workspace's disk fails. */
let refusal: string | undefined
// Vitest hoists this call above the imports, so the store gets the replaced function too.
// `refusal` is read at each write, which lets a test switch the failure on and off while a store
// is running.
vi.mock(import('../../draft-files/draft-file.ts'), async (load) => {
  const real = await load()
  const writeDraftFile: typeof draftFile.writeDraftFile = (file, draft) => {
    // Only paths containing "refusing-" fail, so the refuge in the "own-" folder can still write.
    // The code is set on the error and also begins its message, as in Node's own file errors.
    if (refusal && file.includes('refusing-')) throw Object.assign(new Error(`${refusal}: refused, write`), { code: refusal })
    real.writeDraftFile(file, draft)
  }
  return { ...real, writeDraftFile }
})

const chatId = ChatIdSchema.parse('2026-10-14-plans-x1')
const draft = (id: string, words: string, more: Partial<Draft> = {}): Draft => ({ id, words, createdAt: 1000, updatedAt: 1000, ...more })
/**
 * The default time of 2000 is later than the 1000 at which `draft` creates and updates, so such a
 * change counts as newer than the draft's first version.
 */
const type = (id: string, words: string, at = 2000): DraftOp => ({ type: 'update', id, set: { words }, at })

/** A workspace on a disk that may refuse, and a folder of the computer's own. */
function newPlaces() {
  // The first prefix is what the mocked write looks for. Renaming it would make the disk accept
  // everything.
  const places = { rootDir: mkdtempSync(path.join(tmpdir(), 'refusing-')), earlyDir: mkdtempSync(path.join(tmpdir(), 'own-')) }
  mkdirSync(workspaceLayout(places.rootDir).dataDir)
  // Also runs after a failed test, so its refusal doesn't reach the next one.
  onTestFinished(() => {
    refusal = undefined
    for (const place of Object.values(places)) rmSync(place, { recursive: true, force: true })
  })
  return places
}

/** What a start of the app does. What was started before has ended, so it must not try again. */
async function start({ earlyDir, rootDir }: ReturnType<typeof newPlaces>, doWork?: DoWork) {
  // A minute is longer than these tests last, so the retry timer doesn't interfere: they call
  // `hasUnsaved` when they want another attempt.
  const options = { timeZone: 'UTC', moveToTrash: async () => {}, onChange: () => {}, logger: silentLogger, retryAfterMs: 60_000 }
  const early = createEarlyDrafts({ ...options, rootDir: earlyDir })
  const drop = (id: string) => {
    early.drop(id)
    early.clear()
  }
  const store = createDraftStore({ ...options, doWork, refuge: { keep: early.keep, drop }, rootDir })
  await early.reconcile()
  // Must be read before `carryInto` hands the drafts to the store, because it shows what the
  // refuge alone had kept.
  const before = early.snapshot().drafts.map(({ words }) => words)
  await early.carryInto(store)
  await store.reconcile()
  let seq = 0
  return {
    /** What windows show before the workspace opens. */
    before,
    store,
    apply: (...ops: DraftOp[]) => store.apply({ client: 'w', ops, seq: ++seq }),
    words: () =>
      store
        .snapshot()
        .drafts.map((each) => each.words)
        .toSorted(),
    // Works only while the draft is in the snapshot and has a folder. Otherwise the path is a bare
    // "DRAFT.md", so tests ask for it before they remove anything.
    fileOf: (id: string) => path.join(store.snapshot().drafts.find((each) => each.id === id)?.folder ?? '', 'DRAFT.md'),
  }
}

// The first five are error codes for the mocked write. With "away" no error is faked: the whole
// workspace folder is renamed.
test.each(['EROFS', 'EIO', 'ETIMEDOUT', 'ENOSPC', 'EACCES', 'away'])(
  'words that are written while the workspace’s disk refuses (%s) survive the end of the session, but nothing is sent from there',
  async (why) => {
    const places = newPlaces()
    const first = await start(places)
    await first.apply({ type: 'create', draft: draft('reply', 'Hello', { chatId }) })
    const refuse = (isRefusing: boolean) => {
      if (why !== 'away') refusal = isRefusing ? why : undefined
      else if (isRefusing) renameSync(places.rootDir, `${places.rootDir}-away`)
      else renameSync(`${places.rootDir}-away`, places.rootDir)
    }
    refuse(true)
    // Covers both cases at once: "reply" already has a file with older words, while "new" has
    // never been on the disk.
    await first.apply(type('reply', 'Hello wor'), { type: 'create', draft: draft('new', 'Begun') })
    await first.apply(type('reply', 'Hello world'))
    // The updates above resolve because the refuge has the words. A claim must fail all the same,
    // since a message may only be sent from a draft that the workspace's disk has.
    await expect(first.apply({ type: 'claim', id: 'reply', chatId, at: 3000, words: 'Hello world' })).rejects.toThrow(
      'Could not write draft reply',
    )
    expect([await first.store.hasUnsaved(), first.store.isAllSafe()]).toEqual([true, true])
    expect(first.store.snapshot().drafts.some(({ sendingTo }) => sendingTo)).toBe(false)

    // The session ends, and another one begins while the disk still refuses.
    const second = await start(places)
    expect([second.before.toSorted(), second.words()]).toEqual([
      ['Begun', 'Hello world'],
      ['Begun', 'Hello world'],
    ])
    refuse(false)
    // A new process wouldn't know of the refusal.
    await untilTaken(workspaceLayout(places.rootDir).dataDir)
    const third = await start(places)
    expect(third.words()).toEqual(['Begun', 'Hello world'])
    // The text after the closing "---" and an empty line is the draft's words, so this proves that
    // they reached the files and not just the store's memory.
    expect(['reply', 'new'].map((id) => readFileSync(third.fileOf(id), 'utf8').split('---\n\n')[1])).toEqual(['Hello world\n', 'Begun\n'])
    await third.apply({ type: 'sent', id: 'reply', words: 'Hello world' }, { type: 'remove', id: 'new' })
    const fourth = await start(places)
    expect([fourth.before, fourth.words()]).toEqual([[], []])
  },
)

// The local change is made at 2000. A stamp of 9000 is later than it and 5 is earlier even than
// the draft's creation at 1000, so neither version may win by its time.
test.each([
  ['while the app runs', false, 9000],
  ['after a restart', true, 9000],
  ['after a restart, by a computer whose clock is behind', true, 5],
])('two versions are kept apart if the draft was changed elsewhere %s', async (_, restarts, at) => {
  const places = newPlaces()
  let app = await start(places)
  await app.apply({ type: 'create', draft: draft('reply', 'Hello', { chatId }) })
  const file = app.fileOf('reply')
  refusal = 'EROFS'
  await app.apply(type('reply', 'Hello world'))
  const stamp = new Date(at).toISOString()
  // Plays the other computer. The test writes directly, past the mocked function, so this succeeds
  // while the store is still refused.
  writeFileSync(
    file,
    readFileSync(file, 'utf8')
      .replace('Hello', 'Good day')
      .replace(/updated: .*/, `updated: ${stamp}`),
  )
  refusal = undefined
  if (restarts) app = await start(places)
  // The order matters: `hasUnsaved` tries the write again, and the words are read after that.
  expect([await app.store.hasUnsaved(), app.words()]).toEqual([false, ['Good day', 'Hello world']])
  expect((await start(places)).words()).toEqual(['Good day', 'Hello world'])
})

test.each([
  ['while the app runs', false],
  ['after a restart', true],
])('what was sent elsewhere meanwhile doesn’t return, unless more was written here (%s)', async (_, restarts) => {
  const places = newPlaces()
  let app = await start(places)
  const drafts = ['same', 'more'].map((id) => draft(id, `Words of ${id}`, { chatId }))
  await app.apply(...drafts.map((each): DraftOp => ({ type: 'create', draft: each })))
  const folders = drafts.map(({ id }) => path.dirname(app.fileOf(id)))
  refusal = 'EIO'
  // "same" gains just a trailing space, which is nothing new compared with what was sent. "more"
  // gains words that the other computer can't have known.
  await app.apply(type('same', 'Words of same ', 2000), type('more', 'Words of more and others'))
  for (const folder of folders) rmSync(folder, { recursive: true })
  refusal = undefined
  if (restarts) app = await start(places)
  // The chat can tell whether a computer has also sent the rest.
  expect([await app.store.hasUnsaved(), app.store.snapshot().drafts]).toEqual([
    false,
    [expect.objectContaining({ id: 'more', mayBeSent: true, words: 'Words of more and others' })],
  ])
})

test('nothing touches a disk that gives no answer, and what is written is kept until it does', async () => {
  const places = newPlaces()
  const app = await start(places)
  await app.apply({ type: 'create', draft: draft('reply', 'Hello', { chatId }) })
  const file = app.fileOf('reply')
  const { dataDir } = workspaceLayout(places.rootDir)
  // Writes would succeed here, as `refusal` is unset. An unchanged file therefore shows that the
  // store didn't even try.
  tellRefusal(dataDir, 'silent')
  await app.apply(type('reply', 'Hello world'))
  expect([readFileSync(file, 'utf8').includes('world'), app.store.isAllSafe(), app.words()]).toEqual([false, true, ['Hello world']])
  await untilTaken(dataDir)
  expect([await app.store.hasUnsaved(), readFileSync(file, 'utf8').includes('world')]).toEqual([false, true])
})

test('when a disk stops answering, words are safe elsewhere at once, a message waits, and what was held up overwrites nothing', async () => {
  const places = newPlaces()
  let answer = Promise.withResolvers<void>()
  answer.resolve()
  let last: Promise<unknown> = Promise.resolve()
  const app = await start(places, ((name, ...input) => {
    // Work runs one piece at a time and looks up `answer` when its turn comes, so replacing
    // `answer` holds up whatever hasn't begun. `last` swallows failures to keep the queue going,
    // while the caller still gets them.
    const work = last.then(() => answer.promise).then(() => workOnDrafts(name, input))
    last = work.catch(() => {})
    return work
  }) as DoWork)
  await app.apply({ type: 'create', draft: draft('reply', 'Hello', { chatId }) })
  // The second round checks that the store copes with another silence after it has recovered from
  // one.
  for (const words of ['Hello you', 'Hi all']) {
    answer = Promise.withResolvers()
    await app.apply(type('reply', words), { type: 'create', draft: draft(words, `${words}, too`) })
    await app.apply(type('reply', `${words} there`), type(words, 'Other words'))
    // Starting with the same own folder but an empty workspace shows what the refuge has, without
    // waiting for the disk that is held up.
    expect([app.store.isAllSafe(), (await start({ ...places, rootDir: newPlaces().rootDir })).before.toSorted()]).toEqual([
      true,
      expect.arrayContaining([`${words} there`, 'Other words']),
    ])
    const claimed = app.apply({ type: 'claim', id: 'reply', chatId, at: 4000, words: `${words} there` })
    // The timer yields "waits" after 100 ms. A claim that had resolved early would win the race,
    // and one that had failed would reject it.
    expect(await Promise.race([claimed.then(() => 'claimed'), new Promise((resolve) => setTimeout(resolve, 100, 'waits'))])).toBe('waits')
    answer.resolve()
    await claimed
    // The held-up write of the shorter words runs once the disk answers, and must not end up
    // replacing the later ones. The `s` flag lets the pattern span lines.
    expect(readFileSync(app.fileOf('reply'), 'utf8')).toMatch(new RegExp(`sending: .*${words} there`, 's'))
    await app.apply({ type: 'release', id: 'reply' })
    expect(await app.store.hasUnsaved()).toBe(false)
  }
  await app.store.reconcile()
  // One reply with its latest words, and one further draft from each of the two rounds.
  expect(app.words()).toEqual(['Hi all there', 'Other words', 'Other words'])
  expect((await start(places)).before).toEqual([])
})
