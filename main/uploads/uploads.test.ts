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
import { unwrap } from '@tesselwick/shared/result.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { setWorkspaceConfig, type WorkspaceConfig } from '../base/workspace-config.ts'
import { renderDraftFile } from '../draft-files/draft-file.ts'
import { getUniqueFilename, sanitizeFilename } from './file-names.ts'
import { getMimeType } from './mime-type.ts'
import { removeSentFromDraft, withDraftFolder } from './sent-draft.ts'
import { copyDraftFolders, writeUploadedAttachments, type UploadedFile } from './uploads.ts'

let root: string
let chat: string
let draft: string
beforeEach(() => {
  root = mkdtempSync(path.join(tmpdir(), 'uploads-'))
  setWorkspaceConfig({ rootDir: root } as WorkspaceConfig)
  chat = path.join(root, 'chat')
  draft = path.join(workspaceLayout(root).draftsDir, '2026-07-03')
  mkdirSync(draft, { recursive: true })
})
const attach = (files: UploadedFile[]) => writeUploadedAttachments({ files, recordFolder: chat })
function fileAt(folder: string, name: string, text = 'text'): UploadedFile {
  writeFileSync(path.join(folder, name), text)
  return { filename: name, path: path.join(folder, name), size: Buffer.byteLength(text) }
}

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
  const files = unwrap(await attach([{ filename: 'a.txt', content: btoa('one') }, fileAt(draft, 'a.txt', 'two'), own]))
  expect(files.map(({ filePath, size }) => [filePath, size])).toEqual([
    ['attachments/a.txt', 3],
    ['attachments/a-1.txt', 3],
    ['workspace:/own.txt', 4],
  ])
  expect(readFileSync(path.join(chat, 'attachments/a-1.txt'), 'utf8')).toBe('two')
  expect(unwrap(await attach([{ filename: 'A.txt', content: btoa('3') }]))[0].filename).toBe('A.txt')
  expect(getUniqueFilename([path.join(chat, 'attachments')], 'a.txt', new Set(['A-2.txt']))).toBe('a-3.txt')
  expect(unwrap(await attach([]))).toEqual([])
})

test('if a selected file has been replaced, the whole message fails', async () => {
  const picked = fileAt(root, 'a.txt') as { filename: string; path: string; size: number }
  writeFileSync(picked.path, 'it has grown')
  const refusals = [picked, { ...picked, filename: 'b.txt' }, { ...picked, path: 'a.txt' }, { filename: 'chat', path: root, size: 1 }]
  const answers = await Promise.all(
    refusals.map((file) => attach([{ ...file, ...(file.path === root && { filename: path.basename(root) }) }])),
  )
  expect(answers.map((answer) => !answer.ok && answer.error.message)).toEqual([
    'Uploaded file size changed since it was picked: a.txt',
    'Uploaded file path does not match filename: b.txt',
    'Uploaded file path is not absolute: a.txt',
    `Uploaded path is not a file: ${root}`,
  ])
})

test('a draft’s folder moves with its message, and is left empty', async () => {
  writeFileSync(path.join(draft, 'DRAFT.md'), renderDraftFile({ id: 'd', created: new Date(), updated: new Date(), words: 'hi' }))
  fileAt(draft, 'a.txt')
  mkdirSync(path.join(draft, 'photos'))
  fileAt(path.join(draft, 'photos'), 'b.txt')
  symlinkSync('b.txt', path.join(draft, 'photos/link'))
  const elsewhere = { path: path.join(root, 'elsewhere') }
  expect(await copyDraftFolders([elsewhere], chat)).toEqual([elsewhere])
  expect(existsSync(chat)).toBe(false)

  const { files, folders, sent } = await withDraftFolder({ folders: [elsewhere], fromDraft: 'd', rootDir: root })
  expect(unwrap(await attach(files)).map(({ filename }) => filename)).toEqual(['a.txt'])
  expect(await copyDraftFolders(folders, chat)).toEqual([elsewhere, { path: path.join(chat, 'attachments/photos') }])
  expect(await removeSentFromDraft(sent, noTrash)).toEqual({ changed: [], left: [] })
  expect(readdirSync(draft)).toEqual(['DRAFT.md'])
  expect(readdirSync(path.join(chat, 'attachments/photos')).toSorted()).toEqual(['b.txt', 'link'])
})

test('files that the person saved while the draft was being sent go to the trash, and nothing else of the draft does', async () => {
  writeFileSync(path.join(draft, 'DRAFT.md'), renderDraftFile({ id: 'd', created: new Date(), updated: new Date(), words: 'hi' }))
  mkdirSync(path.join(draft, 'songs/old'), { recursive: true })
  for (const name of ['list.txt', 'other.txt', 'songs/a.txt', 'songs/old/b.txt']) fileAt(draft, name, 'before')
  const { files, folders, sent } = await withDraftFolder({ fromDraft: 'd', rootDir: root })
  unwrap(await attach(files))
  await copyDraftFolders(folders, chat)
  for (const name of ['list.txt', 'songs/a.txt', 'songs/new.txt']) fileAt(draft, name, 'after!')

  const inTrash: Record<string, string[]> = {}
  const trash = async (place: string) => {
    inTrash[path.basename(place)] = readdirSync(path.dirname(place), { recursive: true, encoding: 'utf8' }).toSorted()
    rmSync(place, { recursive: true })
  }
  const { changed, left } = await removeSentFromDraft(sent, trash)
  expect(changed.map((place) => path.relative(draft, place)).toSorted()).toEqual(['list.txt', 'songs/a.txt', 'songs/new.txt'])
  expect(left).toEqual([])
  expect(inTrash.songs).toEqual(['DRAFT.md', 'songs', 'songs/a.txt', 'songs/new.txt'])
  expect(readdirSync(draft)).toEqual(['DRAFT.md'])

  fileAt(draft, 'list.txt', 'before')
  const again = await withDraftFolder({ fromDraft: 'd', rootDir: root })
  fileAt(draft, 'list.txt', 'after!')
  expect(await removeSentFromDraft(again.sent, noTrash)).toEqual({ changed: [], left: [path.join(draft, 'list.txt')] })
  expect(readFileSync(path.join(draft, 'list.txt'), 'utf8')).toBe('after!')
})

test('a file that becomes shorter while it is copied does not block anything', async () => {
  const film = path.join(draft, 'film.bin')
  writeFileSync(film, '')
  truncateSync(film, 500_000_000)
  const copying = attach([{ filename: 'film.bin', path: film }])
  await vi.waitFor(() => expect(statSync(path.join(chat, 'attachments/film.bin')).size).toBeGreaterThan(0), { interval: 1 })
  truncateSync(film, 3)
  expect(unwrap(await copying)[0].size).toBeLessThan(500_000_000)
})

const noTrash = async () => {
  throw new Error('There is no trash here')
}
