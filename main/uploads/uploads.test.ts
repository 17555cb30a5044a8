/*
 * Checks how names are cleaned, how media types are judged and how files travel from a draft to a
 * chat, with real files in a temporary workspace that is new for each test. The draft tests follow
 * the order that sending needs: `withDraftFolder` stamps the files, `takeAlong` copies them, and
 * `removeSentFromDraft` deletes what still has its stamp. Two tests step in while a large copy is
 * running, so they start it without awaiting it.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { setWorkspaceConfig, type WorkspaceConfig } from '../base/workspace-config.ts'
import { renderDraftFile } from '../draft-files/draft-file.ts'
import { createDisk } from '../files/disk/disk.ts'
import { finishCutOffWrites } from '../files/text/cut-off-writes.ts'
import { getUniqueFilename, sanitizeFilename } from './file-names.ts'
import { getMimeType } from './mime-type.ts'
import { removeSentFromDraft, withDraftFolder } from './sent-draft.ts'
import { findAlong } from './taken-along.ts'
import { takeAlong, type SentFolder, type UploadedFile } from './uploads.ts'

let root: string
let chat: string
let draft: string
beforeEach(() => {
  root = mkdtempSync(path.join(tmpdir(), 'uploads-'))
  const [userDataDir, workspaceMachineDir] = ['data', 'machine'].map((name) => path.join(root, name))
  // `takeAlong` reads the root from here to tell drafts from other places, so this has to be set
  // before anything is attached.
  setWorkspaceConfig({ deviceId: 'here', rootDir: root, userDataDir, workspaceMachineDir } as WorkspaceConfig)
  // Only a path so far. The folder appears once something has to be copied, and one test relies on
  // its absence.
  chat = path.join(root, 'chat')
  draft = path.join(workspaceLayout(root).draftsDir, '2026-07-03')
  mkdirSync(draft, { recursive: true })
})
const attach = async (files: UploadedFile[]) => (await takeAlong({ files }, chat)).files
const attachFolders = async (folders: SentFolder[]) => (await takeAlong({ folders }, chat)).folders
function fileAt(folder: string, name: string, text = 'text'): UploadedFile {
  writeFileSync(path.join(folder, name), text)
  return { filename: name, path: path.join(folder, name) }
}

// `???` becomes `---`, then `-`, which counts as no name and gives `file`. Each `日` takes 3 bytes,
// so 60 of them fill the 180 allowed. The 301-byte ending is too long for an extension, so all of
// that name is cut to 180 bytes: `a.` and 178 letters.
test.each([
  ['C:\\a/b\\Bericht über: Größe?.PDF', 'Bericht über- Größe-.PDF'],
  ['???.png', 'file.png'],
  [' .txt', 'file.txt'],
  ['con.txt', 'con_.txt'],
  ['Notes. for you', 'Notes. for you'],
  ['a   b---c.', 'a b-c'],
  ['.env', '.env'],
  ['..', 'file'],
  ['日'.repeat(100), '日'.repeat(60)],
  [`a.${'b'.repeat(300)}`, `a.${'b'.repeat(178)}`],
])('%s is kept as %s', (given, kept) => expect(sanitizeFilename(given)).toBe(kept))

// The last path has a dot only in a folder's name, which must not count as the start of an
// extension.
test.each([
  ['src/Makefile', 'text/plain'],
  ['.gitignore', 'text/plain'],
  ['Photo.JPEG', 'image/jpeg'],
  ['a.ts', 'text/typescript'],
  ['README.md', 'text/markdown'],
  ['page.html', 'text/html'],
  ['plan.docx', 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'],
  ['x.constructor', 'application/octet-stream'],
  ['C:\\a.b\\LICENSE', 'text/plain'],
])('%s is %s', (name, type) => expect(getMimeType(name)).toBe(type))

test('pasted data and files in a draft are copied with free names, and any other file stays where it is', async () => {
  const own = fileAt(root, 'own.txt', 'mine')
  const files = await attach([{ filename: 'a.txt', content: btoa('one') }, fileAt(draft, 'a.txt', 'two'), own])
  expect(files.map(({ filePath, size }) => [filePath, size])).toEqual([
    ['attachments/a.txt', 3],
    ['attachments/a-1.txt', 3],
    ['workspace:/own.txt', 4],
  ])
  expect(readFileSync(path.join(chat, 'attachments/a-1.txt'), 'utf8')).toBe('two')
  // Needs a file system that tells upper and lower case apart, since names on disk are looked up
  // with `lstatSync`, which then doesn't find `a.txt` for `A.txt`.
  expect((await attach([{ filename: 'A.txt', content: btoa('3') }]))[0].filename).toBe('A.txt')
  // `a.txt` and `a-1.txt` exist, and the reserved `A-2.txt` blocks `a-2.txt` because reserved
  // names are compared without regard to case. That leaves 3.
  expect(getUniqueFilename([path.join(chat, 'attachments')], 'a.txt', new Set(['A-2.txt']))).toBe('a-3.txt')
  // The same word with its accent stored as one character and as two. Without folders, only the
  // comparison with reserved names can notice that.
  expect(getUniqueFilename([], 'Caf\u00E9.txt', new Set(['Cafe\u0301.txt']))).toBe('Caf\u00E9-1.txt')
  expect(await attach([])).toEqual([])
})

test('everything that cannot go along is named at once, and no copy of the rest is left', async () => {
  const [gone, folder] = ['gone.txt', 'chat'].map((name) => ({ filename: name, path: path.join(root, name) }))
  mkdirSync(folder.path)
  // Both paths are asked for as a file and as a folder. `gone.txt` fails twice, `chat` only as a
  // file and `a.txt` not at all, which makes three entries, files first.
  const asked = { files: [gone, fileAt(root, 'a.txt'), folder], folders: [{ path: gone.path }, { path: folder.path }] }
  await expect(findAlong(ChatIdSchema.parse('2026-07-03-a'), asked)).rejects.toMatchObject({
    left: [
      { name: 'gone.txt', path: gone.path, cause: { code: 'ENOENT' } },
      { name: 'chat', cause: { code: 'EISDIR' } },
      { name: 'gone.txt', cause: { code: 'ENOENT' } },
    ],
  })
  // `a.txt` is copied before `b` turns out to be missing, so there is a copy to discard.
  await expect(attach([fileAt(draft, 'a.txt'), { filename: 'b', path: path.join(draft, 'b') }])).rejects.toMatchObject({
    left: [{ name: 'b' }],
  })
  expect(readdirSync(path.join(chat, 'attachments'))).toEqual([])
})

test('a draft’s folder moves with its message, and is left empty', async () => {
  writeFileSync(path.join(draft, 'DRAFT.md'), renderDraftFile({ id: 'd', created: new Date(), updated: new Date(), words: 'hi' }))
  fileAt(draft, 'a.txt')
  mkdirSync(path.join(draft, 'photos'))
  fileAt(path.join(draft, 'photos'), 'b.txt')
  symlinkSync('b.txt', path.join(draft, 'photos/link'))
  const elsewhere = { path: path.join(root, 'elsewhere') }
  // A folder outside the drafts is passed on without a look at the disk, so it needn't exist.
  expect(await attachFolders([elsewhere])).toEqual([elsewhere])
  expect(existsSync(chat)).toBe(false)

  const { files, folders, sent } = await withDraftFolder({ folders: [elsewhere], fromDraft: 'd', rootDir: root })
  expect((await attach(files)).map(({ filename }) => filename)).toEqual(['a.txt'])
  expect(await attachFolders(folders)).toEqual([elsewhere, { path: path.join(chat, 'attachments/photos') }])
  expect(await removeSentFromDraft(sent, noTrash)).toEqual({ changed: [], left: [] })
  expect(readdirSync(draft)).toEqual(['DRAFT.md'])
  // The link arrives as a link with the same relative target, so it points to the copied `b.txt`.
  expect(readdirSync(path.join(chat, 'attachments/photos')).toSorted()).toEqual(['b.txt', 'link'])
})

test('files that the person saved while the draft was being sent go to the trash, and nothing else of the draft does', async () => {
  writeFileSync(path.join(draft, 'DRAFT.md'), renderDraftFile({ id: 'd', created: new Date(), updated: new Date(), words: 'hi' }))
  mkdirSync(path.join(draft, 'songs/old'), { recursive: true })
  for (const name of ['list.txt', 'other.txt', 'songs/a.txt', 'songs/old/b.txt']) fileAt(draft, name, 'before')
  const { files, folders, sent } = await withDraftFolder({ fromDraft: 'd', rootDir: root })
  await attach(files)
  await attachFolders(folders)
  // `before` and `after!` are equally long, so size can't give the change away; the times in the
  // stamp must. `songs/new.txt` has no stamp at all and therefore counts as changed.
  for (const name of ['list.txt', 'songs/a.txt', 'songs/new.txt']) fileAt(draft, name, 'after!')

  const inTrash: Record<string, string[]> = {}
  const trash = async (place: string) => {
    // Lists the whole draft folder just before the item goes, which shows what had already been
    // deleted by then.
    inTrash[path.basename(place)] = readdirSync(path.dirname(place), { recursive: true, encoding: 'utf8' }).toSorted()
    rmSync(place, { recursive: true })
  }
  const { changed, left } = await removeSentFromDraft(sent, trash)
  expect(changed.map((place) => path.relative(draft, place)).toSorted()).toEqual(['list.txt', 'songs/a.txt', 'songs/new.txt'])
  expect(left).toEqual([])
  // `songs/old` is missing because its only file was unchanged, so both were deleted before
  // `songs` went to the trash.
  expect(inTrash.songs).toEqual(['DRAFT.md', 'songs', 'songs/a.txt', 'songs/new.txt'])
  expect(readdirSync(draft)).toEqual(['DRAFT.md'])

  fileAt(draft, 'list.txt', 'before')
  const again = await withDraftFolder({ fromDraft: 'd', rootDir: root })
  fileAt(draft, 'list.txt', 'after!')
  // The trash refuses, so the newer text has to stay in the draft and be reported in `left`.
  expect(await removeSentFromDraft(again.sent, noTrash)).toEqual({ changed: [], left: [path.join(draft, 'list.txt')] })
  expect(readFileSync(path.join(draft, 'list.txt'), 'utf8')).toBe('after!')
})

test('a file that becomes shorter while it is copied does not block anything', async () => {
  const film = path.join(draft, 'film.bin')
  writeFileSync(film, '')
  truncateSync(film, 500_000_000)
  const copying = attach([{ filename: 'film.bin', path: film }])
  // Waits until the copy has begun. `statSync` throws while there is no copy yet, and `waitFor`
  // then tries again.
  await vi.waitFor(() => expect(statSync(path.join(chat, 'attachments/film.bin')).size).toBeGreaterThan(0), { interval: 1 })
  truncateSync(film, 3)
  expect((await copying)[0].size).toBeLessThan(500_000_000)
})

test('if the app ends while files are copied, the next start deletes what it had copied', async () => {
  const film = path.join(draft, 'film.bin')
  writeFileSync(film, '')
  truncateSync(film, 300_000_000)
  const notes = path.join(root, 'data/unfinished-writes')
  const copying = attach([fileAt(draft, 'small.txt'), { filename: 'film.bin', path: film }])
  // Files are copied one after another, and notes stay until all are done. A second note thus
  // means that `small.txt` is complete and the film has started.
  await vi.waitFor(() => expect(readdirSync(notes)).toHaveLength(2), { interval: 1 })
  const left = readdirSync(notes).map((name) => ({ at: path.join(notes, name), text: readFileSync(path.join(notes, name), 'utf8') }))
  await copying
  expect(readdirSync(notes)).toEqual([])

  // Puts the notes back with another `process`, as if the app had ended before it could remove
  // them.
  for (const { at, text } of left) writeFileSync(at, JSON.stringify({ ...JSON.parse(text), process: '0' }))
  const disk = createDisk()
  onTestFinished(disk.end)
  await finishCutOffWrites({ disk, userDataDir: path.join(root, 'data') })
  // Both copies were in fact complete, so it is the notes that decide what gets deleted.
  expect([readdirSync(path.join(chat, 'attachments')), readdirSync(notes)]).toEqual([[], []])
})

/**
 * An item handed to this ends up in `left`, so an empty `left` shows that the trash wasn't needed.
 */
const noTrash = async () => {
  throw new Error('There is no trash here')
}
