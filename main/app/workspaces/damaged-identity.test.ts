/*
 * Damages the identity file of a real workspace in a temporary folder and checks when it opens
 * again and when it stays refused. One shared setup registers and launches the workspace, then
 * hands each test the same launch to repeat. Only `Date` is faked: files carry real times while
 * the tests move the clock past the 60 seconds for which the data folder must be quiet.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { keepIdentityCopy, mayMendIdentity, mendIdentity } from './damaged-identity.ts'
import { populateWorkspace, readWorkspaceIdentity, writeWorkspaceIdentity } from './identity.ts'
import { resolveLaunchWorkspace } from './opening/launch-verdict.ts'
import { registerWorkspaceFolder } from './opening/register-folder.ts'
import { updateRegistry } from './registry/registry.ts'

/** A workspace that was opened once and has a key on this computer. */
function openedOnce() {
  const root = realpathSync(mkdtempSync(path.join(tmpdir(), 'damaged-identity-')))
  vi.stubEnv('HOME', path.join(root, 'home'))
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => {
    vi.useRealTimers()
    vi.unstubAllEnvs()
    rmSync(root, { recursive: true, force: true })
  })
  const [folder, userDataDir] = ['Choir', 'data'].map((name) => path.join(root, name))
  populateWorkspace({ color: 'red', dir: folder, name: 'Our choir' })
  const id = registerWorkspaceFolder({ dir: folder, userDataDir })!
  updateRegistry({ userDataDir, change: (registry) => ({ ...registry, active: id }) })
  const launch = () => resolveLaunchWorkspace({ log: silentLogger, packaged: true, userDataDir })
  const opened = launch()
  if (opened.kind !== 'placed') throw new Error('The workspace was not opened')
  const { machineDir } = opened.workspace
  mkdirSync(path.join(machineDir, 'keys'))
  // The cast lets through a field that the type doesn't know. A repair that kept only known fields
  // would lose it, and the comparison of the whole text would fail.
  writeWorkspaceIdentity(folder, { layoutVersion: 7, ofANewerBuild: 'kept' } as object)
  const file = path.join(folder, '.tesselwick/workspace.json')
  const later = (ms: number) => void vi.setSystemTime(Date.now() + ms)
  return { damaged: { folder, id, userDataDir }, file, folder, later, launch, machineDir }
}
const placedWith = (machineDir: string) =>
  expect.objectContaining({ kind: 'placed', workspace: expect.objectContaining({ machineDir }) as object })

// The first three texts fail in `JSON.parse`. The last one parses, but a list isn't a record, so
// it counts as damaged too.
test.each(['', '{"id": "01', '\0\0\0', '[]'])(
  'a workspace whose identity was left as %j opens from its copy once nothing more arrives, with all fields and its keys',
  (text) => {
    const { file, folder, later, launch, machineDir } = openedOnce()
    const before = readFileSync(file, 'utf8')
    keepIdentityCopy({ machineDir, path: folder })
    writeFileSync(file, text)
    // 30 seconds are within the quiet time of 60, so the launch refuses. Another 40 make 70, and
    // the same launch then mends the file.
    later(30_000)
    expect(launch()).toMatchObject({ kind: 'refused', refusal: { reason: 'damaged' } })
    later(40_000)
    expect(launch()).toEqual(placedWith(machineDir))
    expect(readFileSync(file, 'utf8')).toBe(before)
    const aside = readdirSync(path.dirname(file)).filter((name) => name.startsWith('workspace.json.'))
    expect(aside.map((name) => readFileSync(path.join(path.dirname(file), name), 'utf8'))).toEqual([text])
    // What a damaged file has lost isn't lost from the copy.
    writeFileSync(file, text)
    // Returns early because the damaged file can't be read as a record, so the good copy survives
    // for the second repair.
    keepIdentityCopy({ machineDir, path: folder })
    later(70_000)
    expect(launch()).toEqual(placedWith(machineDir))
  },
)

test('without a copy, the person decides, and the workspace keeps its id and its keys', () => {
  const { damaged, file, folder, later, launch, machineDir } = openedOnce()
  const { id } = readWorkspaceIdentity(folder)
  writeFileSync(file, '')
  expect([mayMendIdentity(damaged), mendIdentity(damaged, true)]).toEqual([false, false])
  later(70_000)
  expect(launch()).toMatchObject({ kind: 'refused', refusal: { reason: 'damaged' } })
  // The list is evaluated from left to right, so the order matters: only the last call, with the
  // person's agreement, writes the file.
  expect([mayMendIdentity(damaged), mendIdentity(damaged), mendIdentity(damaged, true)]).toEqual([true, false, true])
  expect(launch()).toEqual(placedWith(machineDir))
  expect([readWorkspaceIdentity(folder).id, existsSync(path.join(machineDir, 'keys'))]).toEqual([id, true])
})

test('an identity that this computer doesn’t know, or can’t read for another reason, is never replaced', () => {
  const { damaged, file, folder, later, launch, machineDir } = openedOnce()
  keepIdentityCopy({ machineDir, path: folder })
  later(70_000)
  rmSync(file)
  // A folder in the file's place makes reading fail, which isn't taken as damage. A copy exists
  // and the clock is 70 seconds ahead, so neither of these explains the refusal.
  mkdirSync(file)
  expect([launch(), mendIdentity(damaged, true)]).toEqual([expect.objectContaining({ kind: 'refused' }), false])
  rmSync(file, { recursive: true })
  writeFileSync(file, '')
  later(70_000)
  // Without `workspaceId` in the registry, nothing tells whether the copy belongs to this folder,
  // so even agreement doesn't help.
  updateRegistry({
    userDataDir: damaged.userDataDir,
    change: (registry) => ({ ...registry, workspaces: registry.workspaces.map((entry) => ({ ...entry, workspaceId: undefined })) }),
  })
  expect([mayMendIdentity(damaged), mendIdentity(damaged, true), readFileSync(file, 'utf8')]).toEqual([false, false, ''])
})
