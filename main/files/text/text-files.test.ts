/*
 * Reads and saves real files through readText, readNewerText and writeText, and checks both the
 * answers and what is on the disk afterwards. Most cases turn on the base version: a save with one
 * is an edit that only counts while the file still holds that version, and a save without one
 * writes regardless and can restore a missing file. Besides the bytes, the tests look at modes,
 * links, tags and folder listings, since a save must neither lose these nor leave files of its
 * own. Some need another account or a mounted file system.
 */
import { execFileSync, spawn, spawnSync } from 'node:child_process'
import {
  chmodSync,
  chownSync,
  closeSync,
  linkSync,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { getAttributeSync, setAttributeSync } from '@napi-rs/xattr'
import { afterAll, expect, onTestFinished, test } from 'vitest'
import { ANOTHER, runAsAnother } from '../../../tests/another-account.ts'
import { encodeFileText } from '../../../src/shared/file-text.ts'
import { temporaryFolder } from '../actions/file-actions.fixture.ts'
import { createDisk } from '../disk/disk.ts'
import { readNewerText, readText, versionOf, writeText, type TextServices } from './text-files.ts'

const disk = createDisk()
afterAll(disk.end)
const services: TextServices = { disk, platform: process.platform, viewRule: () => ({ refused: [], viewable: [], work: [] }) }
/**
 * Leave out baseVersion to restore or overwrite. With it, a newer text on the disk is returned
 * with `ok: false` and stays as it is.
 */
const save = (at: string, content: string, baseVersion?: string) => writeText({ path: at, content, baseVersion }, services)

test('a UTF-16 file is read, changed elsewhere, refused, merged and saved in its format', async () => {
  const at = path.join(temporaryFolder(), 'plan.txt')
  writeFileSync(at, encodeFileText('eins\r\nzwei\r\n', 'utf-16be'))
  const opened = await readText(at, services)
  expect(opened).toMatchObject({ content: '\uFEFFeins\r\nzwei\r\n', saveable: true })
  const elsewhere = encodeFileText('eins\r\nzwei\r\ndrei\r\n', 'utf-16be')
  writeFileSync(at, elsewhere)
  // The version is from before “drei” was added. The answer brings the newer text and its version,
  // which is all that a merge and a second attempt need.
  const refused = await save(at, 'null\r\nzwei\r\n', opened.version)
  expect(refused).toEqual({ ok: false, content: '\uFEFFeins\r\nzwei\r\ndrei\r\n', version: expect.any(String) })
  expect(readFileSync(at)).toEqual(Buffer.from(elsewhere))
  // The editor may lose the byte order mark, but the file must keep it. The version is that of the file's new content.
  const merged = 'null\r\nzwei\r\ndrei\r\n'
  const saved = await save(at, merged, refused.version)
  expect(readFileSync(at)).toEqual(Buffer.from(encodeFileText(merged, 'utf-16be')))
  expect(await readText(at, services)).toMatchObject({ version: saved.version })
  // Null means that the file still holds the version that was asked about.
  expect(await readNewerText({ path: at, version: saved.version }, services)).toBeNull()
  // The file is now plain UTF-8, so it has to be read by what it holds and not by its former
  // format.
  writeFileSync(at, 'vier')
  expect(await readNewerText({ path: at, version: saved.version }, services)).toEqual({
    content: 'vier',
    saveable: true,
    version: versionOf('vier'),
  })
})

test('a file that its disk can’t find the way to isn’t called the app’s own data', async () => {
  const loop = path.join(temporaryFolder(), 'loop')
  // The link leads to itself, so resolving it fails with ELOOP. That error has to come through as
  // it is, not as FORBIDDEN.
  symlinkSync('loop', loop)
  await expect(save(path.join(loop, 'plan.txt'), 'Noon')).rejects.toMatchObject({ code: 'ELOOP' })
})

test('fifty simultaneous saves through a link and the real path keep the bytes, the link and the permissions', async () => {
  const folder = temporaryFolder()
  const [at, link, before] = [path.join(folder, 'notes.md'), path.join(folder, 'link'), 'a'.repeat(500_000)]
  writeFileSync(at, before)
  chmodSync(at, 0o640)
  symlinkSync('notes.md', link)
  // Each text repeats one character of its own, 600,000 bytes in UTF-8, so a mixture of two saves
  // or a half-written one equals none of them.
  const texts = Array.from({ length: 50 }, (_, number) => String.fromCodePoint(0x4e00 + number).repeat(200_000))
  let isSaving = true
  const seen = new Set<string>()
  // Reads over and over while the saves run, to catch any state in between.
  const reader = (async () => {
    while (isSaving) seen.add(await readFile(at, 'utf8'))
  })()
  // Without base versions none of the saves is refused for being late. The even ones go through
  // the link, and have to take turns with those that use the real path.
  const answers = await Promise.all(texts.map((text, number) => save(number % 2 ? at : link, text)))
  isSaving = false
  await reader
  expect(answers.every(({ ok }) => ok)).toBe(true)
  expect([...seen].filter((text) => text !== before && !texts.includes(text))).toEqual([])
  expect(texts).toContain(readFileSync(at, 'utf8'))
  // The listing also shows that no temporary files are left.
  expect([lstatSync(link).isSymbolicLink(), statSync(at).mode & 0o7777, readdirSync(folder)]).toEqual([true, 0o640, ['link', 'notes.md']])
})

test('a save keeps a file’s tags, and all of its names', async () => {
  const folder = temporaryFolder()
  const [at, other] = ['notes.md', 'same notes.md'].map((name) => path.join(folder, name))
  writeFileSync(at, 'one')
  setAttributeSync(at, 'user.xdg.tags', 'choir')
  await save(at, 'two')
  expect(String(getAttributeSync(at, 'user.xdg.tags'))).toBe('choir')
  // From here the file has two names. Putting a new file in the place of one would leave the old
  // text under the other, so both are read afterwards.
  linkSync(at, other)
  const { version } = await readText(at, services)
  expect(await save(at, 'three', version)).toMatchObject({ ok: true })
  expect([readFileSync(at, 'utf8'), readFileSync(other, 'utf8'), readdirSync(folder).length]).toEqual(['three', 'three', 2])
})

test('a private file that was deleted while it was open is still private when it is restored', async () => {
  const at = path.join(temporaryFolder(), 'keys.sh')
  writeFileSync(at, 'one')
  chmodSync(at, 0o700)
  const { version } = await readText(at, services)
  rmSync(at)
  // An edit of a deleted file fails and doesn't bring it back. Only the save without a version
  // does.
  await expect(save(at, 'two', version)).rejects.toThrow('ENOENT')
  await save(at, 'two')
  // The deleted file can't be asked for its mode any more, so 0o700 has to be known from before.
  expect([readFileSync(at, 'utf8'), statSync(at).mode & 0o7777]).toEqual(['two', 0o700])
})

test('a restored file gets its folder back, but saving an edit does not create one', async () => {
  const folder = temporaryFolder()
  const at = path.join(folder, 'Tour/Letters/May.md')
  // A base version says that the file was there, so a missing folder means that something is
  // wrong, and none may be created, not even Tour.
  await expect(save(at, 'Dear all', versionOf('Dear'))).rejects.toMatchObject({ code: 'FOLDER_GONE' })
  expect(readdirSync(folder)).toEqual([])
  expect(await save(at, 'Dear all')).toMatchObject({ ok: true })
  expect(readFileSync(at, 'utf8')).toBe('Dear all')
})

test('if two saves start from the same text, the first counts, and an emptied file counts as newer', async () => {
  const at = path.join(temporaryFolder(), 'new.txt')
  const { version } = await save(at, 'one')
  // Both saves are given the version of “one”. The second has to wait for the first and then
  // compare again: it gets “two” back, with the version that the first save returned.
  const [first, second] = await Promise.all([save(at, 'two', version), save(at, 'three', version)])
  expect([first.ok, second]).toEqual([true, { ok: false, content: 'two', version: first.version }])
  // An empty file is still a text, with the version of '', and must not pass for a missing one,
  // which would let the save through.
  truncateSync(at)
  expect(await save(at, 'four', first.version)).toEqual({ ok: false, content: '', version: versionOf('') })
  expect(readFileSync(at, 'utf8')).toBe('')
  const missing = path.join(path.dirname(at), 'gone.txt')
  await expect(save(missing, 'x', version)).rejects.toMatchObject({ code: 'ENOENT' })
  // The link's target doesn't exist yet. The save has to create the target and not replace the
  // link.
  symlinkSync('later.txt', path.join(path.dirname(at), 'ahead'))
  await save(path.join(path.dirname(at), 'ahead'), 'made')
  expect(readFileSync(path.join(path.dirname(at), 'later.txt'), 'utf8')).toBe('made')
})

test('a file in an older encoding, a pipe, a huge log and the app’s own data are not changed', async () => {
  const folder = temporaryFolder()
  const [old, pipe, own] = ['old.txt', 'pipe', 'own'].map((name) => path.join(folder, name))
  // The bytes 0xFC and 0xDF aren't valid UTF-8 here. The text can be shown, but saving it as UTF-8
  // would change the file's encoding.
  writeFileSync(old, Buffer.from('Gr\xfc\xdfe', 'latin1'))
  const { content, saveable, version } = await readText(old, services)
  expect([content, saveable]).toEqual(['Grüße', false])
  // “Grüße” has five characters, one more than allowed.
  await expect(readText(old, services, { mostChars: 4 })).rejects.toMatchObject({ code: 'TOO_LARGE' })
  for (const base of [undefined, version]) await expect(save(old, 'Grüße!', base)).rejects.toMatchObject({ code: 'UNSAVEABLE_ENCODING' })
  expect(readFileSync(old, 'latin1')).toBe('Gr\xfc\xdfe')
  // Opening a pipe normally waits for a program at its other end, so both calls have to fail
  // instead of hanging.
  spawnSync('mkfifo', [pipe])
  await expect(save(pipe, 'x')).rejects.toThrow('not a file')
  await expect(readText(pipe, services)).rejects.toThrow('not a file')
  writeFileSync(path.join(folder, 'log'), '')
  // Sets the length without writing any data, so the huge log costs almost no time or space.
  truncateSync(path.join(folder, 'log'), 200_000_000)
  await expect(readText(path.join(folder, 'log'), services)).rejects.toMatchObject({ code: 'TOO_LARGE' })
  mkdirSync(own)
  symlinkSync(own, path.join(folder, 'way'))
  // The rule names the real folder while the path goes through a link, so the check only works on
  // the resolved path. The file doesn't exist yet either, so its folder has to be resolved.
  const guarded = { ...services, viewRule: () => ({ refused: [own], viewable: [], work: [] }) }
  const through = path.join(folder, 'way', 'settings.json')
  await expect(writeText({ path: through, content: '{}' }, guarded)).rejects.toMatchObject({ code: 'FORBIDDEN' })
  expect(readdirSync(own)).toEqual([])
})

test.runIf(process.platform === 'linux')('a file is not replaced while a program is still writing it, even through a link', async () => {
  const at = path.join(temporaryFolder(), 'log.txt')
  const link = path.join(path.dirname(at), 'latest')
  writeFileSync(at, 'one\n')
  symlinkSync('log.txt', link)
  const { version } = await readText(at, services)
  // Open for appending, which counts as still being written even before anything is added.
  const program = openSync(at, 'a')
  await expect(save(link, 'mine\n', version)).rejects.toMatchObject({ code: 'BEING_WRITTEN' })
  // Not awaited, so the program adds its line and closes the file while the save is under way. The
  // save must then compare with the new content: “mine” would otherwise wipe out “two”.
  const waiting = save(at, 'mine\n', version)
  writeSync(program, 'two\n')
  closeSync(program)
  expect(await waiting).toMatchObject({ ok: false, content: 'one\ntwo\n' })
  // A file that is merely open with r+ doesn't hold up a save. This one has no base version, so
  // the added line doesn't get it refused either.
  const reader = openSync(at, 'r+')
  expect(await save(at, 'mine\n')).toMatchObject({ ok: true })
  closeSync(reader)
})

test('a save doesn’t go on for ever while a program keeps replacing the file', async () => {
  const at = path.join(temporaryFolder(), 'status.txt')
  writeFileSync(at, 'now')
  // Puts a new empty file in the place of the old one without a pause, so a save may find a
  // different file at each look.
  const replacing = `import os, sys
while True:
  open(sys.argv[1] + '.new', 'w').close()
  os.replace(sys.argv[1] + '.new', sys.argv[1])`
  const program = spawn('python3', ['-c', replacing, at], { stdio: 'ignore' })
  onTestFinished(() => void program.kill('SIGKILL'))
  // The file starts with “now”, so once it reads as empty the program is at work.
  while (readFileSync(at, 'utf8')) await new Promise((resolve) => setTimeout(resolve, 10))
  const saved = await save(at, 'mine').catch((error: { code: string }) => error.code)
  // Either end will do, depending on who is faster. What counts is that the save ends.
  expect(['BEING_WRITTEN', expect.objectContaining({ ok: true })]).toContainEqual(saved)
})

test('a file that the account may not read or change is never treated as missing', async () => {
  const isRoot = process.getuid?.() === 0
  const folder = temporaryFolder(isRoot ? '/dev/shm' : undefined)
  // Runs in a process of its own, since root may read and write whatever the modes say. The saves
  // come first and in order, then the questions about locks, and the answers are printed as one
  // JSON list.
  const script = `
    const { readText, writeText } = await import(${JSON.stringify(new URL('text-files.ts', import.meta.url).href)})
    const disk = { look: async () => null }
    const services = { disk, platform: process.platform, viewRule: () => ({ refused: [], viewable: [], work: [] }) }
    const save = (name) => writeText({ path: ${JSON.stringify(folder)} + '/' + name, content: 'new' }, services).then(() => 'saved', (error) => error.code)
    const isLocked = async (name) => (await readText(${JSON.stringify(folder)} + '/' + name, services)).isLocked ?? false
    const saved = [await save('closed'), await save('fixed'), await save('open'), await save('shut/open')]
    console.log(JSON.stringify([...saved, await isLocked('fixed'), await isLocked('shut/open')]))`
  mkdirSync(path.join(folder, 'shut'))
  // One file that can't even be read, one that can only be read, one that is open to its owner,
  // and one like that in a folder that will be closed to new files.
  for (const [name, mode] of Object.entries({ closed: 0, fixed: 0o444, open: 0o600, 'shut/open': 0o600 })) {
    const at = path.join(folder, name)
    writeFileSync(at, 'old', { mode })
    // The modes above only apply to the other account if it owns the files.
    if (isRoot) chownSync(at, ANOTHER, ANOTHER)
  }
  if (isRoot) chownSync(folder, ANOTHER, ANOTHER)
  // No new file can be created in the folder, but existing ones can be written.
  chmodSync(path.join(folder, 'shut'), 0o555)
  const program = ['--input-type=module', '-e', script]
  const { stdout } = isRoot ? runAsAnother(program) : spawnSync(process.execPath, program, { encoding: 'utf8' })
  // The first four are the saves. The last of them succeeds though nothing can be created beside
  // the file, so it has to be written in place. Then “fixed” is locked, and “shut/open” is not.
  expect(JSON.parse(stdout)).toEqual(['EACCES', 'EACCES', 'saved', 'saved', true, false])
  // Without this, an ordinary account couldn't read the closed file to check that it still says
  // “old”.
  for (const name of ['closed', 'fixed']) chmodSync(path.join(folder, name), 0o600)
  const texts = ['closed', 'fixed', 'open', 'shut/open'].map((name) => readFileSync(path.join(folder, name), 'utf8'))
  expect(texts).toEqual(['old', 'old', 'new', 'new'])
})

test('a full disk keeps the old text, and no leftovers', { tags: 'as-root' }, async () => {
  const folder = path.join(temporaryFolder(), 'disk')
  mkdirSync(folder)
  // There is room for 1,048,576 bytes. The new text of 700,000 would fit alone, but not beside the
  // old 600,000, so a save that emptied the file first would pass unnoticed here and lose the text
  // in other cases.
  execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=1m', 'none', folder])
  onTestFinished(() => void spawnSync('umount', [folder]))
  const at = path.join(folder, 'diary.txt')
  const { version } = await save(at, 'a'.repeat(600_000))
  await expect(save(at, 'b'.repeat(700_000), version)).rejects.toMatchObject({ code: 'ENOSPC' })
  expect([readdirSync(folder), readFileSync(at, 'utf8') === 'a'.repeat(600_000)]).toEqual([['diary.txt'], true])
})

test('a file whose disk is unplugged isn’t made again in the empty folder that the disk leaves', { tags: 'as-root' }, async () => {
  const folder = path.join(temporaryFolder(), 'Stick')
  const at = path.join(folder, 'Letters/ann.md')
  mkdirSync(folder)
  execFileSync('mount', ['-t', 'tmpfs', 'none', folder])
  onTestFinished(() => void spawnSync('umount', [folder]))
  mkdirSync(path.dirname(at))
  writeFileSync(at, 'Dear Ann')
  const { version } = await readText(at, services)
  // The folder stays behind as an ordinary empty one on the disk below, where writing would
  // succeed.
  execFileSync('umount', [folder])
  // Even the save without a version, which otherwise creates missing folders, has to notice that
  // the disk is gone. Otherwise the text would end up hidden beneath the disk once that is mounted
  // again.
  for (const base of [version, undefined]) await expect(save(at, 'Dear Ann, hello', base)).rejects.toMatchObject({ code: 'ENODEV' })
  expect(readdirSync(folder)).toEqual([])
  // The new file system is empty, but a disk is there again, so the folder and the file may be
  // restored.
  execFileSync('mount', ['-t', 'tmpfs', 'none', folder])
  expect(await save(at, 'Dear Ann, hello')).toMatchObject({ ok: true })
})
