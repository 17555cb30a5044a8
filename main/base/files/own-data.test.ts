/*
 * Tries the app's file calls on a real disk, under a configuration that names only a few folders.
 * In the app's closed folders they use the plain path; in the chat folder, where agents write, the
 * folder around a path is held and links are refused. Plain `node:fs` lays out the links and their
 * targets, and looks at them afterwards.
 */
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { onTestFinished, test, expect } from 'vitest'
import { setWorkspaceConfig, type WorkspaceConfig } from '../workspace-config.ts'
import * as own from './own-data.ts'

/** A folder with a workspace, outside the temporary folders. */
function openWorkspace() {
  const root = realpathSync(mkdtempSync(path.join(os.tmpdir(), 'own-data-')))
  const at = (...names: string[]) => path.join(root, ...names)
  const machine = at('config/machines/one')
  setWorkspaceConfig({ rootDir: at('Tesselwick'), userDataDir: at('config'), workspaceMachineDir: machine } as WorkspaceConfig)
  onTestFinished(() => setWorkspaceConfig(undefined))
  for (const folder of [path.join(machine, 'temp/chat'), at('Tesselwick/.tesselwick')]) mkdirSync(folder, { recursive: true })
  return { at, machine }
}

test('only the app’s own folders can be used', async () => {
  const { at, machine } = openWorkspace()
  for (const file of [at('config/a'), at('Tesselwick/.tesselwick/a'), path.join(machine, 'temp/chat/a')]) {
    await own.writeFile(file, 'own')
    // `a` appends where the default `w` would empty the file first, so `own` and `!` add up to
    // `own!`.
    own.writeFileSync(file, '!', { flag: 'a' })
    expect([await own.readFile(file, 'utf8'), own.readFileSync(file).toString()]).toEqual(['own!', 'own!'])
    expect(own.readdirSync(path.dirname(file))).toContain('a')
    own.renameSync(file, `${file}b`)
    await own.rm(`${file}b`)
    expect(own.readdirSync(path.dirname(file))).not.toContain('ab')
  }
  // This file needn't exist: its path is refused before any call gets to it.
  const persons = path.join(os.homedir(), 'persons.txt')
  await expect(own.readFile(persons)).rejects.toThrow('is not in the app')
  for (const use of [own.readFileSync, own.readdirSync, own.rmSync, own.mkdirSync, own.openSync])
    expect(() => use(persons)).toThrow('is not in the app')
  expect(() => own.renameSync(at('config/a'), persons)).toThrow('is not in the app')
})

test('where agents write, no link is followed', async () => {
  const { at, machine } = openWorkspace()
  const [chat, closed] = [path.join(machine, 'temp/chat'), at('closed')]
  mkdirSync(closed)
  writeFileSync(path.join(closed, 'key'), 'SECRET')
  symlinkSync(closed, path.join(chat, 'link'))
  symlinkSync(path.join(closed, 'key'), path.join(chat, 'key'))
  // The first path has a link in its middle, which is refused when the folder is held. The second
  // is itself a link, which the no-follow flag refuses at opening.
  for (const file of [path.join(chat, 'link/key'), path.join(chat, 'key')]) {
    await expect(own.readFile(file)).rejects.toThrow(/ELOOP/)
    expect(() => own.writeFileSync(file, 'other')).toThrow(/ELOOP/)
  }
  expect(() => own.readdirSync(path.join(chat, 'link'))).toThrow(/ELOOP/)
  expect(() => own.mkdirSync(path.join(chat, 'link/new/folder'), { recursive: true })).toThrow(/ELOOP/)
  // This removes the link alone; the key behind it must still be there, with its old content.
  own.rmSync(path.join(chat, 'link'), { force: true, recursive: true })
  expect(readFileSync(path.join(closed, 'key'), 'utf8')).toBe('SECRET')
})

test('folders are made with all that is missing above them, and removed with all that is in them', async () => {
  const { machine } = openWorkspace()
  const made = path.join(machine, 'tools/chat/caches/deep')
  own.mkdirSync(made, { mode: 0o700, recursive: true })
  own.mkdirSync(made, { recursive: true })
  expect(() => own.mkdirSync(made)).toThrow(/EEXIST/)
  const temporary = await own.mkdtemp(path.join(made, 'for-'))
  expect([path.dirname(temporary), path.basename(temporary)]).toEqual([made, expect.stringMatching(/^for-\w{6}$/)])
  // With the slash at the end, the added `_` is a name of its own. It is cut off again before the
  // call, so the new folder lies inside `temporary` and has only random characters as its name.
  expect(path.dirname(own.mkdtempSync(`${temporary}/`))).toBe(temporary)
  own.writeFileSync(path.join(temporary, 'a'), '')
  // Without write permission on the folder, an ordinary account can't take `a` out of it, so the
  // removal has more to do than delete entries.
  chmodSync(temporary, 0o500)
  await own.rm(path.join(machine, 'tools/chat'), { force: true, recursive: true })
  expect(own.readdirSync(path.join(machine, 'tools'))).toEqual([])
  // The folder around it is gone as well. With `force`, `unlessMissing` lets that ENOENT pass.
  await own.rm(path.join(made, 'a'), { force: true })
  own.rmSync(path.join(made, 'a'), { force: true })
})
