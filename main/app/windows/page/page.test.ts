import { mkdtempSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createMemoryDesktop } from '@tesselwick/desktop/memory/memory-desktop.ts'
import { fail, ok } from '@tesselwick/shared/result.ts'
import { expect, test } from 'vitest'
import type { OperatingSystem } from '../../../../src/shared/os-conventions.ts'
import { createOpenExternal } from './open-external.ts'
import { saveMedia } from './save-media.ts'
import { startsProgram } from './starts-program.ts'
import { askMacRegion, systemRegion } from './system-region.ts'
import { windowActionOf } from './window-action.ts'

const SECRET = 'secret-words'

test.each<[address: string, opened?: string, warning?: string]>([
  ['https://a.test/?q=secret-words', 'https://a.test/?q=secret-words'],
  ['HTTPS://A.test/', 'https://a.test/'],
  ['mailto:me@a.test', 'mailto:me@a.test'],
  [`file:///etc/${SECRET}`, undefined, 'Blocked unsafe protocol file:'],
  [`javascript:${SECRET}`, undefined, 'Blocked unsafe protocol javascript:'],
  [`ms-msdt:/id ${SECRET}`, undefined, 'Blocked unsafe protocol ms-msdt:'],
  [`ftp://me:${SECRET}@files.test/${SECRET}`, undefined, 'Blocked unsafe protocol ftp://files.test'],
  [`C:\\${SECRET}.exe`, undefined, 'Blocked unsafe protocol c:'],
  [SECRET, undefined, 'Invalid URL format'],
])('%s leaves the app as %s', async (address, opened, warning) => {
  const { system } = createMemoryDesktop().capabilities
  const records: unknown[] = []
  const openExternal = createOpenExternal({
    system: () => system,
    logger: { warn: (...data) => void records.push(...data) },
    capture: (error) => void records.push(error),
  })
  expect(await openExternal(address)).toBe(opened !== undefined)
  expect(system.done).toEqual(opened === undefined ? [] : [{ what: 'openAddress', with: opened }])
  expect([records[0], records.length]).toEqual([warning, warning === undefined ? 0 : 2])
  expect(records.map(String).join()).not.toContain(SECRET)
})

test('an address that the system cannot open is an error, which does not repeat the address', async () => {
  const { system } = createMemoryDesktop().capabilities
  system.answers.failure = `No application knows how to open URL https://a.test/?state=${SECRET} (-10814).`
  const openExternal = createOpenExternal({ system: () => system, logger: { warn() {} }, capture: () => {} })
  await expect(openExternal(`https://a.test/?state=${SECRET}`)).rejects.toThrow('how to open URL https://a.test (-10814).')
})

test.each([
  [
    { kind: 'error', message: 'Not saved.', at: 'now' },
    { kind: 'error', message: 'Not saved.' },
  ],
  [
    { kind: 'folder', path: '/a' },
    { kind: 'folder', path: '/a' },
  ],
  [{ kind: 'trash', paths: ['/a'] }, undefined],
  [{ kind: 'chat' }, undefined],
  [null, undefined],
])('a window’s report %o is read as %o', (sent, taken) => {
  expect(windowActionOf(sent)).toEqual(taken)
})

test.each([
  [{ LANG: 'en_US.UTF-8', LC_TIME: 'de_DE.UTF-8' }, 'DE'],
  [{ LC_ALL: 'pt_BR', LC_TIME: 'de_DE' }, 'BR'],
])('the region of %o is %s', (environment, region) => {
  expect(systemRegion(environment)).toBe(region)
  expect(systemRegion(environment, 'CH')).toBe('CH')
})

test.each([
  ['en_DE\n', 'DE'],
  ['en_US@rg=chzzzz\n', 'CH'],
  ['de_DE@calendar=gregorian;rg=atzzzz\n', 'AT'],
  ['zh-Hans_SG\n', 'SG'],
  ['The domain/default pair of (kCFPreferencesAnyApplication, AppleLocale) does not exist\n', undefined],
])('a Mac that answers %j is set to %s', async (stdout, region) => {
  let kept: string | undefined
  await askMacRegion({
    platform: 'darwin',
    run: async () => ({ code: 0, signal: null, stdout, stderr: '', timedOut: false, truncated: false }),
    kept: { set: (told) => (kept = told) },
  })
  expect(kept).toBe(region)
})

test.each([
  ['tour.png', 'image/png', 'tour.png'],
  // A document's preview.
  ['Report.pdf', 'image/png', 'Report.png'],
  ['', 'image/svg+xml;charset=utf-8', 'Picture.svg'],
  ['', 'video/mp4', 'Video.mp4'],
])('what a page shows as "%s" of the kind %s is saved where the person chooses, with the name %s', async (fileName, type, offered) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'media-'))
  const media = new Blob(['drawn'], { type })
  const chosen = path.join(folder, 'chosen')
  const asked: unknown[] = []
  const save = (answer: string | undefined | Error) =>
    saveMedia(
      { fileName, media },
      {
        folder: async () => path.join(folder, 'Downloads'),
        system: {
          chooseSavePath: async (options) => {
            asked.push(options)
            return answer instanceof Error ? fail(answer) : ok(answer)
          },
        },
      },
    )
  expect([await save(undefined), await save(chosen), await save(new Error('No dialogs'))]).toEqual(['canceled', 'saved', 'in-downloads'])
  expect(asked).toEqual(Array(3).fill({ fileName: offered }))
  expect(readFileSync(chosen, 'utf8')).toBe('drawn')
  expect(readdirSync(path.join(folder, 'Downloads'))).toEqual([offered])
})

test('a file that the system would run is distinguished from one that it would show, whatever name a link gives it', async () => {
  const at = (name: string) => path.join(folder, name)
  const folder = mkdtempSync(path.join(tmpdir(), 'programs-'))
  writeFileSync(at('run'), '', { mode: 0o755 })
  writeFileSync(at('Makefile'), '', { mode: 0o644 })
  writeFileSync(at('x.desktop'), '')
  symlinkSync(at('x.desktop'), at('plan.pdf'))
  const named = ['/a/setup.exe', '/a/run.command', 'C:\\a\\notes.js. ', '/a/Tool.app/', '/a/exe', '/a/b.exe/plan.pdf']
  const runs = async (os: OperatingSystem) => {
    const found = await Promise.all(
      [...named, ...readdirSync(folder).map(at)].map(async (file) => ((await startsProgram(file, os)) ? file : [])),
    )
    return found.flat()
  }
  expect(await runs('windows')).toEqual([named[0], named[2]])
  expect(await runs('mac')).toEqual([named[1], named[3], at('run')])
  expect(await runs('linux')).toEqual([named[0], at('plan.pdf'), at('x.desktop')])
})

test('on Linux, where desktops choose the app by a file’s content, a program is recognized under any name', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'contents-'))
  const zip = (name: string, extra: string) =>
    `PK\x03\x04${'\0'.repeat(22)}${String.fromCharCode(name.length)}\0${String.fromCharCode(extra.length)}\0${name}${extra}`
  const contents = {
    'archive.pdf': zip('META-INF/', '\xfe\xca\0\0'),
    'letter.pdf': 'L\0\0\0\x01\x14\x02\0\0\0\0\0\xc0',
    Invoice: 'MZ\x90\0\x03\0',
    Photos: '\x7fELF\x02\x01',
    'MZ Berlin.txt': 'MZ Berlin, Tuesday\n',
    'budget.xlsx': zip('[Content_Types].xml', ''),
    'plan.pdf': '%PDF-1.7\n',
    empty: '',
  }
  const found = Object.entries(contents).map(async ([name, content]) => {
    const file = path.join(folder, name)
    writeFileSync(file, content, 'latin1')
    return (await startsProgram(file, 'linux')) ? name : []
  })
  expect((await Promise.all(found)).flat()).toEqual(['archive.pdf', 'letter.pdf', 'Invoice', 'Photos'])
})
