/*
 * Checks that folders and files are opened only at the place their path names, with real links in
 * a temporary folder. Links are refused at the end of a path, in its middle and as the base
 * folder, unless the caller allows where they lead. The last test imitates a disk that ignores
 * case.
 */
import { closeSync, constants, mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import type * as Disk from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { holdWithin, openOwnFile, openOwnFileToRead, writeNewOwnFile } from './held-folder.ts'

let folder: string
const at = (...names: string[]) => path.join(folder, ...names)
beforeEach(() => {
  // The system's temporary folder may itself lie behind a link, and the tests compare `real` with
  // paths built from this one.
  folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'held-')))
  // Vitest runs a function returned from `beforeEach` after the test.
  return () => rmSync(folder, { recursive: true })
})

test('no link below the folder can redirect a read or a write', async () => {
  const [real, link] = [at('real'), at('link')]
  mkdirSync(real)
  writeFileSync(path.join(real, 'a'), 'secret')
  symlinkSync(real, link)
  symlinkSync(path.join(real, 'a'), path.join(real, 'b'))
  // With O_TRUNC, a link that was followed would empty `a`, which the check of its content below
  // would reveal.
  const write = { flags: constants.O_WRONLY | constants.O_CREAT | constants.O_TRUNC, make: true }

  expect(() => holdWithin(folder, link)).toThrow(`ELOOP: ${link} is a symbolic link`)
  expect(() => holdWithin(folder, path.join(real, 'a'))).toThrow(`ENOTDIR: ${path.join(real, 'a')} is not a folder`)
  expect(() => holdWithin(real, folder)).toThrow(`${folder} is not in ${real}`)
  expect(() => holdWithin(folder, at('none'))).toThrow(`ENOENT: no such file or directory, open '${at('none')}'`)
  expect(() => openOwnFile({ file: path.join(link, 'new'), folder, ...write })).toThrow('ELOOP')
  // Here the base folder itself is the link.
  expect(() => openOwnFile({ file: path.join(link, 'new'), folder: link, ...write })).toThrow('ELOOP')
  expect(() => openOwnFile({ file: path.join(real, 'b'), folder, ...write })).toThrow('ELOOP')
  await expect(openOwnFileToRead({ file: path.join(link, 'a'), folder })).rejects.toMatchObject({ code: 'ELOOP' })
  await expect(openOwnFileToRead({ file: path.join(real, 'b'), folder })).rejects.toMatchObject({ code: 'ELOOP' })
  await expect(openOwnFileToRead({ file: real, folder })).rejects.toThrow(`EISDIR: ${real} is not a file`)
  expect(readFileSync(path.join(real, 'a'), 'utf8')).toBe('secret')

  // `make` creates both `x` and `y`. The call returns a bare descriptor, so it has to be closed
  // here.
  closeSync(openOwnFile({ file: path.join(real, 'x', 'y', 'log'), folder: real, ...write }))
  const log = { file: path.join(real, 'x', 'y', 'log'), folder: real }
  expect(readFileSync(log.file, 'utf8')).toBe('')
  // The file exists since the call above, and a new file never takes the place of another.
  expect(() => writeNewOwnFile(log, 'new')).toThrow('EEXIST')
})

test('a link is followed where that is allowed', () => {
  mkdirSync(at('open'))
  mkdirSync(at('closed'))
  symlinkSync(at('open'), at('one'))
  symlinkSync(at('closed'), at('other'))
  // Judges the place a link leads to, not the link's own name.
  const mayLead = (real: string) => real === at('open')
  using held = holdWithin(folder, at('one/new'), { make: true, mayLead })
  // `new` was created behind the allowed link, and `real` gives the path without it.
  expect(held.real).toBe(at('open/new'))
  expect(() => holdWithin(folder, at('other'), { mayLead })).toThrow('ELOOP')
})

test('on a disk that ignores case a folder can be opened by any spelling, but never through a link', async () => {
  mkdirSync(at('Documents/tour'), { recursive: true })
  symlinkSync(at('Documents'), at('link'))
  // Stands in for the disk: a lookup of `documents` finds `Documents`, even where the real disk
  // tells them apart.
  const spelled = (place: string) => place.replace('/documents', '/Documents')
  // The module was already loaded with the real `node:fs`, so only a fresh import gets the
  // replaced one.
  vi.resetModules()
  vi.doMock('node:fs', async (original) => {
    const own = await original<typeof Disk>()
    return {
      ...own,
      lstatSync: (place: string, how: object) => own.lstatSync(spelled(place), how),
      realpathSync: { native: (place: string) => own.realpathSync.native(spelled(place)) },
    }
  })
  // Has to be set before the import below, in case the module looks at the platform while loading.
  const system = vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')
  try {
    const onMac = await import('./held-folder.ts')
    expect(onMac.holdWithin(folder, at('documents/tour')).real).toBe(at('Documents/tour'))
    expect(() => onMac.holdWithin(folder, at('link/tour'))).toThrow('ELOOP')
  } finally {
    // Both replacements would outlast a failed expectation and reach later tests.
    system.mockRestore()
    vi.doUnmock('node:fs')
  }
})
