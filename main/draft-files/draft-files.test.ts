/*
 * Puts draft files, draft folders and context lines through what people and other programs can
 * leave in them. Text is rendered and parsed back, written over existing files, and placed in
 * folders under a temporary workspace root. The tests share one small draft and its fixed moment.
 * Context lines are converted both ways against made-up paths, so nothing needs to exist there.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { expect, test } from 'vitest'
import { contextEntryOf, contextLineOf } from './context-lines.ts'
import { parseDraftFile, renderDraftFile, writeDraftFile, type DraftFile } from './draft-file.ts'
import { draftFilesIn, draftFolderItemAt, draftFolderItems, makeDraftFolder, pastedIntoOthers } from './draft-folders.ts'

/**
 * Has whole seconds because utcStamp cuts the fraction, and a draft with one would not come back
 * equal. In Tokyo this moment is already 07:30 on the next day.
 */
const at = new Date('2026-10-14T22:30:05Z')
const draft: DraftFile = { id: 'd', created: at, updated: at, words: 'hi' }
const newRoot = () => {
  const root = mkdtempSync(path.join(tmpdir(), 'drafts-'))
  mkdirSync(workspaceLayout(root).dataDir)
  return root
}

test('a draft is read back as it was written, whatever people put into it', () => {
  const full: DraftFile = {
    ...draft,
    id: 'a: "b" #c',
    chat: '2026-10-14-plans-x1',
    send: 'dev: #1',
    sending: '2026-10-14-other-x2',
    project: "it's: [one]",
    formerProject: 'gone',
    isFromLink: true,
    context: ['C:\\a\\', 'https://x.test/#a: b', '- "quoted"\u2028 #'],
    words: '\n---\n\nlast\n\n',
  }
  // The fallback date is the current time, so dates that weren't taken from the text would show up
  // as a difference.
  expect(parseDraftFile(renderDraftFile(full), new Date())).toEqual(full)
  expect(renderDraftFile(draft)).toBe('---\nid: "d"\ncreated: 2026-10-14T22:30:05Z\nupdated: 2026-10-14T22:30:05Z\n---\n\nhi\n')
})

test.each([
  ['words without front matter, and no id to give', 'hello\n', undefined, undefined],
  ['words without front matter', 'hello\r\nyou\r\n', 'new', { id: 'new', words: 'hello\nyou', created: at }],
  ['a block that never closes', '---\nid: a\n', 'new', undefined],
  ['nothing but blank lines', '\n\n \n', 'new', undefined],
  ['broken front matter', '---\nid: [\n---\nx', 'new', undefined],
  ['a damaged line', '---\nid: a\nupd\ufffd\ufffd06:02Z\nchat: [\nproject: p\n---\nx', undefined, { id: 'a', project: 'p', words: 'x' }],
  ['a blank id and send', '---\nid: " "\nsend: " "\n---\nx', 'new', { id: 'new', send: undefined }],
  ['a date without a zone', '---\nid: a\ncreated: 2026-01-02 03:04:05\n---\n', undefined, { created: new Date('2026-01-02T03:04:05Z') }],
  ['a bare chat id', '---\nid: a\nchat: 2026-10-14-plans-x1\n---\n', undefined, { chat: '2026-10-14-plans-x1' }],
  ['another thing in place of a chat', '---\nid: a\nchat: tesselwick://project/x\n---\n', undefined, { chat: undefined }],
])('a file of %s', (_, text, newId, expected) => {
  const read = parseDraftFile(text, at, newId)
  // Laying the expected fields over the result must change nothing, so a row checks just the
  // fields it lists, and `send: undefined` demands that there is none. A row that expects
  // undefined demands that the whole file is turned down.
  expect(read && { ...read, ...expected }).toEqual(expected && read)
})

test('fields of other programs in the file survive every rewrite, with their formatting', () => {
  const file = path.join(mkdtempSync(path.join(tmpdir(), 'drafts-')), 'DRAFT.md')
  // Read as a number, 1.10 would be written back as 1.1, and the anchor `&b` would be lost.
  writeFileSync(file, '---\nbase: &b [x]\nid: d\nversion: 1.10\n---\nold')
  writeDraftFile(file, draft)
  const twice = readFileSync(file, 'utf8')
  expect(twice).toMatch(/updated: \S+\nbase: &b \[x\]\nversion: 1\.10\n---\n\nhi\n$/)
  // The alias refers to the anchor in `base`. After the rewrite, the list it stands for is written
  // out in its place.
  writeFileSync(file, twice.replace('version: 1.10', 'again: *b'))
  writeDraftFile(file, draft)
  expect(readFileSync(file, 'utf8')).toMatch(/again:\n {2}- x\n/)
  expect(readdirSync(path.dirname(file))).toEqual(['DRAFT.md'])
})

test('folders are named by the person’s local date, or safely by a given name', () => {
  const root = newRoot()
  // The order matters, since each folder takes a name from the next. '../..' has nothing usable
  // left and falls back to the date, which is taken twice by then, so it gets number 3. Leading
  // dots go because foldersIn skips such names.
  const names = [undefined, undefined, '../..', ' a/b: "c" ', '.hidden.', 'CON'].map((named) =>
    path.relative(workspaceLayout(root).draftsDir, makeDraftFolder({ draft, named, root, timeZone: 'Asia/Tokyo' }).folder),
  )
  expect(names).toEqual(['2026-10-15', '2026-10-15 2', '2026-10-15 3', 'a b c', 'hidden', 'CON_'])
  expect(draftFilesIn(root)).toHaveLength(6)
})

const root = '/work space'
const dir = `${root}/.tesselwick/drafts/x`
// A path in the draft's folder is stored relative to it, one elsewhere in the workspace from the
// root, and others in full. Without `./`, a file called mailto:me would look like an address.
test.each([
  [{ kind: 'file', path: `${dir}/a.png` }, 'a.png'],
  [{ kind: 'file', path: `${dir}/mailto:me` }, './mailto:me'],
  [{ kind: 'folder', path: `${root}/plans` }, 'workspace:/plans/'],
  [{ kind: 'file', path: '/etc/hosts' }, '/etc/hosts'],
  [{ kind: 'folder', path: 'C:\\a\\' }, 'C:\\a\\'],
  [{ kind: 'chat', chat: ChatIdSchema.parse('plans-x1') }, 'tesselwick://chat/plans-x1'],
  [{ kind: 'link', url: 'tesselwick://project/x' }, 'tesselwick://project/x'],
  [{ kind: 'link', url: 'https://x.test/a' }, 'https://x.test/a'],
] as const)('%j is stored as the line %j', (entry, line) => {
  expect(contextLineOf(entry, { dir, root })).toBe(line)
  const back = contextEntryOf(line, { dir, root })
  // A closing backslash marks the line as a folder and isn't part of the path that is read back.
  expect(back).toEqual('path' in entry ? { ...entry, path: entry.path.replace(/\\$/, '') } : entry)
})

test('a line that names nothing here is ignored', () => {
  const lines = [' ', 'workspace:/../x', 'tesselwick://chat/NO', 'a.png']
  expect(lines.map((line) => contextEntryOf(line, { root }))).toEqual(lines.map(() => undefined))
})

test('in a folder with several drafts, only files that a draft names belong to it', () => {
  const place = newRoot()
  const { folder } = makeDraftFolder({ draft, root: place, timeZone: 'UTC' })
  for (const name of ['b.txt', 'a.txt', '.DS_Store', '.~left.tmp']) writeFileSync(path.join(folder, name), '')
  symlinkSync('/etc', path.join(folder, 'link'))
  // If this link counted as a draft file, d would no longer own the whole folder, and the next
  // expectation would find nothing.
  symlinkSync('/etc/hostname', path.join(folder, 'DRAFT link.md'))
  const namesOf = (id: string, context?: string[]) =>
    draftFolderItems(folder, { id, context }, place).map((item) => path.basename(item.path))
  expect(namesOf('d')).toEqual(['a.txt', 'b.txt'])
  writeDraftFile(path.join(folder, 'DRAFT 2.md'), { ...draft, id: 'e', context: ['b.txt', './b.txt', 'gone', '../x'] })
  expect(namesOf('d')).toEqual([])
  // Both spellings of b.txt lead to one path and count once. itemAt drops the missing file, and
  // isBelow the one outside. pastedIntoOthers keeps the missing one, as it doesn't look at the
  // disk for that.
  expect(namesOf('e', ['b.txt', './b.txt', 'gone', '../x'])).toEqual(['b.txt'])
  expect(pastedIntoOthers(folder, 'd', place)).toEqual(new Set(['b.txt', 'gone'].map((name) => path.join(folder, name))))
})

test('only files directly in the folder belong to it', () => {
  const place = newRoot()
  const { folder } = makeDraftFolder({ draft, root: place, timeZone: 'UTC' })
  mkdirSync(path.join(folder, 'sub'))
  for (const name of ['a', 'sub/b', '../c']) writeFileSync(path.join(folder, name), '')
  symlinkSync(path.dirname(folder), path.join(folder, 'up'))
  // The names are appended as text because path.join would resolve the dots. 'up/c' fails since
  // its real parent is the drafts folder, 'up' since it is a link, and '' since it leaves the
  // folder itself as the target.
  const found = ['a', 'sub', 'sub/b', '../c', 'up/c', 'up', '..', 'DRAFT.md', ''].filter((name) =>
    draftFolderItemAt(folder, `${folder}/${name}`),
  )
  expect(found).toEqual(['a', 'sub'])
})
