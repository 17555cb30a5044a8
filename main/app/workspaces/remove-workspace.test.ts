/*
 * Removes real workspaces in a temporary home, with a loopback platform that holds the live
 * sessions and a trash that is just another folder. Setup points the user-data folder, the key
 * protector, the platform and the desktop at these substitutes. The single test then removes three
 * workspaces in turn and looks at the sessions, the trash and the folders after the steps.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, realpathSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Desktop } from '@tesselwick/desktop/index.ts'
import { fail, ok } from '@tesselwick/shared/result.ts'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { givePlatform, startLoopbackPlatform, type LoopbackPlatform } from '../../platform/platform.fixture.ts'
import { createMemoryProtector, giveKeyProtector } from '../../base/keys/key-protector.fixture.ts'
import { setDesktop } from '../desktop.ts'
import { configureUserDataDirectory } from '../launch/user-data-folder.ts'
import { createWorkspace } from './registry/creating.ts'
import { listWorkspaces } from './registry/listing.ts'
import { removeWorkspace } from './remove-workspace.ts'

let home: string
let userDataDir: string
let platform: LoopbackPlatform
/**
 * Read at the moment something is trashed, so a test can switch it midway. Setup doesn't reset it,
 * so a test that sets it must set it back.
 */
let isTrashAway = false
const trashed = () => readdirSync(path.join(home, 'trash')).sort()
const protector = createMemoryProtector()

beforeEach(async () => {
  home = realpathSync(mkdtempSync(path.join(tmpdir(), 'removing-')))
  userDataDir = path.join(home, 'data')
  mkdirSync(path.join(home, 'trash'))
  configureUserDataDirectory({ environment: { USER_DATA_DIR: userDataDir }, home, platform: 'linux' })
  giveKeyProtector(protector)
  platform = await startLoopbackPlatform()
  givePlatform({ apiBaseUrl: () => platform.url, defaultApiBaseUrl: platform.url })
  const trash = async ([from]: readonly string[]) => {
    if (isTrashAway) return fail(new Error('No Trash'))
    // The parent's name goes in front because the data folders of all workspaces have the same
    // name and would collide in one trash folder.
    renameSync(from, path.join(home, 'trash', `${path.basename(path.dirname(from))} ${path.basename(from)}`))
    return ok()
  }
  setDesktop({ capabilities: { system: { trash } } } as unknown as Desktop)
})
afterEach(async () => {
  await platform.close()
  rmSync(home, { recursive: true, force: true })
})

/** Creates a workspace in which the person is signed in with these sessions. */
function made(name: string, ...sessions: [origin: string, token: string][]) {
  const copySignIns = (machineDir: string) => {
    mkdirSync(path.join(machineDir, 'keys'), { recursive: true })
    const apiBearerTokens = Object.fromEntries(sessions)
    // Sealed with the protector that setup hands to the app, so that the app can open the tokens
    // again.
    writeFileSync(path.join(machineDir, 'keys/session.enc'), protector.seal(JSON.stringify({ apiBearerTokens })))
  }
  return createWorkspace({ color: 'red', copySignIns, developerMode: false, name, userDataDir }).path
}
/**
 * Lists anew for each removal, so the listing reflects what earlier removals left.
 */
const remove = async (folder: string) => removeWorkspace(listWorkspaces({ userDataDir }).find((listing) => listing.path === folder)!)

test('a workspace goes to the trash with its keys, its own sessions end, and the person’s own files stay', async () => {
  platform.sessions.add('shared').add('own')
  const one = made('One', [platform.url, 'shared'])
  const two = made('Two', [platform.url, 'shared'])
  // Nothing is expected to answer at the second origin. The removal must succeed even though that
  // session can't be ended.
  const three = made('Three', [platform.url, 'own'], ['http://127.0.0.1:1', 'out of reach'])
  writeFileSync(path.join(three, 'notes.md'), 'mine')

  await remove(one)
  // "shared" survives because the second workspace still holds the same token for the same origin.
  // Removing that one as well ends it.
  expect(Array.from(platform.sessions)).toEqual(['shared', 'own'])
  await remove(two)
  isTrashAway = true
  await expect(remove(three)).rejects.toThrow('No Trash')
  // The workspace stays, and so does its session.
  expect(Array.from(platform.sessions)).toEqual(['own'])
  isTrashAway = false
  await remove(three)
  expect(platform.sessions.size).toBe(0)
  expect(trashed()).toEqual(['machines one', 'machines three', 'machines two', 'one .tesselwick', 'three .tesselwick', 'two .tesselwick'])
  expect([one, two, three].map((folder) => existsSync(folder))).toEqual([false, false, true])
  // Only the data folder was trashed. The notes keep the workspace's folder from being empty, so
  // it stays.
  expect(readdirSync(three)).toEqual(['notes.md'])
  expect(listWorkspaces({ userDataDir }).map(({ id }) => id)).toEqual(['default'])
})
