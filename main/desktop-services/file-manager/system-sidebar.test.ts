/*
 * Checks how the sidebar of the system's file manager is carried over into the stored
 * `sidebarPlaces`. `computer` makes a temporary home with real folders, a link, a plain file and
 * preferences, while programs return recorded answers. The Linux tests write the bookmark files
 * that the code looks for in that home; the macOS and Windows tests supply the JSON that a script
 * would print. Results are read back through `told`.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { Script } from 'node:vm'
import type { RunOutcome } from '@tesselwick/shared/program-runner.ts'
import { expect, onTestFinished, test } from 'vitest'
import { machinePreferencesIn } from '../../base/preferences.ts'
import { createDisk } from '../../files/disk/disk.ts'
import { adoptSystemSidebarOnce } from './adopt-system-sidebar.ts'

const OWN_FOLDERS = ['Documents', 'Music']

/** A computer with some folders, whose file manager returns a recorded sidebar. */
function computer(platform: NodeJS.Platform, answer: (at: (name: string) => string) => Partial<RunOutcome> = () => ({ code: 1 })) {
  // The temporary folder can lie behind a link, as on macOS. Resolving it first keeps the paths
  // comparable with those that come back resolved.
  const home = realpathSync(mkdtempSync(path.join(tmpdir(), 'sidebar-')))
  const disk = createDisk()
  onTestFinished(() => {
    disk.end()
    rmSync(home, { recursive: true, force: true })
  })
  const at = (name: string) => path.join(home, name)
  const write = (name: string, text: string) => {
    mkdirSync(path.dirname(at(name)), { recursive: true })
    writeFileSync(at(name), text)
  }
  for (const name of [...OWN_FOLDERS, 'Choir music', 'Tour']) mkdirSync(at(name))
  // A link to a folder counts as a folder and keeps its own name: the first test expects `Trip`,
  // not `Tour`.
  symlinkSync('Tour', at('Trip'))
  writeFileSync(at('notes.txt'), '')
  const preferences = machinePreferencesIn(at('data'))
  const places = [
    { kind: 'home' as const, name: 'Home', path: home },
    ...OWN_FOLDERS.map((name) => ({ kind: 'folder' as const, name, path: at(name) })),
  ]
  const scripts: string[] = []
  const adopt = () =>
    adoptSystemSidebarOnce({
      platform,
      home,
      disk,
      preferences,
      computerPlaces: async () => ({ pinned: [{ kind: 'output', name: 'Tesselwick', path: at('Tesselwick') }, ...places] }),
      async run(_, args) {
        // The script is the last argument for both `osascript` and PowerShell.
        scripts.push(args.at(-1)!)
        return { code: 0, signal: null, stdout: '', stderr: '', timedOut: false, truncated: false, ...answer(at) }
      },
    })
  /** The places that Files got, relative to the home folder. */
  const told = () => {
    const { order, pinned, unpinned } = preferences.get('sidebarPlaces') ?? { pinned: [], unpinned: [], order: [] }
    // The home folder itself becomes an empty string here.
    const names = (paths: string[]) => paths.map((one) => path.relative(home, one))
    return { pinned: names(pinned), unpinned: names(unpinned), order: names(order) }
  }
  return { adopt, at, preferences, scripts, told, write }
}

test('on Linux, folders pinned in the file manager are listed once, below the person’s standard folders', async () => {
  const { adopt, at, preferences, told, write } = computer('linux')
  await adopt()
  // Without any bookmarks nothing is stored and the adoption isn't marked as done, so the next
  // call still looks.
  expect([preferences.get('sidebarPlaces'), preferences.get('systemSidebarAdopted')]).toEqual([undefined, false])

  // The label after the first space is dropped and `%20` is decoded. `Gone` doesn't exist and
  // `notes.txt` is no folder, so neither is expected in the result, nor is the `sftp` address.
  const lines = ['Trip For the choir', 'Gone', 'notes.txt', 'Documents', 'Choir%20music'].map((line) => `file://${at(line)}`)
  write('.config/gtk-3.0/bookmarks', [...lines, 'sftp://host/music Server', ''].join('\n'))
  await adopt()
  expect(told()).toEqual({ pinned: ['Trip', 'Documents', 'Choir music'], unpinned: [], order: [] })

  // Stands for a person who unpins everything. The bookmarks file is still there, but a finished
  // adoption must not bring its folders back.
  preferences.set('sidebarPlaces', { pinned: [], unpinned: [], order: [] })
  await adopt()
  expect(told().pinned).toEqual([])
})

test('KDE’s places are imported without the built-in ones', async () => {
  // This home has no GTK bookmarks, which is what makes the code turn to KDE's file.
  const { adopt, at, told, write } = computer('linux')
  const place = (name: string, facts = '') =>
    `<bookmark href="file://${at(name)}"><title>${name}</title><info><metadata>${facts}</metadata></info></bookmark>`
  const places = [place('Choir%20music', '<isSystemItem>true</isSystemItem>'), place('Tour'), '<bookmark href="trash:/"></bookmark>']
  write('.local/share/user-places.xbel', `<?xml version="1.0"?><xbel>${places.join('\n')}</xbel>`)
  await adopt()
  expect(told()).toEqual({ pinned: ['Tour'], unpinned: [], order: [] })
})

test.each(['darwin', 'win32'] as const)(
  'on %s, Files shows the system’s folders in its order, and those pinned in Files',
  async (platform) => {
    // These paths start with a slash even for `win32`, which `path.win32.isAbsolute` accepts, so
    // the Windows filter lets them through.
    const { adopt, at, preferences, told } = computer(platform, (of) => ({
      stdout: JSON.stringify(['Tour', 'music', 'Documents', 'Gone', 'notes.txt'].map(of)),
    }))
    // This disk distinguishes the two spellings, but the other system's disk doesn't.
    mkdirSync(at('music'))
    preferences.set('sidebarPlaces', { pinned: [at('Choir music')], unpinned: [at('Documents')], order: [] })
    await adopt()
    const listed = ['Tour', 'Music', 'Documents']
    // `music` takes the spelling of the standard folder. `Documents` was unpinned in Files but
    // returns because the system lists it, while the home folder isn't listed and becomes
    // unpinned, shown as `''`. `Choir music`, pinned only in Files, comes last and has no part in
    // the order.
    expect(told()).toEqual({ pinned: [...listed, 'Choir music'], unpinned: [''], order: listed })
  },
)

test('if the file manager cannot be read, the next start tries again', async () => {
  const { adopt, preferences, scripts } = computer('darwin', () => ({ code: 1, stderr: 'execution error' }))
  await adopt()
  await adopt()
  expect(() => new Script(scripts[0])).not.toThrow()
  // Two scripts mean that the failed first call didn't count as an adoption.
  expect([scripts.length, preferences.get('systemSidebarAdopted')]).toEqual([2, false])
})
