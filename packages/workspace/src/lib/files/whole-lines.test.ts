/*
 * Checks that reads held up by files still to be downloaded don't block one whose bytes are here.
 */
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { withHandle } from './whole-lines.ts'

vi.mock('./found-files.ts', () => ({ canKeepByName: () => true, keptByNameOnly: ({ size }: { size: number }) => size === 0 }))

test('however many files are still to be downloaded, the existing ones are read', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'files-'))
  const file = (name: string, words: string) => {
    writeFileSync(path.join(folder, name), words)
    return path.join(folder, name)
  }
  const download = Promise.withResolvers<void>()
  // One read holds the single download place until `download` resolves; the other three queue.
  // Four exceeds both gates' places together (1 + 2), so a shared limit would hang the next read.
  const away = ['a', 'b', 'c', 'd'].map((name) => withHandle(file(name, ''), {}, () => download.promise))
  expect(await withHandle(file('here', 'words'), {}, (handle) => handle.readFile('utf8'))).toBe('words')
  download.resolve()
  await Promise.all(away)
})
