/*
 * Runs a real draft store on temporary folders and checks both what it shows and what it leaves on
 * disk. A test opens a store, sends it numbered batches of operations, changes files directly as a
 * sync service or another program would, and then has the store read the folder again with
 * reconcile. A second store over the same folder plays the app after a restart or another
 * computer. An apply that resolves has saved its words, whereas tidying of folders and handling of
 * lone files happen later, so tests poll for those. The test with the full disk mounts a small
 * file system and needs root.
 */
import { execFileSync } from 'node:child_process'
import {
  appendFileSync,
  copyFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { DEVICE_FILE_NAME } from '@tesselwick/workspace/lib/files/device-file.ts'
import { keepReserve } from '@tesselwick/workspace/lib/files/reserve.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { newDeviceId, type DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Draft, DraftOp } from '../../../src/shared/drafts.ts'
import { createDraftNotes, type DraftNotes } from './draft-notes.ts'
import { createDraftStore } from './draft-store.ts'

/**
 * The store gets this as loneAfterMs and a quarter of it, 200 / 4 = 50 ms, as lateAfterMs. Tests
 * that depend on these delays poll for the result instead of sleeping for a fixed time.
 */
const LONE_AFTER_MS = 200
const chat = ChatIdSchema.parse('2026-10-14-plans-x1')
const draft = (id: string, words = ''): Draft => ({ id, words, createdAt: 0, updatedAt: 0 })
/**
 * The time can be given to make an operation look older than it is: one test passes 5, which is
 * five milliseconds after 1970 began.
 */
const update = (id: string, words: string, at = Date.now()): DraftOp => ({ type: 'update', id, set: { words }, at })

/**
 * Without a rootDir this starts in a fresh temporary folder. With the rootDir of an earlier call
 * it puts a second store over the same files, and the earlier one is not closed, so both can go on
 * working side by side. Notes and a device id are needed just where a test is about whose draft
 * something is.
 */
async function open(rootDir = mkdtempSync(path.join(tmpdir(), 'draft-store-')), notes?: DraftNotes, here?: DeviceId) {
  mkdirSync(workspaceLayout(rootDir).dataDir, { recursive: true })
  // The device's own file gives it a readable name, which the test about reply boxes expects to
  // find again in elsewhere.computer.
  if (here) {
    const own = path.join(workspaceLayout(rootDir).devicesDir, here)
    mkdirSync(own, { recursive: true })
    writeFileSync(path.join(own, DEVICE_FILE_NAME), JSON.stringify({ name: `Computer ${here}` }))
  }
  const trashed: string[] = []
  const store = createDraftStore({
    rootDir,
    timeZone: 'UTC',
    // Takes the place of the system's trash: it notes the last part of the path and deletes the
    // item. A test can thus tell what went to the trash from what was simply deleted, which leaves
    // no entry here.
    moveToTrash: async (item) => {
      trashed.push(path.basename(item))
      rmSync(item, { recursive: true })
    },
    // The tests read store.snapshot() when they need it, so they have no use for being told.
    onChange: () => {},
    logger: silentLogger,
    retryAfterMs: 50,
    loneAfterMs: LONE_AFTER_MS,
    lateAfterMs: LONE_AFTER_MS / 4,
    notes,
    device: here,
  })
  // Loading is awaited, so drafts that are already on disk can be checked as soon as open returns,
  // without a reconcile.
  await store.load()
  // Batches are numbered from 1 for each store, and a batch that fails has used up its number too.
  let seq = 0
  const apply = (...ops: DraftOp[]) => store.apply({ client: 'w', ops, seq: ++seq })
  const held = (id: string) => store.snapshot().drafts.find((each) => each.id === id)
  // This and fileOf look the folder up in the snapshot at the time of the call. Once a draft is
  // sent or removed they no longer lead to where it was, so tests that still need the old path
  // save it in a variable first.
  const folderOf = (id: string) => held(id)?.folder ?? ''
  const fileOf = (id: string) => path.join(folderOf(id), 'DRAFT.md')
  return { rootDir, draftsDir: workspaceLayout(rootDir).draftsDir, store, trashed, apply, held, folderOf, fileOf }
}

test('reading the folder does not undo a batch that started later', async () => {
  const { store, apply, held, fileOf } = await open()
  await apply(
    { type: 'create', draft: draft('claimed', 'old') },
    { type: 'create', draft: draft('typed', 'a') },
    { type: 'create', draft: draft('removed', 'x') },
  )
  // Deliberately not awaited: the batch below has to start while this reading is under way. What
  // the reading finds may then be out of date, such as the text 'a' of a draft that has 'ab' by
  // now, and it must not replace what the batch did.
  const reading = store.reconcile()
  await apply({ type: 'claim', id: 'claimed', chatId: chat, at: 5000, words: 'new' }, update('typed', 'ab'), {
    type: 'remove',
    id: 'removed',
  })
  // This comes before the reading is awaited, because a claim has to be in the file as soon as
  // apply resolves.
  expect(readFileSync(fileOf('claimed'), 'utf8')).toContain(`sending: tesselwick://chat/${chat}`)
  await reading
  expect(held('claimed')).toMatchObject({ sendingTo: chat, words: 'new' })
  expect(held('typed')?.words).toBe('ab')
  expect(held('removed')).toBeUndefined()
  // A second reading with nothing going on beside it must come to the same result, in the order in
  // which the drafts appeared.
  await store.reconcile()
  expect(store.snapshot().drafts.map(({ id }) => id)).toEqual(['claimed', 'typed'])
})

test('a batch that could not be saved says so: its text is kept and saved later, but its claim does not count', async () => {
  const { store, apply, held, fileOf, draftsDir } = await open()
  mkdirSync(path.dirname(draftsDir), { recursive: true })
  // A plain file where the drafts folder belongs makes it impossible to create folders there, even
  // for root, whom missing permissions would not stop.
  writeFileSync(draftsDir, '')
  // This one succeeds, since a draft without words needs no folder yet.
  await apply({ type: 'create', draft: draft('a') })
  await expect(apply(update('a', 'typed'))).rejects.toThrow('Could not write draft a')
  await expect(apply({ type: 'claim', id: 'a', chatId: chat, at: 1, words: 'typed!' })).rejects.toThrow('Could not write draft a')
  // The failed claim leaves its words behind, 'typed!' instead of 'typed', but not its mark of
  // being sent: sendingTo would otherwise name a chat although no file records the claim.
  expect(held('a')).toMatchObject({ words: 'typed!' })
  expect(held('a')?.sendingTo).toBeUndefined()
  // All three batches are acknowledged, the create and the two that were rejected. An
  // acknowledgement says that the store has taken a batch in, not that it is on disk; hasUnsaved
  // tells that.
  expect(store.snapshot().acks).toEqual({ w: 3 })
  await expect(store.stage({ draftId: 'a', itemId: 'i', name: 'x', content: '' })).rejects.toThrow('Could not make a folder for draft a')
  expect(await store.hasUnsaved()).toBe(true)
  rmSync(draftsDir)
  // No further operation is sent: with the obstacle gone, the store's own retry, set to 50 ms
  // here, has to write the latest words. Polling also covers the time in which the file cannot be
  // read yet.
  await vi.waitFor(() => expect(readFileSync(fileOf('a'), 'utf8')).toMatch(/---\n\ntyped!\n$/))
  expect(await store.hasUnsaved()).toBe(false)
})

test('drafts stay while the workspace’s disk is missing, and text typed in the meantime is saved once it is back', async () => {
  const { rootDir, store, apply, held, fileOf } = await open()
  await apply({ type: 'create', draft: draft('a', 'old') }, { type: 'create', draft: draft('b', 'other') })
  renameSync(rootDir, `${rootDir}-pulled-out`)
  await expect(apply(update('a', 'typed'))).rejects.toThrow('Could not write draft a')
  // With the whole workspace gone, a reading finds no drafts at all. That must not count as
  // somebody having deleted them, unlike a single missing folder in a workspace that is there,
  // which does make an unchanged draft disappear.
  await store.reconcile()
  expect([held('a')?.words, held('b')?.words]).toEqual(['typed', 'other'])
  renameSync(`${rootDir}-pulled-out`, rootDir)
  // The folder that returns still has 'old' for a, so this reading must write the newer 'typed'
  // rather than take over the older text.
  await store.reconcile()
  expect([held('a')?.words, held('b')?.words]).toEqual(['typed', 'other'])
  expect(readFileSync(fileOf('a'), 'utf8')).toContain('typed')
})

test('a draft with context from elsewhere is kept even without text', async () => {
  const { apply, rootDir } = await open()
  // A draft with neither words nor this flag gets no folder, and a second store would then have
  // nothing to load. The check below therefore proves that the flag alone gets the draft onto
  // disk.
  await apply({ type: 'create', draft: { ...draft('a'), holdsMore: true } })
  expect((await open(rootDir)).held('a')?.words).toBe('')
})

test('an empty draft has no folder until something is pasted into it, and names cannot lead elsewhere', async () => {
  const { store, apply, draftsDir, folderOf } = await open()
  await apply({ type: 'create', draft: draft('a') })
  expect(existsSync(draftsDir)).toBe(false)
  // The content is the item's own id in base64, so item '1' becomes a file that holds the single
  // byte '1'. The append further down counts on that length.
  const stage = (itemId: string, name: string) => store.stage({ draftId: 'a', itemId, name, content: btoa(itemId) })
  const given = [
    'picture.png',
    'picture.png',
    '../../picture.png',
    'C:\\x\\DRAFT 2.md',
    'DRAFT.md',
    '.env',
    '/etc/.env',
    'desktop.ini',
    'notes',
    'a\0b',
  ]
  const staged = []
  // One after the other, because the number a name gets depends on the names already taken in the
  // folder.
  for (const [index, name] of given.entries()) staged.push((await stage(String(index), name)).path)
  // Only the part after the last slash of either kind counts, so '../../picture.png' is simply the
  // third picture.png. Names that would pass for a draft file get 'Pasted ' in front, and so does
  // desktop.ini. A number goes before the extension, but '.env' as a whole counts as the name,
  // which gives '.env 2'. The zero character becomes a space.
  expect(staged.map((file) => path.relative(folderOf('a'), file))).toEqual([
    'picture.png',
    'picture 2.png',
    'picture 3.png',
    'Pasted DRAFT 2.md',
    'Pasted DRAFT.md',
    '.env',
    '.env 2',
    'Pasted desktop.ini',
    'notes',
    'a b',
  ])
  // An item that was staged before keeps its file, whatever name comes with it now: item '1' was
  // the second picture.png. Repeating a request therefore makes no second file.
  expect((await stage('1', 'other.png')).path).toBe(staged[1])
  // With from, the content continues the item's file at that offset. The file holds 1 byte, and 7
  // more make the 8 of '1 and on'.
  await store.stage({ draftId: 'a', itemId: '1', name: 'picture.png', content: btoa(' and on'), from: 1 })
  expect(readFileSync(staged[1], 'utf8')).toBe('1 and on')
  const copied = await store.stage({ draftId: 'a', itemId: 'copy', name: 'copy', copyOf: staged[1] })
  expect([readFileSync(copied.path, 'utf8'), copied.size]).toEqual(['1 and on', 8])
  // The copy is removed so that the count at the end is just that of the given names, 10.
  rmSync(copied.path)
  // Nothing usable is left of these after the path is cut off: 'x/' ends in its slash, and a space
  // alone is no name.
  for (const name of ['..', '.', 'x/', ' ']) await expect(stage('n', name)).rejects.toThrow('no name')
  await expect(store.stage({ draftId: 'b', itemId: 'i', name: 'x', content: '' })).rejects.toThrow('No draft b to paste into')
  await store.reconcile()
  // Still one draft: the pasted files called 'Pasted DRAFT.md' and 'Pasted DRAFT 2.md' are files
  // of this draft and not drafts themselves.
  expect(store.snapshot().drafts).toHaveLength(1)
  expect(store.snapshot().drafts[0].inFolder).toHaveLength(given.length)
})

// Such a file is always shorter than the system says.
const SHORTER = '/sys/kernel/uevent_seqnum'
// A copy that insists on as many bytes as the stated size would wait for ones that never come. It
// has to stop at the end of the file and keep what it got, here some digits and a newline. The
// test is skipped on systems that have no such file.
test.runIf(existsSync(SHORTER))('a file that becomes shorter while it is copied to a draft does not block anything', async () => {
  const { store, apply } = await open()
  await apply({ type: 'create', draft: draft('a', 'x') })
  const { path: copy } = await store.stage({ draftId: 'a', itemId: 'i', name: 'log', copyOf: SHORTER })
  expect(readFileSync(copy, 'utf8')).toMatch(/^\d+\n$/)
})

test('only files in the draft’s own folder go to the trash, and none that another draft there uses', async () => {
  const { store, apply, folderOf, trashed } = await open()
  await apply({ type: 'create', draft: draft('a', 'x') })
  const folder = folderOf('a')
  for (const name of ['own', 'shared', '../outside']) writeFileSync(path.join(folder, name), '')
  // A second draft in the same folder, which names 'shared' as its context. The store has not been
  // asked to read the folder again, so trash has to find this out by itself.
  writeFileSync(path.join(folder, 'DRAFT b.md'), '---\nid: b\ncontext: [shared]\n---\n')
  // Of these five requests one is carried out, and the others are passed over without an error:
  // two paths lead out of the folder, DRAFT.md holds the draft itself, and 'shared' belongs to b
  // as well.
  for (const name of ['../outside', 'DRAFT.md', 'shared', 'own', '..']) await store.trash({ draftId: 'a', path: `${folder}/${name}` })
  expect(trashed).toEqual(['own'])
  await store.reconcile()
  await apply({ type: 'remove', id: 'a' })
  await store.reconcile()
  // Removing a takes away its own DRAFT.md, but the folder has to stay for the sake of b and the
  // file b uses.
  expect(readdirSync(folder)).toEqual(['DRAFT b.md', 'shared'])
})

test('a sent draft’s folder is deleted, and again if a sync service restores it', async () => {
  const { store, apply, folderOf, fileOf, held, trashed } = await open()
  await apply({ type: 'create', draft: draft('a', 'x') })
  const [folder, file] = [folderOf('a'), fileOf('a')]
  // Kept as bytes, so that the file put back later is exactly the one that was sent.
  const text = readFileSync(file)
  writeFileSync(path.join(folder, 'left.txt'), '')
  await apply({ type: 'sent', id: 'a' })
  expect(existsSync(file)).toBe(false)
  // The draft file is gone when apply resolves, while the rest of the folder follows a little
  // later. What else was in it goes to the trash instead of being deleted outright.
  await vi.waitFor(() => expect(existsSync(folder)).toBe(false))
  expect(trashed).toEqual(['left.txt'])
  mkdirSync(folder)
  writeFileSync(file, text)
  // The store has to recognise the draft as one already sent. If it went by the file alone, a sent
  // message would show up again as a draft.
  await store.reconcile()
  expect([held('a'), existsSync(folder)]).toEqual([undefined, false])
})

test('follows what other programs do with the folders', async () => {
  const { store, apply, folderOf, fileOf, held, draftsDir, rootDir } = await open()
  await apply(
    { type: 'create', draft: draft('gone', 'x') },
    { type: 'create', draft: draft('moved', 'x') },
    { type: 'create', draft: draft('typed', 'x') },
  )
  mkdirSync(path.join(draftsDir, 'by hand'))
  // There is no header here and hence no id. The store has to give the draft one and write it into
  // the file, or the next reading could not tell that it is the same draft.
  writeFileSync(path.join(draftsDir, 'by hand/DRAFT.md'), 'Written elsewhere\n')
  writeFileSync(path.join(draftsDir, 'by hand/plan.txt'), '')
  renameSync(folderOf('moved'), path.join(draftsDir, 'renamed'))
  for (const id of ['gone', 'typed']) rmSync(folderOf(id), { recursive: true })
  // The store has not read the folder since the changes, so it still has the old paths for both
  // drafts. The words must follow 'moved' to its new folder and give 'typed' a folder again.
  await apply(update('moved', 'moved on'), update('typed', 'typed on'))
  await store.reconcile()
  // Of the two deleted folders, this one's draft had nothing newer than its file, so it is gone
  // too. Fresh words are what saved 'typed'.
  expect(held('gone')).toBeUndefined()
  expect([path.basename(folderOf('moved')), held('moved')?.words]).toEqual(['renamed', 'moved on'])
  expect(readFileSync(fileOf('typed'), 'utf8')).toContain('typed on')
  const byHand = store.snapshot().drafts.find(({ words }) => words === 'Written elsewhere')
  expect(byHand?.attached).toEqual([{ kind: 'file', path: path.join(draftsDir, 'by hand/plan.txt') }])
  expect(readFileSync(path.join(draftsDir, 'by hand/DRAFT.md'), 'utf8')).toContain(`id: "${byHand?.id}"`)
  rmSync(path.join(draftsDir, 'by hand/plan.txt'))
  await store.reconcile()
  // With the last file gone the property is left out altogether instead of being an empty list.
  expect(held(byHand?.id ?? '')?.attached).toBeUndefined()

  const next = await open(rootDir)
  expect(
    next.store
      .snapshot()
      .drafts.map(({ words }) => words)
      .toSorted(),
  ).toEqual(['Written elsewhere', 'moved on', 'typed on'])
})

test('a reply to an impossible chat becomes a draft for a new chat, and a link is not a draft', async () => {
  const { store, draftsDir } = await open()
  mkdirSync(path.join(draftsDir, 'x'), { recursive: true })
  // 'No Chat' cannot be the id of a chat. The draft must lose the reference and keep its words,
  // because a draft that vanished over a bad line would take the text with it.
  writeFileSync(path.join(draftsDir, 'x/DRAFT.md'), '---\nid: a\nchat: "No Chat"\nsending: "../x"\n---\nhi')
  // The link has the name of a draft file. If it were followed, the content of a file outside the
  // workspace would appear as a draft.
  symlinkSync('/etc/hostname', path.join(draftsDir, 'x/DRAFT 2.md'))
  await store.reconcile()
  expect(store.snapshot().drafts).toEqual([expect.objectContaining({ id: 'a', words: 'hi' })])
  expect(store.snapshot().drafts[0]).not.toHaveProperty('chatId')
})

test('words that another computer wrote in a sent or emptied draft stay a draft', async () => {
  const { store, apply, fileOf, held } = await open()
  await apply({ type: 'create', draft: draft('a', 'Hello') }, { type: 'create', draft: draft('b', 'Old') })
  const file = fileOf('a')
  // Replaces a draft file as a sync service would, by default with a time one minute ahead so that
  // it counts as newer. It uses the saved path for a, since fileOf can't find that draft once it
  // is sent.
  const arrive = (id: string, words: string, at = Date.now() + 60_000) => {
    mkdirSync(path.dirname(file), { recursive: true })
    const stamps = `created: 2026-01-01T00:00:00Z\nupdated: ${new Date(at).toISOString()}`
    writeFileSync(id === 'a' ? file : fileOf(id), `---\nid: ${id}\n${stamps}\nsending: ${chat}\n---\n\n${words}\n`)
  }
  await apply({ type: 'claim', id: 'a', chatId: chat, at: Date.now(), words: 'Hello' })
  // This arrives between the claim and the end of sending. The words sent are 'Hello', those in
  // the file go further, so 'sent' must not delete the file; the draft stays and is no longer
  // being sent.
  arrive('a', 'Hello, and more')
  await apply({ type: 'sent', id: 'a' })
  expect(held('a')).toMatchObject({ words: 'Hello, and more' })
  expect(held('a')?.sendingTo).toBeUndefined()
  await apply({ type: 'claim', id: 'a', chatId: chat, at: Date.now(), words: 'Hello, and more' }, { type: 'sent', id: 'a' })
  expect(held('a')).toBeUndefined()

  // These words have been sent before, so the file is deleted even though its time is later than
  // the sending.
  arrive('a', 'Hello')
  await store.reconcile()
  expect([held('a'), existsSync(file)]).toEqual([undefined, false])
  // The opposite case: the file's time is 1970, long before the sending, but its words were never
  // sent. The words decide here and not the time.
  arrive('a', 'An hour of writing', 0)
  await store.reconcile()
  expect(held('a')?.words).toBe('An hour of writing')

  arrive('b', 'Written there')
  await apply({ type: 'remove', id: 'b' })
  expect(held('b')?.words).toBe('Written there')
  arrive('b', 'Written there again')
  await apply(update('b', 'Typed here'))
  // One draft is left of a and three come from b: the words it had here at first, those typed here
  // now, and those that arrived last. 'Written there' is not among them, as the newer text took
  // its place in the file.
  expect(
    store
      .snapshot()
      .drafts.map(({ words }) => words)
      .toSorted(),
  ).toEqual(['An hour of writing', 'Old', 'Typed here', 'Written there again'])
})

test('what another computer attached to a sent draft stays a draft, with the same words or without', async () => {
  const { store, apply, fileOf, folderOf, held, trashed } = await open()
  // Runs twice: once the other computer's file has the words that were sent, once it has none. In
  // neither case do its words give a reason to keep it, so the attached file alone decides.
  for (const [id, words] of Object.entries({ same: 'Hello', wordless: '' })) {
    await apply({ type: 'create', draft: draft(id, 'Hello') })
    const [folder, file] = [folderOf(id), fileOf(id)]
    writeFileSync(path.join(folder, 'plan.txt'), '')
    await apply({ type: 'claim', id, chatId: chat, at: Date.now(), words: 'Hello' })
    await apply({ type: 'sent', id })
    await vi.waitFor(() => expect(existsSync(folder)).toBe(false))
    // The attachment is written before the draft file, and only then is the folder read, so the
    // store sees both at once.
    const arrive = async (item: string) => {
      mkdirSync(folder, { recursive: true })
      writeFileSync(path.join(folder, item), '')
      writeFileSync(file, `---\nid: ${id}\nupdated: ${new Date(Date.now() + 60_000).toISOString()}\n---\n\n${words}\n`)
      await store.reconcile()
    }
    // plan.txt was in the folder when the draft was sent, so its return brings nothing new and the
    // folder is taken away again.
    await arrive('plan.txt')
    expect([held(id), existsSync(folder)]).toEqual([undefined, false])
    trashed.length = 0
    // more.txt was not part of what was sent. The draft has to come back with that one attachment,
    // and nothing may go to the trash.
    await arrive('more.txt')
    expect([held(id)?.attached?.length, trashed]).toEqual([1, []])
  }
})

test('a sync service’s conflict copy is a draft of its own, with the same id on every computer', async () => {
  const { store, apply, folderOf, fileOf, held, rootDir } = await open()
  await apply({ type: 'create', draft: draft('a', 'Mine') })
  const folder = folderOf('a')
  writeFileSync(path.join(folder, 'plan.txt'), '')
  // Only the words are replaced, so a copy has the same id in its header as the original, which is
  // what a sync service's conflict copy looks like.
  const copy = (words: string, name: string) =>
    writeFileSync(path.join(folder, name), readFileSync(fileOf('a'), 'utf8').replace('Mine', words))
  copy('Theirs', 'DRAFT (conflicted copy).md')
  copy('Mine', 'DRAFT same.md')
  await store.reconcile()
  const drafts = store.snapshot().drafts
  expect(drafts.map(({ words }) => words)).toEqual(['Mine', 'Theirs'])
  // plan.txt alone counts as a file of the draft. The two copies are not listed as attachments,
  // and the one with the same words is not shown as a draft either.
  expect(held('a')?.inFolder).toHaveLength(1)
  // A fixed value, although the temporary folder has another name on each run: the id may depend
  // neither on chance nor on where the workspace lies, or two computers would show the copy as two
  // drafts.
  expect(drafts[1].id).toBe('85c233ea8082672bf76fe4f09d')
  await apply({ type: 'sent', id: 'a' })
  await store.reconcile()
  expect((await open(rootDir)).store.snapshot().drafts.map(({ id, words }) => [id, words])).toEqual([[drafts[1].id, 'Theirs']])
})

test('a draft whose file another one has taken, on two computers that made folders of the same name, stays a draft of its own', async () => {
  const { store, apply, folderOf, fileOf, held } = await open()
  await apply({ type: 'create', draft: draft('a', 'Mine') }, { type: 'create', draft: draft('b', 'Mine too') })
  const [folder, file] = [folderOf('a'), fileOf('a')]
  const theirs = (id: string) => `---\nid: ${id}\n---\n\nTheirs ${id}\n`
  // The file of a now holds a draft with another id. Saving a must not overwrite it, so a moves to
  // a folder of its own, as the last check shows.
  writeFileSync(file, theirs('c'))
  await apply(update('a', 'Mine, and more'))
  // The only file of b has a conflict name now. It must still count as b, and not as a copy beside
  // an original that is missing.
  renameSync(fileOf('b'), path.join(folderOf('b'), 'DRAFT (conflicted copy).md'))
  await store.reconcile()
  // DRAFT.md returns with the same id and a longer text. It continues what b had, so b takes it
  // over and no second draft is made.
  writeFileSync(path.join(folderOf('b'), 'DRAFT.md'), readFileSync(fileOf('b').replace('.md', ' (conflicted copy).md')) + 'and more')
  await store.reconcile()
  expect(held('b')?.words).toBe('Mine too\nand more')
  expect([held('a')?.words, held('c')?.words, folderOf('a') === folder]).toEqual(['Mine, and more', 'Theirs c', false])
})

test('if two folders have the same draft with different words, both are shown', async () => {
  const { store, apply, fileOf, folderOf, draftsDir } = await open()
  await apply({ type: 'create', draft: draft('a', 'Mine') })
  cpSync(folderOf('a'), path.join(draftsDir, 'copy'), { recursive: true })
  await store.reconcile()
  // Two folders with the same id and the same words count as one draft. Only the change below
  // makes them differ, and then neither text may be hidden.
  expect(store.snapshot().drafts).toHaveLength(1)
  writeFileSync(path.join(draftsDir, 'copy/DRAFT.md'), readFileSync(fileOf('a'), 'utf8').replace('Mine', 'Theirs'))
  await store.reconcile()
  expect(store.snapshot().drafts.map(({ words }) => words)).toEqual(['Mine', 'Theirs'])
})

test('a discarded draft goes to the trash with its words, unless somebody writes in it meanwhile', async () => {
  const { store, apply, folderOf, held, trashed, draftsDir } = await open()
  await apply({ type: 'create', draft: draft('a', 'x') }, { type: 'create', draft: draft('b', 'y') }, { type: 'create', draft: draft('c') })
  const folder = path.basename(folderOf('a'))
  writeFileSync(path.join(folderOf('a'), 'plan.txt'), '')
  // Neither call is awaited, so that the update below reaches b while it is being discarded. Its
  // new words have to win, while a goes to the trash as a whole folder, plan.txt included.
  const [first, second] = [store.trash({ draftId: 'a' }), store.trash({ draftId: 'b' })]
  await apply(update('b', 'y and more'))
  // c has no words and so no folder. Discarding it has to work all the same.
  await Promise.all([first, second, store.trash({ draftId: 'c' })])
  expect(trashed).toContain(folder)
  await store.reconcile()
  expect([held('a'), held('b')?.words, held('c')]).toEqual([undefined, 'y and more', undefined])
  expect(readdirSync(draftsDir)).toHaveLength(1)

  trashed.length = 0
  // With forGood the folder is deleted without passing through moveToTrash, so trashed stays
  // empty.
  await store.trash({ draftId: 'b', forGood: true })
  expect([held('b'), trashed, readdirSync(draftsDir)]).toEqual([undefined, [], []])
})

test('a draft of which a sync service has made a copy is discarded without an error', async () => {
  const { store, apply, fileOf, folderOf, held, trashed } = await open()
  await apply({ type: 'create', draft: draft('a', 'x') })
  const folder = path.basename(folderOf('a'))
  copyFileSync(fileOf('a'), path.join(folderOf('a'), 'DRAFT (conflict).md'))
  await store.reconcile()
  await store.trash({ draftId: 'a' })
  // Both files carry the id a, yet the folder must be moved just once: a second attempt would look
  // for a folder that is no longer there.
  expect([held('a'), trashed]).toEqual([undefined, [folder]])
})

test('words that another computer wrote while a message was begun are kept once', async () => {
  const { store, apply, fileOf } = await open()
  await apply({ type: 'create', draft: draft('a', 'x') })
  writeFileSync(fileOf('a'), readFileSync(fileOf('a'), 'utf8').replace('\nx\n', '\ntheirs\n'))
  // The update and the claim each have to write over a file that someone else changed. Only the
  // first may set their text aside as a draft; if both did, there would be three drafts and not
  // two.
  await apply(update('a', 'mine'), { type: 'claim', id: 'a', chatId: chat, at: Date.now(), words: 'mine' })
  expect(store.snapshot().drafts.map(({ words }) => words)).toEqual(expect.arrayContaining(['mine', 'theirs']))
  expect(store.snapshot().drafts).toHaveLength(2)
})

test('what is written here in a new chat stays if another computer empties it, sends less, or brings an older text', async () => {
  const { store, apply, fileOf } = await open()
  const words = () =>
    store
      .snapshot()
      .drafts.map((each) => each.words)
      .toSorted()
  // For each draft, the words in the other computer's file and how many minutes its time lies from
  // now. Before that file arrives, each draft has 'Dear Ann, ' and its own id as its words here.
  const theirs = { emptied: ['', 1], older: ['Dear Ann', -1], sent: [`Dear`, 1], continued: ['Dear Bob', 1] } as const
  for (const [id, [text, later]] of Object.entries(theirs)) {
    await apply({ type: 'create', draft: draft(id, 'Dear') })
    await apply(update(id, `Dear Ann, ${id}`))
    const stamps = `updated: ${new Date(Date.now() + later * 60_000).toISOString()}${id === 'sent' ? `\nsending: ${chat}` : ''}`
    writeFileSync(fileOf(id), `---\nid: ${id}\n${stamps}\n---\n\n${text}\n`)
    await store.reconcile()
  }
  // Seven texts from four drafts. Where the other file is emptied, older or being sent, both texts
  // stay, which makes six. In 'continued' the newer 'Dear Bob' takes the place of 'Dear Ann,
  // continued', so that draft adds just one.
  expect(words()).toEqual(['', 'Dear', 'Dear Ann', 'Dear Ann, emptied', 'Dear Ann, older', 'Dear Ann, sent', 'Dear Bob'])
})

test('text with half a character makes no further drafts while it is edited', async () => {
  const { store, apply } = await open()
  await apply({ type: 'create', draft: draft('a', 'x') })
  // Half of a surrogate pair can't be written as UTF-8 and is replaced by another character in the
  // file. A plain comparison of the file with the words in memory would then find a difference on
  // each save, and take it for somebody else's text.
  for (const words of ['x \uD83D', 'x \uD83D and', 'x \uD83D and more']) await apply(update('a', words))
  expect(store.snapshot().drafts).toHaveLength(1)
})

test('on a full disk, words are saved and pictures wait for room', { tags: 'as-root' }, async () => {
  const disk = mkdtempSync(path.join(tmpdir(), 'disk-'))
  execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=30m', 'tmpfs', disk])
  onTestFinished(() => void execFileSync('umount', ['-l', disk]))
  const { store, apply, held, fileOf, rootDir } = await open(disk)
  const reserve = keepReserve([disk])
  onTestFinished(() => reserve.end())
  // The reserve has to be complete before the disk is filled, or the film would take the room
  // meant for it.
  await vi.waitFor(() => expect(existsSync(path.join(disk, '.~reserve/.~31'))).toBe(true))
  const fill = () => {
    // Large pieces first, to be quick, then small ones for the room that is left when no further
    // megabyte fits.
    for (const size of [1024 * 1024, 4096])
      try {
        for (;;) appendFileSync(path.join(disk, 'film'), Buffer.alloc(size, 1))
      } catch {
        // Nothing more fits.
      }
  }
  fill()
  await apply({ type: 'create', draft: draft('a') })
  await apply(update('a', 'typed'))
  expect(await store.hasUnsaved()).toBe(false)
  // Fills the disk again, so that the picture can't use room that became free while the words were
  // saved.
  fill()
  const picture = Buffer.alloc(1024 * 1024, 7)
  const stage = (from?: number) =>
    store.stage({ draftId: 'a', itemId: 'i', name: 'image.png', content: picture.toString('base64'), ...(from !== undefined && { from }) })
  const { path: file } = await stage()
  // The second half starts at 1,048,576, the length of the first. Both calls resolve with the same
  // path although nothing of the picture fits on the disk.
  expect((await stage(picture.length)).path).toBe(file)
  // The picture is listed under its future path while the file does not exist. hasUnsaved is what
  // tells that it is still waiting.
  expect([await store.hasUnsaved(), existsSync(file), held('a')?.inFolder]).toEqual([true, false, [{ kind: 'file', path: file }]])
  // A claim must fail while a picture waits, because the message would otherwise be sent without
  // it. The words stay in the file.
  await expect(apply({ type: 'claim', id: 'a', chatId: chat, at: 1, words: 'typed' })).rejects.toThrow('ENOSPC')
  expect(held('a')?.sendingTo).toBeUndefined()
  expect(readFileSync(fileOf('a'), 'utf8')).toContain('typed')
  rmSync(path.join(disk, 'film'))
  // Once there is room, both halves have to arrive in the right order and without a gap, two
  // megabytes in all.
  await vi.waitFor(() => expect(readFileSync(file).equals(Buffer.concat([picture, picture]))).toBe(true))
  expect(await store.hasUnsaved()).toBe(false)
  expect((await open(rootDir)).held('a')?.inFolder).toEqual([{ kind: 'file', path: file }])
})

test('a draft stays this computer’s own until anybody else changes its file, even while the app is closed', async () => {
  const { rootDir, apply, fileOf, store } = await open()
  const notesOf = (computer: string) => createDraftNotes(path.join(rootDir, computer))
  const openAt = async (computer: string) => {
    const opened = await open(rootDir, notesOf(computer))
    return { ...opened, isForeign: (id: string) => opened.held(id)?.isFromElsewhere ?? false }
  }
  // Made by the store that has no notes, so the notes of 'ours' know nothing of it and it has to
  // count as coming from elsewhere.
  await apply({ type: 'create', draft: draft('old', 'From before') })
  const ours = await openAt('ours')
  await ours.apply({ type: 'create', draft: draft('new', 'Ours') }, { type: 'create', draft: draft('shared', 'Ours too') })
  await ours.apply(update('new', ''), update('shared', ''))
  await ours.store.reconcile()
  const again = await openAt('ours')
  expect(['old', 'new', 'shared'].map(again.isForeign)).toEqual([true, false, false])

  const theirs = await openAt('theirs')
  expect(['old', 'new', 'shared'].map(theirs.isForeign)).toEqual([true, true, true])
  // The words end up empty again, just as they were. Comparing words would thus show no change,
  // but the draft must still count as touched by somebody else.
  await theirs.apply(update('shared', 'x'), update('shared', '', 5))
  const later = await openAt('ours')
  expect(['new', 'shared'].map(later.isForeign)).toEqual([false, true])
  // Changing it back doesn't bring back what only the other computer knows.
  await later.apply(update('shared', 'y'))
  await later.store.reconcile()
  expect((await openAt('ours')).isForeign('shared')).toBe(true)

  // A change by hand counts like one from another computer: the notes tell whether this store
  // wrote the file, not who else did.
  appendFileSync(later.fileOf('new'), 'By hand')
  await later.store.reconcile()
  expect(later.isForeign('new')).toBe(true)
  expect([fileOf('old'), await store.hasUnsaved()]).toEqual([later.fileOf('old'), false])
})

test('files that came without their draft file are shown as a draft, until the file comes', async () => {
  const { apply, draftsDir, held, rootDir, store } = await open()
  const put = (folder: string, ...names: string[]) => {
    mkdirSync(path.join(draftsDir, folder), { recursive: true })
    for (const name of names) writeFileSync(path.join(draftsDir, folder, name), 'text')
    return path.join(draftsDir, folder)
  }
  const photos = put('2026-10-14', 'photo.jpg')
  put('empty')
  // Files like these, a system's own and a half-written temporary one, are no content that someone
  // meant to send, so the folder shows no draft.
  put('records', '.DS_Store', '.~photo.jpg.tmp')
  // This folder does hold a photo, but the subfolder '.tesselwick' keeps it from being taken for a
  // draft.
  mkdirSync(path.join(put('beta', 'photo.jpg'), '.tesselwick'))
  await store.reconcile()
  // The photo has no draft file either, but one may still be on its way. It is shown only after
  // the delay given as loneAfterMs.
  expect(store.snapshot().drafts).toEqual([])
  await vi.waitUntil(() => store.snapshot().drafts.length > 0)
  const [shown] = store.snapshot().drafts
  expect(shown).toMatchObject({ attached: [{ kind: 'file', path: path.join(photos, 'photo.jpg') }], words: '' })
  // Showing the files writes nothing beside them. A draft file made here could get in the way of
  // the real one.
  expect(readdirSync(photos)).toEqual(['photo.jpg'])

  // The same at another computer, where somebody writes on.
  const other = await open(rootDir)
  // Nothing in the folder names an id, yet both stores have the same one. Otherwise the words
  // written there would appear here as a second draft.
  expect(other.store.snapshot().drafts).toEqual([shown])
  await other.apply(update(shown.id, 'Look'))
  await store.reconcile()
  expect([readdirSync(photos), held(shown.id)?.words]).toEqual([['DRAFT.md', 'photo.jpg'], 'Look'])

  put('2026-10-15', 'plan.md')
  await store.reconcile()
  await vi.waitUntil(() => store.snapshot().drafts.length > 1)
  writeFileSync(path.join(draftsDir, '2026-10-15', 'DRAFT.md'), '---\nid: "phone"\n---\n\nThe plan\n')
  await store.reconcile()
  // The real file has the id 'phone', and its draft replaces the one that was shown for plan.md
  // alone, so the file is not in two drafts.
  expect(store.snapshot().drafts.map(({ id, words }) => [id, words])).toEqual([[shown.id, 'Look'], ['phone', 'The plan']]) // prettier-ignore
  await apply({ type: 'remove', id: 'phone' })
})

test('a draft that is being taken away does not come back without its words', async () => {
  const { apply, draftsDir, folderOf, store, trashed } = await open()
  await apply({ type: 'create', draft: draft('d', 'Bye') })
  writeFileSync(path.join(folderOf('d'), 'a.jpg'), 'a')
  await store.reconcile()
  await apply({ type: 'remove', id: 'd' })
  // The folder may still be there with a.jpg but without its draft file, which looks just like
  // files that came alone. The store has to remember that it is taking this folder away.
  await store.reconcile()
  await vi.waitUntil(() => !readdirSync(draftsDir).length)
  expect([trashed, store.snapshot().drafts]).toEqual([['a.jpg'], []])
})

test('a file that comes too late for a phone’s message becomes a reply to its chat, at the computer that sent it', async () => {
  const { apply, draftsDir, rootDir, store } = await open()
  const notes = createDraftNotes(path.join(rootDir, 'notes'))
  const folder = path.join(draftsDir, '2026-10-14')
  mkdirSync(folder, { recursive: true })
  mkdirSync(path.join(workspaceLayout(rootDir).chatsDir, chat), { recursive: true })
  writeFileSync(path.join(folder, 'DRAFT.md'), '---\nid: "phone"\nsend: "dev_1"\n---\n\nLook\n')
  // A file that is still arriving. It must survive the sending: the folder stays with it, and it
  // does not go to the trash either.
  writeFileSync(path.join(folder, 'photo.jpg.part'), 'ph')
  const sender = await open(rootDir, notes)
  await sender.apply({ type: 'claim', id: 'phone', chatId: chat, at: Date.now(), words: 'Look' })
  await sender.apply({ type: 'sent', id: 'phone' })
  expect([readdirSync(folder), sender.trashed]).toEqual([['photo.jpg.part'], []])

  renameSync(path.join(folder, 'photo.jpg.part'), path.join(folder, 'photo.jpg'))
  await sender.store.reconcile()
  await vi.waitUntil(() => sender.store.snapshot().drafts.length > 0)
  const [reply] = sender.store.snapshot().drafts
  // The message has gone without the photo, so the photo is offered as a reply in the chat to
  // which the message went, and not as a draft for a new chat.
  expect(reply).toMatchObject({ attached: [{ path: path.join(folder, 'photo.jpg') }], chatId: chat, words: '' })
  await store.reconcile()
  await vi.waitUntil(() => store.snapshot().drafts.length > 0)
  // The first store sent nothing and has no notes, but it must come to the same id, or the two
  // would show different drafts.
  expect(store.snapshot().drafts.map(({ id }) => id)).toEqual([reply.id])

  // The phone used the folder's name again, and its next message only arrives now.
  const next = path.join(folder, 'DRAFT.md')
  writeFileSync(next, '---\nid: "next"\n---\n\nAnd this\n')
  await sender.store.reconcile()
  // The photo now belongs to the draft whose file lies beside it, so the reply disappears. When
  // that file is deleted again, the reply returns with its former id.
  expect(sender.store.snapshot().drafts).toMatchObject([{ id: 'next', attached: [{ path: path.join(folder, 'photo.jpg') }] }])
  rmSync(next)
  await sender.store.reconcile()
  await vi.waitUntil(() => sender.store.snapshot().drafts.some(({ id }) => id === reply.id))

  // Nothing new may begin where more can still arrive.
  await sender.apply({ type: 'remove', id: reply.id })
  await vi.waitUntil(() => !existsSync(folder))
  const again = await open(rootDir, createDraftNotes(path.join(rootDir, 'notes')))
  await again.apply({ type: 'create', draft: { ...draft('new', 'Hello'), createdAt: Date.parse('2026-10-14') } })
  // The folder '2026-10-14' has been deleted and its name is free on disk, but this new draft of
  // that day gets '2026-10-14 2'. The notes are what carries this over the restart, as they are
  // all that the new store shares with the sender besides the workspace.
  expect(path.basename(again.folderOf('new'))).toBe('2026-10-14 2')
  await apply({ type: 'remove', id: 'new' })
})

test('a reply is in the box of one computer, and what two write in it at once stays in both boxes', async () => {
  const [desk, laptop] = [newDeviceId(), newDeviceId()]
  const notesOf = (device: string) => createDraftNotes(path.join(mkdtempSync(path.join(tmpdir(), 'notes-')), device))
  const one = await open(undefined, notesOf(desk), desk)
  await one.apply({ type: 'create', draft: { ...draft('a', 'Dear all'), chatId: chat } }, { type: 'create', draft: draft('new', 'Hi') })
  const other = await open(one.rootDir, notesOf(laptop), laptop)
  // Only a reply is in one computer's box. A draft for a new chat, like 'new', is nobody's in
  // particular and is shown the same at both.
  expect([one.held('a')?.elsewhere, other.held('new')?.elsewhere]).toEqual([undefined, undefined])
  expect(other.held('a')?.elsewhere).toEqual({ computer: `Computer ${desk}`, device: desk })

  // An older version carries the line along, and one that wrote a reply itself names no computer.
  appendFileSync(one.fileOf('a'), 'and')
  mkdirSync(path.join(one.draftsDir, 'old'))
  writeFileSync(path.join(one.draftsDir, 'old/DRAFT.md'), `---\nid: old\nchat: "${chat}"\n---\nHalf`)
  await Promise.all([one.store.reconcile(), other.store.reconcile()])
  // The added line leaves the reply in the box of the desk, whose id is still in the file. The
  // reply that names no computer is elsewhere too, but with nothing known about where, hence the
  // empty object.
  expect([one.held('a')?.elsewhere, other.held('a')?.elsewhere?.device, other.held('old')?.elsewhere]).toEqual([undefined, desk, {}])

  // Unsetting 'elsewhere' takes the reply into the laptop's box. The desk writes on before it has
  // read that, so both now claim the same reply.
  await other.apply({ type: 'update', id: 'a', set: {}, unset: ['elsewhere'], at: Date.now() })
  await one.apply(update('a', 'Dear all, thanks'))
  await Promise.all([one.store.reconcile(), other.store.reconcile()])
  const replies = ({ store }: typeof one) =>
    store.snapshot().drafts.flatMap(({ elsewhere, id, words }) => (id === 'new' || id === 'old' ? [] : [[words.trim(), elsewhere?.device]]))
  // The two lists mirror each other: both computers show both texts, and each has its own without
  // a device and the other's with one.
  expect(replies(one)).toEqual([
    ['Dear all\nand', laptop],
    ['Dear all, thanks', undefined],
  ])
  expect(replies(other)).toEqual([
    ['Dear all\nand', undefined],
    ['Dear all, thanks', desk],
  ])
})

test('an older version shows a reply in this computer’s box in its own: what it writes there, or takes away, leaves the reply here', async () => {
  const desk = newDeviceId()
  const notes = createDraftNotes(path.join(mkdtempSync(path.join(tmpdir(), 'notes-')), desk))
  const { apply, fileOf, held, store } = await open(undefined, notes, desk)
  await apply(...['over', 'gone'].map((id): DraftOp => ({ type: 'create', draft: { ...draft(id, 'Dear all'), chatId: chat } })))
  const text = readFileSync(fileOf('over'), 'utf8')
  expect(text).toContain(desk)
  // Two rounds, because the older version goes on writing. The second text has to replace the
  // first one's draft, so that only 'Who is this?' is left besides the reply.
  for (const words of ['Who', 'Who is this?']) {
    // It carries the line about the box along.
    writeFileSync(fileOf('over'), text.replace('Dear all', words))
    await store.reconcile()
  }
  // The reply went on there, and then here.
  appendFileSync(fileOf('gone'), 'and')
  await store.reconcile()
  await apply(update('gone', 'Dear all'))
  await store.reconcile()
  rmSync(path.dirname(fileOf('gone')), { recursive: true })
  await store.reconcile()
  // Elsewhere a deleted folder makes an unchanged draft disappear. A reply in this computer's own
  // box stays, since its deletion was not done here.
  expect(held('gone')).toMatchObject({ words: 'Dear all' })
  // It may also have sent the reply, which its chat can tell once it has arrived.
  await vi.waitUntil(() => held('gone')?.mayBeSent)
  // Releasing the reply settles the doubt and writes its file again, in the place of the one that
  // was deleted.
  await apply({ type: 'release', id: 'gone' })
  expect(readFileSync(fileOf('gone'), 'utf8')).toContain('Dear all')
  const { drafts } = store.snapshot()
  expect(drafts.filter(({ elsewhere }) => !elsewhere).map(({ words }) => words)).toEqual(['Dear all', 'Dear all'])
  expect(drafts.filter(({ elsewhere }) => elsewhere).map(({ words }) => words.trim())).toEqual(['Who is this?'])
})

test('a reply stays in this computer’s box if an older version takes it away while the app is closed', async () => {
  const desk = newDeviceId()
  const file = path.join(mkdtempSync(path.join(tmpdir(), 'notes-')), desk)
  const before = await open(undefined, createDraftNotes(file), desk)
  const replies = ['gone', 'changed', 'emptied'].map((id) => ({ ...draft(id, `Dear ${id}`), chatId: chat }))
  await before.apply(...replies.map((reply): DraftOp => ({ type: 'create', draft: reply })))
  await before.store.reconcile()
  // The app ends before it has read these again.
  await before.apply({ type: 'remove', id: 'emptied' }, update('changed', 'Hello'))
  // The notes are written a little after the operations. Starting the second store earlier could
  // bring back 'emptied', whose removal would not be noted yet.
  await vi.waitUntil(() => !readFileSync(file, 'utf8').includes('Dear emptied'))
  rmSync(path.dirname(before.fileOf('gone')), { recursive: true })

  const { held, store } = await open(before.rootDir, createDraftNotes(file), desk)
  const { drafts } = store.snapshot()
  // The folder of 'gone' was deleted, so its words can only come from the notes. 'changed' has the
  // text typed last, and 'emptied' stays away because it was removed here.
  expect(drafts.map(({ elsewhere, words }) => [words.trim(), elsewhere])).toEqual([
    ['Hello', undefined],
    ['Dear gone', undefined],
  ])
  await vi.waitUntil(() => held('gone')?.mayBeSent)
})

test('after a move to a new computer with the app’s own data, one’s unsent replies are in the box until the old computer writes in them', async () => {
  const [desk, laptop] = [newDeviceId(), newDeviceId()]
  const noted = mkdtempSync(path.join(tmpdir(), 'noted-'))
  const file = (device: string) => path.join(noted, device)
  const old = await open(undefined, createDraftNotes(file(desk)), desk)
  const replies = ['a', 'b'].map((id) => ({ ...draft(id, 'Dear all'), chatId: chat }))
  await old.apply(...replies.map((reply): DraftOp => ({ type: 'create', draft: reply })))
  await old.store.reconcile()

  // The second argument hands over the old computer's notes. That is how this store knows the
  // replies as its own although their files name the desk.
  const moved = await open(old.rootDir, createDraftNotes(file(laptop), [file(desk)]), laptop)
  expect([moved.held('a')?.elsewhere, moved.held('b')?.elsewhere]).toEqual([undefined, undefined])
  await old.apply(update('a', 'Dear all, thanks'))
  await moved.apply(update('b', 'Dear both'))
  await Promise.all([old.store.reconcile(), moved.store.reconcile()])
  // Whoever writes in a reply first after the move gets it: a goes back to the desk, and b,
  // written in on the laptop, is now elsewhere for the desk.
  expect([moved.held('a')?.elsewhere?.device, moved.held('b')?.elsewhere]).toEqual([desk, undefined])
  expect([old.held('a')?.elsewhere, old.held('b')?.elsewhere?.device]).toEqual([undefined, laptop])
  // Somebody else’s computer has no such notes.
  const other = await open(old.rootDir, createDraftNotes(file('other')), newDeviceId())
  expect([other.held('a')?.elsewhere?.device, other.held('b')?.elsewhere?.device]).toEqual([desk, laptop])
})
