/*
 * Asks the file host for files in a temporary home folder and checks the status, headers and bytes
 * of its answers. The first test uses the real disk and the real view rule, with app data and a
 * chat folder inside that home. The second replaces `look` with one that fails, to check how
 * system errors become answers.
 */
import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { createComputerFileHost } from './computer-file-host.ts'
import { thisDisk } from './disk/disk.ts'
import { userDataViewRule } from './view-rule.ts'

test('a window gets the files of this computer, completely or in part, but none of the app’s own data', async () => {
  const home = mkdtempSync(path.join(tmpdir(), 'computer-files-'))
  const userDataDir = path.join(home, 'data')
  mkdirSync(path.join(userDataDir, 'keys'), { recursive: true })
  writeFileSync(path.join(userDataDir, 'keys/key.txt'), 'secret')
  writeFileSync(path.join(home, 'a b#?.txt'), 'Leek soup')
  writeFileSync(path.join(home, 'page.html'), '<script>')
  // The name of this link gives nothing away, so only the check of its real path can refuse it.
  symlinkSync(path.join(userDataDir, 'keys/key.txt'), path.join(home, 'harmless.txt'))
  const chat = 'Choir/.tesselwick/chats/tour'
  mkdirSync(path.join(home, chat, 'attachments'), { recursive: true })
  writeFileSync(path.join(home, chat, 'ses_1.jsonl'), '{}')
  writeFileSync(path.join(home, chat, 'attachments/poster.txt'), 'Sing along')
  const handle = createComputerFileHost({
    disk: thisDisk,
    previews: {
      storyboard: ({ hostPath }) => ({ body: `sheet of ${hostPath}` }),
      thumbnail: () => Promise.reject(new Error('No picture')),
    },
    viewRule: () => userDataViewRule({ home, userDataDir }),
  })
  const ask = async (name: string, { method = 'GET', query = '' } = {}) =>
    handle({
      method,
      path: path.join(home, name).slice(1),
      query: new URLSearchParams(query),
      headers: {},
      body: (async function* () {})(),
      signal: new AbortController().signal,
    })

  // The modification time as text is one of the two versions that count as current, so this answer
  // may be cached for good.
  const version = String(statSync(path.join(home, 'a b#?.txt')).mtimeMs)
  const soup = await ask('a b#?.txt', { query: `version=${version}` })
  if (!('read' in soup)) throw new Error('Not served')
  expect(soup).toMatchObject({ size: 9, headers: { 'cache-control': expect.stringContaining('immutable'), 'content-type': 'text/plain' } })
  // The end is exclusive: bytes 5 to 8 of the nine in “Leek soup” are “soup”.
  expect(Buffer.concat(await Array.fromAsync(soup.read(5, 9))).toString()).toBe('soup')
  // The stream doesn't close the file by itself, so whoever takes an answer with `read` has to
  // call `done`.
  soup.done?.()
  // `msg_1` matches no version of the file, so nothing may be cached. As HTML can hold scripts, it
  // is also sandboxed.
  const page = await ask('page.html', { query: 'version=msg_1' })
  expect(page).toMatchObject({ headers: { 'cache-control': 'no-store', 'content-security-policy': 'sandbox' } })
  if ('read' in page) page.done?.()

  const sent = await ask(`${chat}/attachments/poster.txt`)
  expect(sent).toMatchObject({ size: 10 })
  if ('read' in sent) sent.done?.()

  // The storyboard has priority over the thumbnail.
  expect(await ask('page.html', { query: 'thumbnail=64&storyboard=1' })).toEqual({ body: `sheet of ${path.join(home, 'page.html')}` })

  const statusOf = async (...asked: Parameters<typeof ask>) => ((await ask(...asked)) as { status?: number }).status
  expect([await statusOf('data/keys/key.txt'), await statusOf('harmless.txt')]).toEqual([403, 403])
  // In a chat's folder, the attachment above is served, but the record beside it is answered as if
  // it didn't exist.
  expect([await statusOf(`${chat}/ses_1.jsonl`), await statusOf(`${chat}/attachments/../ses_1.jsonl`)]).toEqual([404, 404])
  // PUT is turned down before the path is even considered, though the page exists.
  expect([await statusOf('gone.txt'), await statusOf('data/..'), await statusOf('page.html', { method: 'PUT' })]).toEqual([404, 404, 404])

  // A folder has the status of a missing file, and only the header tells the two apart.
  expect(await ask('Choir')).toEqual({ status: 404, headers: { 'x-tesselwick-refusal': 'folder' } })

  // Opening a pipe would block forever.
  spawnSync('mkfifo', [path.join(home, 'pipe.txt')])
  // The pipe exists but is no regular file, so it is never opened. The second 404 comes from the
  // thumbnail's own error, which is no refusal by the system.
  expect([await statusOf('pipe.txt'), await statusOf('page.html', { query: 'thumbnail=64' })]).toEqual([404, 404])
})

test.each([
  ['EACCES', 403, 'account'],
  ['ENOENT', 404, undefined],
  ['ETIMEDOUT', 404, undefined],
])('a file that the system refuses with %s is distinguished from the app’s own data', async (code, status, refusal) => {
  // Every look at the disk fails with the code, so the file itself doesn't have to exist.
  const disk = { ...thisDisk, look: () => Promise.reject(Object.assign(new Error(code), { code })) as never }
  const handle = createComputerFileHost({ disk, viewRule: () => ({ refused: [], viewable: [], work: [] }) })
  const request = { method: 'GET', path: 'a.txt', query: new URLSearchParams(), headers: {}, body: (async function* () {})() }
  const answer = await handle({ ...request, signal: new AbortController().signal })
  // The app's own data gets a bare 403, so the header is what marks a refusal by the system. Rows
  // without a reason compare only the status.
  expect(answer).toMatchObject({ status, ...(refusal && { headers: { 'x-tesselwick-refusal': refusal } }) })
})
