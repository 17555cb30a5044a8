/*
 * Runs the renaming of chats on real files made from old records, with a made-up key in the
 * opening message and in the folder names. One temporary workspace goes through three launches in
 * order, and each builds on what the last one left on disk. The first launch renames, the second
 * gets a hand-written mark of a started rename, and the third finds the mark that the work is
 * done.
 */
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { nameChatsWithoutKeys } from './chat-names.ts'
import { oldFiles } from './old-files.fixture.ts'

const DEVICE = 'dev_01JZZZZZZZZZZZZZZZZZZZZZZZ'
const OTHER = 'dev_01JYYYYYYYYYYYYYYYYYYYYYYY'
const KEY = 'a1B2c3D4e5F6g7H8'
/**
 * Names hold the key in lower case while the message has it in mixed case, so a match depends on
 * ignoring case.
 */
const named = (end: string) => `2026-03-01-use-api-key-${KEY.toLowerCase()}-for-maps-${end}`
const CLEAN = '2026-03-01-use-api-key-xxxxxxxxxxxxxxxx-for-maps-one123'

test('a chat that an earlier version named by a key gets another name, and everything on this computer uses it', async () => {
  const log = (chat: string) =>
    `${JSON.stringify({ t: 'session', chat, startedAs: `Use api_key=${KEY} for maps` })}\n{"text":"in /work/${chat}/map.png"}\n`
  // `plain` has a word of letters and digits too, so its log is opened, but the expected result is
  // that nothing in “Fix 3f2a9c1b7e” counts as a secret.
  const [one, shared, plain] = [named('one123'), named('two123'), '2026-03-01-fix-3f2a9c1b7e-abc123']
  const chats = '.tesselwick/chats'
  const { at, given } = oldFiles(
    {
      [`${chats}/${one}/ses_1.${DEVICE}.jsonl`]: log(one),
      [`${chats}/${shared}/ses_1.${DEVICE}.jsonl`]: log(shared),
      [`${chats}/${shared}/marks.${OTHER}.jsonl`]: '',
      [`${chats}/${plain}/ses_1.${DEVICE}.jsonl`]: `${JSON.stringify({ t: 'session', startedAs: 'Fix 3f2a9c1b7e' })}\n`,
      [`.tesselwick/devices/${DEVICE}/activity/2026-03.jsonl`]: `{"chat":"${one}"}\n`,
    },
    { deviceId: DEVICE },
  )
  const work = path.join(given.workFoldersDir, one)
  mkdirSync(path.join(work, '.venv/bin'), { recursive: true })
  writeFileSync(path.join(work, '.venv/bin/pip'), `#!${work}/.venv/bin/python\n`, { mode: 0o755 })
  writeFileSync(path.join(given.machineDir, 'permissions.json'), JSON.stringify({ chats: { [one]: {} } }))
  writeFileSync(path.join(given.machineDir, 'workspace.db'), 'made from the workspace')

  await nameChatsWithoutKeys(given)
  expect([one, shared, plain, CLEAN].map((name) => existsSync(at(`${chats}/${name}`)))).toEqual([false, true, true, true])
  const texts = [
    at(`${chats}/${CLEAN}/ses_1.${DEVICE}.jsonl`),
    at(`.tesselwick/devices/${DEVICE}/activity/2026-03.jsonl`),
    path.join(given.machineDir, 'permissions.json'),
    path.join(given.workFoldersDir, CLEAN, '.venv/bin/pip'),
  ].map((file) => readFileSync(file, 'utf8'))
  expect(texts.filter((text) => !text.includes(CLEAN) || text.includes(one))).toEqual([])
  // The file is replaced rather than edited, so its mode must be carried over, or pip could no
  // longer be run.
  expect(statSync(path.join(given.workFoldersDir, CLEAN, '.venv/bin/pip')).mode & 0o777).toBe(0o755)
  expect(existsSync(path.join(given.machineDir, 'workspace.db'))).toBe(false)

  // A launch was killed after it had renamed the folder. The next one updates the references to it.
  const told = at(`.tesselwick/devices/${DEVICE}/activity/2026-03.jsonl`)
  writeFileSync(told, `{"chat":"${one}"}\n`)
  // Without `areChatsNamed` in the record, the launch doesn't return early and takes up the listed
  // rename, although the old folder is gone.
  writeFileSync(path.join(given.machineDir, 'cleaned-records.json'), JSON.stringify({ renaming: [{ from: one, to: CLEAN }] }))
  await nameChatsWithoutKeys(given)
  expect(readFileSync(told, 'utf8')).toContain(CLEAN)
  // Chats that get a name from now on keep it.
  mkdirSync(at(`${chats}/${one}`))
  await nameChatsWithoutKeys(given)
  expect(existsSync(at(`${chats}/${one}`))).toBe(true)
})
