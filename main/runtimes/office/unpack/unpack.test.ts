import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { expect, onTestFinished, test } from 'vitest'
import { arMembers } from './debian-packages.ts'
import { macSignatureProblem, unpackDmg } from './disk-image.ts'
import { findSoffice } from '../install.ts'
import { peMachine, settleMsiImage, unpackMsi } from './windows-package.ts'

/**
 * Must be called while a test runs, since the cleanup is tied to that test. `at()` without names
 * is the folder itself.
 */
function openFolder() {
  const root = mkdtempSync(path.join(os.tmpdir(), 'unpack-'))
  onTestFinished(() => rmSync(root, { recursive: true }))
  const at = (...names: string[]) => path.join(root, ...names)
  const write = (name: string, content: string | Buffer = '') => {
    mkdirSync(path.dirname(at(name)), { recursive: true })
    writeFileSync(at(name), content)
    return at(name)
  }
  return { at, root, write }
}

const X64 = 0x8664
const ARM64 = 0xaa64

/**
 * The least that `peMachine` accepts: "MZ", the signature's offset at byte 60, and the processor
 * type right after the four signature bytes. With the default, that is byte 132 of 192.
 */
function executable(machine: number, signatureAt = 128): Buffer {
  const bytes = Buffer.alloc(signatureAt + 64)
  bytes.write('MZ')
  bytes.writeUInt32LE(signatureAt, 60)
  bytes.write('PE\0\0', signatureAt, 'latin1')
  bytes.writeUInt16LE(machine, signatureAt + 4)
  return bytes
}

test('a Windows image gets its fonts and the runtime libraries for its own processor, and nothing is overwritten', async () => {
  const { at, write } = openFolder()
  write('program/soffice.exe', executable(X64))
  write('program/there.dll', 'own')
  // The fonts are only moved if `share` exists.
  write('share/readme')
  write('Fonts/Carlito.ttf')
  write('System64/there.dll', executable(X64))
  write('System64/MSVCP140.DLL', executable(X64))
  write('System64/arm.dll', executable(ARM64))
  write('System64/notes.txt')
  write('office.msi')
  await settleMsiImage(at(), 'office.msi')
  expect(readdirSync(at('program')).toSorted()).toEqual(['MSVCP140.DLL', 'soffice.exe', 'there.dll'])
  expect([readdirSync(at('share/fonts/truetype')), existsSync(at('Fonts')), existsSync(at('office.msi'))]).toEqual([
    ['Carlito.ttf'],
    false,
    false,
  ])
  // The fonts folder now exists in `share`, so a second run must leave the new `Fonts` alone. It
  // must also cope with the package being gone already.
  write('Fonts/Other.ttf')
  await settleMsiImage(at(), 'office.msi')
  expect(readdirSync(at('Fonts'))).toEqual(['Other.ttf'])
  // Only the first 4096 bytes are read, so a signature at 5000 is out of reach.
  expect([
    await peMachine(write('far.exe', executable(X64, 5000))),
    await peMachine(at('none')),
    await peMachine(write('short', 'MZ')),
  ]).toEqual([undefined, undefined, undefined])
})

test('the systems’ tools are called correctly, and their errors are reported', async () => {
  const { at, write } = openFolder()
  const asked: string[][] = []
  const answering =
    (code: number, stdout = '', act: (program: string, args: string[]) => void = () => {}): RunProgram =>
    async (program, args) => {
      asked.push([path.basename(program), ...args])
      act(program, args)
      return { code, signal: null, stderr: '', stdout, timedOut: false, truncated: false }
    }
  await expect(unpackMsi('C:\\a b.msi', at('image'), answering(1603, 'no room \n'))).rejects.toThrow('msiexec /a exited 1603: no room')
  expect(asked).toEqual([['msiexec', '/a', '"C:\\a b.msi"', '/qn', '/norestart', `TARGETDIR="${at('image')}"`]])

  // Both halves record into the same list.
  asked.length = 0
  const mount = (_: string, args: string[]) => {
    // The mount point is the last argument but one, before the image.
    const volume = args[0] === 'attach' ? args.at(-2) : undefined
    if (volume) ['.fseventsd', 'LibreOffice.app'].forEach((name) => mkdirSync(path.join(volume, name)))
  }
  await unpackDmg('office.dmg', at('mac'), answering(0, '', mount))
  expect(asked.map(([program, ...args]) => [program, args.at(program === 'ditto' ? -1 : 0)])).toEqual([
    ['hdiutil', 'attach'],
    ['ditto', at('mac/LibreOffice')],
    ['hdiutil', 'detach'],
  ])
  await expect(unpackDmg('office.dmg', at('mac'), answering(0))).rejects.toThrow('the disk image has no app in it')
  expect([await macSignatureProblem('a', answering(0)), await macSignatureProblem('a', answering(1))]).toEqual([
    undefined,
    'codesign refused the app',
  ])

  // The first fits Linux too but lies one folder deeper than the second. The third is the least
  // deep, but the name must end at `soffice`.
  for (const name of ['deep/er/program/soffice', 'opt/program/soffice', 'program/soffice.bin', 'x/Contents/MacOS/soffice']) write(name)
  expect([await findSoffice(at(), 'linux'), await findSoffice(at(), 'darwin'), await findSoffice(at(), 'win32')]).toEqual([
    'opt/program/soffice',
    'x/Contents/MacOS/soffice',
    undefined,
  ])
})

test('a damaged package is refused', () => {
  const header = (size: string) => `${'name/'.padEnd(48)}${size.padEnd(10)}\`\n`
  const members = (text: string) => arMembers(Buffer.from(text, 'latin1'))
  // Data of odd size is padded by one byte: 68 + 3 + 1 puts the next header at 72 and its data at
  // 132. An empty size counts as 0, and a header cut short ends the list.
  expect(members(`!<arch>\n${header('3')}abc\n${header('')}${header('9').slice(0, 40)}`)).toEqual([
    { name: 'name', offset: 68, size: 3 },
    { name: 'name', offset: 132, size: 0 },
  ])
  expect(() => members('PK')).toThrow('not an ar archive')
  // A size of -60 would lead from offset 68 back to the header at 8.
  for (const size of ['x', '-60']) expect(() => members(`!<arch>\n${header(size)}`)).toThrow('damaged ar header')
})
