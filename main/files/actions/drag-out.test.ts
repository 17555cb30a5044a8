/*
 * Checks what a drag carries out of a window, and which files a page is handed at the press before
 * it. `dragsWith` registers the handlers on a small bridge that keeps them, so a test calls `drag`
 * and `press` as a window would. The files are real, except in the last test, whose disk never
 * answers.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createSystem } from '@tesselwick/desktop/system/create-system.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { afterAll, expect, test, vi } from 'vitest'
import { runProgram } from '../../base/run-program.ts'
import { createDisk, type Disk } from '../disk/disk.ts'
import { registerFileDragHandler } from './drag-out.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'drag-out-'))
const at = (name: string) => path.join(folder, name)
const thisDisk = createDisk()
afterAll(() => {
  thisDisk.end()
  rmSync(folder, { recursive: true })
})

function dragsWith(disk: Disk, lookMs = 20_000) {
  const services = { run: runProgram, appName: 'Tesselwick', logger: silentLogger, screens: async () => [] }
  const system = createSystem(services, { platform: 'darwin' })
  const handFiles = vi.fn<(key: number, paths: string[]) => Promise<void>>()
  // Both are replaced during the registration below, so they can be returned only after it.
  let drag: (value: unknown) => unknown = () => {}
  let press: (value: unknown) => unknown = () => {}
  registerFileDragHandler(
    { answerSync: (_, handler) => (drag = handler), hear: (_, handler) => (press = (value) => handler(value, { window: { handFiles } })) },
    {
      disk,
      desktop: () => ({ capabilities: { system } }),
      lookMs,
      // Gives back even the path of a missing file, so it is the look at the disk that leaves out
      // `gone.txt`.
      pathForOthers: async (file) => file,
      viewRule: () => ({ refused: [at('own')], viewable: [], work: [] }),
    },
  )
  return { drag, handFiles, press }
}

test('a drag names the files that still exist, and offers a copy of a single file', async () => {
  const { drag } = dragsWith(thisDisk)
  for (const name of ['a b.txt', 'c.txt']) writeFileSync(at(name), '')
  mkdirSync(at('folder'), { recursive: true })
  expect(await drag([at('gone.txt'), at('c.txt'), at('folder')])).toEqual({ 'text/plain': `${at('c.txt')}\n${at('folder')}` })
  expect(await drag([at('gone.txt'), at('a b.txt')])).toEqual({
    'text/plain': at('a b.txt'),
    DownloadURL: 'application/octet-stream:a b.txt:',
  })
  expect(await drag([at('folder')])).toEqual({ 'text/plain': at('folder') })
  // What isn't a list of strings counts as an empty list, and gives an empty answer instead of an
  // error.
  for (const nothing of [[at('gone.txt')], [], 'a', [1]]) expect(await drag(nothing)).toEqual({})
})

test('a page gets its files before their drag begins, and none of the app’s own', async () => {
  const { handFiles, press } = dragsWith(thisDisk)
  mkdirSync(at('own/keys'), { recursive: true })
  symlinkSync(at('own/keys'), at('way'))
  writeFileSync(at('d.txt'), '')
  // `way` has a harmless name, but its real path is in `own`. With nothing left to hand over,
  // `handFiles` isn't called, so the only call expected below has key 2.
  await press({ key: 1, files: [at('own/keys'), at('way'), at('gone.txt')] })
  await press({ key: 2, files: [at('d.txt'), at('own/keys'), folder] })
  expect(handFiles.mock.calls).toEqual([[2, [at('d.txt'), folder]]])
})

test('a disk that does not answer delays no drag, and is not asked again', async () => {
  const end = vi.fn<() => void>()
  const look = (async (...[, , , signal]: Parameters<Disk['look']>) =>
    new Promise((_, reject) => {
      signal?.addEventListener('abort', end)
      signal?.addEventListener('abort', reject)
    })) as Disk['look']
  const { drag } = dragsWith({ look, end }, 50)
  // After 50 ms the signal aborts the look. The path then counts as `other` rather than `gone`, so
  // it stays in the drag, but without a `DownloadURL`.
  expect(await drag(['/network/a.txt'])).toEqual({ 'text/plain': '/network/a.txt' })
  expect(end).toHaveBeenCalledOnce()
})
