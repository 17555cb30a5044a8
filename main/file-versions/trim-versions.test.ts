import { mkdirSync, mkdtempSync, readdirSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { freeBytes } from '../base/disks/free-bytes.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../base/workspace-config.ts'
import { trimAllVersions, VERSIONS_FOLDER } from './trim-versions.ts'

test('the large copies of all chats together take no more than what is free on the disk', async () => {
  const workFoldersDir = mkdtempSync(path.join(os.tmpdir(), 'trim-'))
  onTestFinished(() => rmSync(workFoldersDir, { recursive: true }))
  setWorkspaceConfig({ workFoldersDir } as WorkspaceConfig)
  const copiesOf = (chat: string) => path.join(workFoldersDir, chat, VERSIONS_FOLDER, 'film.mov')
  const keep = (chat: string, size: number) => {
    mkdirSync(copiesOf(chat), { recursive: true })
    const copy = path.join(copiesOf(chat), 'v1.mov')
    writeFileSync(copy, '')
    truncateSync(copy, size)
  }
  const free = freeBytes(workFoldersDir) ?? 0
  keep('one', Math.floor(free * 0.7))
  keep('two', Math.floor(free * 0.6))
  keep('three', 1_000_000)
  const kept = () => readdirSync(workFoldersDir).filter((chat) => readdirSync(path.join(workFoldersDir, chat, VERSIONS_FOLDER)).length)
  await trimAllVersions()
  expect(kept()).toEqual(['one', 'three', 'two'])
  const inTwoHours = Date.now() + 2 * 60 * 60_000
  vi.spyOn(Date, 'now').mockReturnValue(inTwoHours)
  await trimAllVersions()
  expect(kept()).toEqual(['three', 'two'])
})
