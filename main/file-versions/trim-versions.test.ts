import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { freeBytes } from '../base/disks/free-bytes.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../base/workspace-config.ts'
import { changesDir } from '../shell/changes/journal.ts'
import { trimAllVersions, VERSIONS_FOLDER } from './trim-versions.ts'

function openWorkspace() {
  const root = mkdtempSync(path.join(os.tmpdir(), 'trim-'))
  onTestFinished(() => rmSync(root, { recursive: true }))
  const folders = { workFoldersDir: path.join(root, 'work'), workspaceMachineDir: path.join(root, 'machine') }
  for (const folder of Object.values(folders)) mkdirSync(folder)
  setWorkspaceConfig({ ...folders, deviceId: 'dev_1' } as WorkspaceConfig)
  return folders
}

test('a copy stays for two weeks, however large it is', async () => {
  const { workFoldersDir } = openWorkspace()
  const copy = path.join(workFoldersDir, 'chat', VERSIONS_FOLDER, 'film.mov/v1.mov')
  mkdirSync(path.dirname(copy), { recursive: true })
  writeFileSync(copy, '')
  truncateSync(copy, Math.floor((freeBytes(workFoldersDir) ?? 0) * 0.7))
  const [now, day] = [Date.now(), 24 * 60 * 60_000]
  for (const [days, isKept] of [[13, true] as const, [15, false] as const]) {
    vi.spyOn(Date, 'now').mockReturnValue(now + days * day)
    await trimAllVersions()
    expect(existsSync(copy)).toBe(isKept)
  }
})

test('after two weeks, what only Undo could need goes', async () => {
  openWorkspace()
  const began = (days: number) => (Date.now() - days * 24 * 60 * 60_000).toString(36)
  const put = (kind: string, journal: string, name: string) => {
    const file = path.join(changesDir(), kind, journal, name)
    mkdirSync(path.dirname(file), { recursive: true })
    writeFileSync(file, name)
    return file
  }
  const [old, recent] = [`ses_1-${began(15)}`, `ses_1-${began(13)}`]
  for (const journal of [old, recent]) for (const kind of ['originals', 'removed']) put(kind, journal, 'other.txt')
  await trimAllVersions()
  const left = readdirSync(changesDir(), { recursive: true, encoding: 'utf8' }).filter((name) => name.endsWith('.txt'))
  expect(left.toSorted()).toEqual([`originals/${recent}/other.txt`, `removed/${recent}/other.txt`].toSorted())
})
