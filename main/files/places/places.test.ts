import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { expect, test } from 'vitest'
import type { Disk } from '../disk/disk.ts'
import { createHome } from '../folders/folders.fixture.ts'
import { cloudStoragePlaces } from './cloud.ts'
import { unbrowsableMounts } from './drives.ts'
import { inAMoment, UNANSWERED } from './in-a-moment.ts'
import { createComputerPlaces } from './places.ts'
import { createWindowsDriveNames, driveNamesOf, windowsDriveName } from './windows-drives.ts'

const answering =
  (stdout: string): RunProgram =>
  async () => ({ code: 0, signal: null, stdout, stderr: '', timedOut: false, truncated: false })

test('the places are the person’s own folders, if they exist, and the disks', async () => {
  const { at, home, services } = createHome()
  for (const folder of ['Tesselwick', 'Dokumente', 'Downloads', 'Dropbox', '.config']) mkdirSync(at(folder))
  writeFileSync(at('.config/user-dirs.dirs'), '# by the system\nXDG_DOCUMENTS_DIR="$HOME/Dokumente"\nXDG_MUSIC_DIR="$HOME/"\n')
  const { disk, run } = services
  const system = { disk, environment: {}, home, mounts: () => [], outputFolder: () => at('Tesselwick'), platform: 'linux' as const, run }
  const { computerDrives, computerPlaces } = createComputerPlaces(system)
  const { knownFolders, pinned, volumes } = await computerPlaces()
  expect(knownFolders).toEqual([at('Dokumente')])
  expect(pinned.map(({ kind, name, path }) => [kind, name, path])).toEqual([
    ['output', 'Tesselwick', at('Tesselwick')],
    ['home', home.split('/').at(-1), home],
    ['folder', 'Documents', at('Dokumente')],
    ['folder', 'Downloads', at('Downloads')],
  ])
  expect(volumes).toEqual([
    { kind: 'cloud', name: 'Dropbox', path: at('Dropbox') },
    { kind: 'drive', name: 'Root', path: '/' },
  ])
  expect(await computerDrives()).toMatchObject([{ name: 'Root', path: '/', space: { size: expect.any(Number), free: expect.any(Number) } }])
})

test('on a Mac, cloud folders are recognised, even through a link', async () => {
  const { at, home, services } = createHome()
  const storage = (name: string) => at('Library/CloudStorage', name)
  for (const name of ['GoogleDrive-ann@a.org', 'GoogleDrive-ann@b.org', 'Dropbox-Home', '.cache'])
    mkdirSync(storage(name), { recursive: true })
  symlinkSync(storage('Dropbox-Home'), at('Dropbox'))
  expect((await cloudStoragePlaces(home, services)).map(({ name }) => name)).toEqual([
    'Dropbox',
    'Google Drive (ann@a.org)',
    'Google Drive (ann@b.org)',
  ])
  const { disk } = services
  const system = { disk, environment: {}, home, outputFolder: () => undefined, platform: 'darwin' as const, run: answering('') }
  const { volumes } = await createComputerPlaces(system).computerPlaces()
  expect(volumes.filter(({ name }) => name === 'Dropbox')).toEqual([{ kind: 'cloud', name: 'Dropbox', path: storage('Dropbox-Home') }])
})

test('volumes that macOS hides are recognised by their mounts', async () => {
  const mounts = `/dev/disk3s1s1 on / (apfs, sealed, local, read-only, journaled)
/dev/disk3s6 on /System/Volumes/VM (apfs, local, noexec, journaled, noatime, nobrowse)
/dev/disk5s1 on /Volumes/Re covery (1) (apfs, local, nobrowse)
//ann@nas/film on /Volumes/film (smbfs, nodev, nosuid, mounted by ann)`
  expect(await unbrowsableMounts({ run: answering(mounts) })).toEqual(new Set(['/System/Volumes/VM', '/Volumes/Re covery (1)']))
})

test('Windows drives have the same names as in File Explorer', async () => {
  const share = { kind: 'network', label: '', letter: 'Z:', share: '\\\\server\\share\\' } as const
  expect(windowsDriveName(share)).toBe('share (\\\\server) (Z:)')
  expect(windowsDriveName({ kind: 'removable', label: ' ', letter: 'E:' })).toBe('USB Drive (E:)')
  const one = `{"DeviceID":"c:","DriveType":3,"VolumeName":"","ProviderName":null}`
  expect(driveNamesOf(one)).toEqual({ 'C:\\': 'Local Disk (C:)' })
  expect(driveNamesOf(`[${one},{"DeviceID":"\\\\\\\\?\\\\Volume"},{"DeviceID":"E:","DriveType":2,"VolumeName":" Films "}]`)).toEqual({
    'C:\\': 'Local Disk (C:)',
    'E:\\': 'Films (E:)',
  })

  let asked = 0
  let now = 0
  const run: RunProgram = (...args) => {
    asked++
    return answering(one)(...args)
  }
  const namesOf = createWindowsDriveNames(run, () => now)
  expect(await namesOf(['C:\\'])).toEqual({ 'C:\\': 'Local Disk (C:)' })
  await namesOf(['C:\\'])
  expect(asked).toBe(1)
  now = 60_000
  await namesOf(['C:\\'])
  expect(asked).toBe(2)
})

test('a disk that does not answer is listed and only asked once, and those of others are not listed', async () => {
  let looks = 0
  const look = () => {
    looks++
    return new Promise<string>(() => {})
  }
  const underWay = new Map()
  expect([await inAMoment('/dead', look, underWay, 10), await inAMoment('/dead', look, underWay, 10), looks]).toEqual([
    UNANSWERED,
    UNANSWERED,
    1,
  ])
  const { services } = createHome()
  const disk: Disk = {
    ...services.disk,
    look: ((name: string, input: { at?: string }) => {
      if (input.at === '/media/ann/nas') return new Promise(() => {})
      if (input.at === '/media/bob/stick') return Promise.reject(new Error('closed'))
      return Promise.resolve(name === 'lines' || name === 'names' ? [] : { kind: 'folder' })
    }) as never,
  }
  const mounts = () =>
    ['/home/ann/Server', '/media/ann/nas', '/media/bob/stick'].map((at) => ({ at, disk: '0:50', source: at, type: 'cifs' }))
  const { run } = services
  const system = { disk, environment: {}, home: '/home/ann', mounts, outputFolder: () => undefined, platform: 'linux' as const, run }
  expect((await createComputerPlaces(system).computerPlaces()).volumes.filter(({ kind }) => kind === 'drive')).toEqual([
    { kind: 'drive', name: 'Root', path: '/' },
    { kind: 'drive', name: 'Server', path: '/home/ann/Server' },
    { kind: 'drive', name: 'nas', path: '/media/ann/nas' },
  ])
})
