/*
 * Runs the steps that bring old drafts into the current format on real files, and compares the
 * folders afterwards. oldFiles lays out a workspace and supplies the facts that the steps take, a
 * path helper and a reader for the resulting texts. Listed drafts need two steps in order, since
 * moveKeptDraftsToFolders writes the beta folders that convertBetaDrafts then reads. Drafts from
 * the visible folder go through moveTopLevelDrafts alone. Several tests build the state that an
 * interrupted launch or another computer leaves behind.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, truncateSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { readDraftFile } from '../../draft-files/draft-file.ts'
import { draftFilesIn, draftFolderItems } from '../../draft-files/draft-folders.ts'
import { oldFiles } from '../old-files.fixture.ts'
import { convertBetaDrafts } from './beta-drafts.ts'
import { moveKeptDraftsToFolders } from './kept-drafts.ts'
import { moveTopLevelDrafts } from './top-level-drafts.ts'

/**
 * Gives the folder name 2025-03-03 that the tests expect. They pass UTC because ten hours further
 * west this moment still falls on 2 March.
 */
const createdAt = '2025-03-03T09:30:00.000Z'
const LIST = '.tesselwick/settings/drafts.json'

/** The text of each draft, and what is attached to it. */
function drafts(rootDir: string) {
  const found = draftFilesIn(rootDir).flatMap(({ dir, file }) => {
    const draft = readDraftFile(file)
    const items = draft ? draftFolderItems(dir, draft, rootDir) : []
    return draft ? [[draft.id, { words: draft.words, pasted: items.map((item) => readFileSync(item.path, 'utf8')) }] as const] : []
  })
  // Keyed by id, so two drafts with the same id would show up as one. A test that must rule out
  // duplicates has to look at the folders too.
  return Object.fromEntries(found)
}

test('drafts from a list become separate drafts, and no id leads outside their folder', () => {
  const attached = [{ kind: 'file', path: '.tesselwick/drafts/d1/item-1/a.txt' }]
  // The list starts as a placeholder, because its absolute paths can only be built with the helper
  // returned here.
  const { at, given, texts } = oldFiles({
    '.tesselwick/drafts/d1/item-1/a.txt': 'pasted',
    'Mine/keep.txt': 'mine',
    [LIST]: {},
  })
  // The second id fails isDraftId, since it starts with a dot. That leaves two drafts out of three
  // entries, so the list is set aside instead of deleted.
  const kept = [
    { id: 'd1', text: 'Not sent', createdAt, attached: attached.map((item) => ({ ...item, path: at(item.path) })) },
    { id: '../../Mine', text: 'Out' },
    { id: 'd2', text: 'With a file of mine', createdAt, attached: [{ kind: 'file', path: at('Mine/keep.txt') }] },
  ]
  writeFileSync(at(LIST), JSON.stringify({ drafts: kept }))
  const done: string[] = []
  moveKeptDraftsToFolders({ done, workspacePath: given.rootDir })
  convertBetaDrafts({ ...given, timeZone: 'UTC' })
  // The file of d2 lies in Mine, not in a folder named d2, so it isn't moved and doesn't count as
  // pasted.
  expect(drafts(given.rootDir)).toEqual({ d1: { words: 'Not sent', pasted: ['pasted'] }, d2: { words: 'With a file of mine', pasted: [] } })
  // The list contained more than drafts, and none of it is lost.
  expect(Object.keys(texts())).toEqual(expect.arrayContaining(['Mine/keep.txt', '.tesselwick/.pre-chats/settings/drafts.json']))
  expect(existsSync(at(LIST))).toBe(false)
})

test('files pasted into a listed draft are named where they are, including folders, even after an interrupted launch', () => {
  const files = { '.tesselwick/drafts/d1/item-1/Photos/one.txt': 'one', '.tesselwick/drafts/d1/a.txt': 'brought' }
  const { at, given, texts } = oldFiles({ ...files, [LIST]: {} })
  // Photos is still in its own folder and has yet to be moved. The file a.txt is recorded under
  // item-2 but already lies directly in d1, as if the launch had ended between moving it and
  // writing the record.
  const attached = [
    { kind: 'folder', path: at('.tesselwick/drafts/d1/item-1/Photos') },
    { kind: 'file', path: at('.tesselwick/drafts/d1/item-2/a.txt') },
  ]
  writeFileSync(at(LIST), JSON.stringify({ drafts: [{ id: 'd1', text: 'Look', createdAt, attached }] }))
  moveKeptDraftsToFolders({ done: [], workspacePath: given.rootDir })
  convertBetaDrafts({ ...given, timeZone: 'UTC' })
  const [{ file }] = draftFilesIn(given.rootDir)
  expect(readDraftFile(file)?.context).toEqual(['Photos/', 'a.txt'])
  // The list itself is gone without a copy, because its only entry was a draft.
  expect(Object.keys(texts()).toSorted()).toEqual(
    ['DRAFT.md', 'Photos/one.txt', 'a.txt'].map((name) => `.tesselwick/drafts/2025-03-03/${name}`),
  )
})

test('an interrupted conversion continues, and nothing exists twice', () => {
  // The folder's former location doesn't matter, as only the last two parts of a path are used: d1
  // and the file's name. No attachment mentions b.txt, yet it must move as well.
  const record = { createdAt, attached: [{ path: '/elsewhere/drafts/d1/a.txt' }, { path: '/elsewhere/drafts/d1/gone.txt' }] }
  const files = {
    '.tesselwick/drafts/d1/draft.md': 'Not sent',
    '.tesselwick/drafts/d1/.tesselwick/settings.json': record,
    '.tesselwick/drafts/d1/a.txt': 'a',
    '.tesselwick/drafts/d1/b.txt': 'b',
  }
  const whole = oldFiles(files)
  const convert = ({ given }: typeof whole) => convertBetaDrafts({ ...given, timeZone: 'UTC' })
  expect(convert(whole).done).toEqual([`moved draft d1 to ${whole.at('.tesselwick/drafts/2025-03-03')}, without gone.txt`])
  const expected = { d1: { words: 'Not sent', pasted: ['a', 'b'] } }
  expect(drafts(whole.given.rootDir)).toEqual(expected)

  // Rebuilds a run that ended after creating the new draft and moving a.txt. The old text, the
  // record and b.txt are still in d1, and the equal words let the conversion continue.
  const cut = oldFiles(files)
  const begun = cut.at('.tesselwick/drafts/2025-03-03')
  mkdirSync(begun)
  writeFileSync(path.join(begun, 'DRAFT.md'), '---\nid: d1\n---\n\nNot sent\n')
  renameSync(cut.at('.tesselwick/drafts/d1/a.txt'), path.join(begun, 'a.txt'))
  // The first unfinished file would move along as if it had been pasted. The second is alone in
  // its folder, which must disappear with it.
  for (const name of ['d1/.~draft.md', '2025-03-03 2/.~DRAFT.md']) {
    const half = cut.at(`.tesselwick/drafts/${name}.${2 ** 30}.tmp`)
    mkdirSync(path.dirname(half), { recursive: true })
    writeFileSync(half, 'Not')
  }
  convert(cut)
  expect(drafts(cut.given.rootDir)).toEqual(expected)
  // With the record gone, a further run finds nothing to convert.
  expect(convert(cut)).toMatchObject({ done: [], left: [] })
  expect(readdirSync(path.dirname(begun))).toEqual(['2025-03-03'])
  expect(readdirSync(begun).toSorted()).toEqual(['DRAFT.md', 'a.txt', 'b.txt'])
})

test('a folder attached to a draft stays with it', () => {
  const { given, texts } = oldFiles({
    '.tesselwick/drafts/d1/draft.md': 'Look',
    '.tesselwick/drafts/d1/.tesselwick/settings.json': { createdAt, attached: [{ kind: 'folder', path: '/elsewhere/d1/Photos' }] },
    '.tesselwick/drafts/d1/Photos/one.txt': 'one',
  })
  // Photos moves because an attachment names it and its recorded parent folder is d1.
  convertBetaDrafts({ ...given, timeZone: 'UTC' })
  expect(Object.keys(texts()).toSorted()).toEqual(['DRAFT.md', 'Photos/one.txt'].map((name) => `.tesselwick/drafts/2025-03-03/${name}`))
  expect(texts()['.tesselwick/drafts/2025-03-03/DRAFT.md']).toContain('"Photos/"')
})

test('a draft that another computer has partly converted exists once', () => {
  const { given, texts } = oldFiles({
    'Drafts/2025-03-03/DRAFT.md': '---\nid: d1\n---\n\nWords\n',
    'Drafts/2025-03-03/a.txt': 'a',
    'Drafts/2025-03-03/b.txt': 'b',
    '.tesselwick/drafts/2025-03-03/a.txt': 'a',
  })
  // The folder in the data folder holds nothing but a copy of a.txt, so it is removed first.
  // Otherwise its name would be taken, and the draft would arrive under another one.
  moveTopLevelDrafts(given)
  expect(Object.keys(texts()).toSorted()).toEqual(['DRAFT.md', 'a.txt', 'b.txt'].map((name) => `.tesselwick/drafts/2025-03-03/${name}`))
})

test('visible drafts move in with a free name, and other files there stay', () => {
  const { given, texts } = oldFiles({
    'Drafts/2025-03-03/DRAFT.md': '---\nid: new\n---\n\nNew\n',
    'Drafts/Old/DRAFT.md': '---\nid: old\nupdated: 2025-03-03T09:30:00Z\n---\n\nBrought in by another computer\n',
    'Drafts/notes.txt': 'mine',
    'Drafts/Novel/DRAFT 2.md': 'Mine too',
    'Drafts/Changed/DRAFT.md': '---\nid: changed\nupdated: 2025-03-05T09:30:00Z\n---\n\nWritten on with the earlier version\n',
    '.tesselwick/drafts/2025-03-03/DRAFT.md': '---\nid: old\nupdated: 2025-03-03T09:30:00Z\n---\n\nOld\n',
    '.tesselwick/drafts/2025-03-04/DRAFT.md': '---\nid: changed\nupdated: 2025-03-04T09:30:00Z\n---\n\nOld\n',
  })
  // Only Old is reported, as its id is known with the same time. Novel is passed over silently
  // because its text doesn't read as a draft.
  expect(moveTopLevelDrafts(given).left).toMatchObject([{ reason: 'Your drafts already have it.' }])
  // The arriving version of "changed" is a day newer, so it moves in. The older one isn't
  // replaced, which is why the id appears twice.
  expect(draftFilesIn(given.rootDir).map(({ file }) => readDraftFile(file)?.id)).toEqual(['old', 'new', 'changed', 'changed'])
  expect(texts()).toMatchObject({ 'Drafts/notes.txt': 'mine', 'Drafts/Novel/DRAFT 2.md': 'Mine too' })
})

test('a pipe or a huge file among the visible drafts is left there and named, and the others move in', () => {
  const { at, given } = oldFiles({
    'Drafts/Fine/DRAFT.md': '---\nid: fine\n---\n\nFine\n',
    'Drafts/Huge/DRAFT.md': '',
    'Drafts/Pipe/a': '',
  })
  // Opening a pipe that nobody writes to would normally wait forever, so this test would hang if
  // the draft were simply read.
  execFileSync('mkfifo', [at('Drafts/Pipe/DRAFT.md')])
  truncateSync(at('Drafts/Huge/DRAFT.md'), 500_000_000)
  expect(moveTopLevelDrafts(given).left).toEqual([
    { where: at('Drafts/Huge'), reason: 'It’s too large.' },
    { where: at('Drafts/Pipe'), reason: 'It is not a file.' },
  ])
  expect(draftFilesIn(given.rootDir).map(({ file }) => readDraftFile(file)?.id)).toEqual(['fine'])
  expect(readdirSync(at('Drafts')).toSorted()).toEqual(['Huge', 'Pipe'])
})

test('files that an agent adds to the visible drafts become ordinary drafts, which nobody sends', () => {
  const { given, texts } = oldFiles({
    'Drafts/x/DRAFT.md': '---\nid: x\nchat: 2026-10-14-plans-x1\nsend: dev\nsending: 2026-10-14-plans-x1\nmood: 1.10\n---\n\n\nWords\n\n',
    'Drafts/x/DRAFT 2.md': '---\nsend: dev\n---\n\nWithout an id\n',
    'Drafts/x/a.txt': 'a',
  })
  moveTopLevelDrafts(given)
  const taken = draftFilesIn(given.rootDir).flatMap(({ file }) => readDraftFile(file) ?? [])
  // Two drafts with two fields each make four values, so this also fails if either file no longer
  // reads as a draft.
  expect(taken.flatMap(({ send, sending }) => [send, sending])).toEqual(Array(4).fill(undefined))
  // Just one line break is taken off at each end, and the person's further blank lines remain part
  // of the words.
  expect(taken.map(({ words }) => words).toSorted()).toEqual(['\nWords\n', 'Without an id'])
  expect(taken).toContainEqual(expect.objectContaining({ id: 'x', chat: '2026-10-14-plans-x1' }))
  expect(texts()).toMatchObject({
    '.tesselwick/drafts/x/DRAFT.md': expect.stringContaining('mood: 1.10'),
    '.tesselwick/drafts/x/a.txt': 'a',
  })
})
