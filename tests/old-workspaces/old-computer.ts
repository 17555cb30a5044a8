/*
 * Builds a temporary computer that holds an old workspace, and launches the app's start code on it
 * in a child process. oldComputer fills the folders with the maker of the given form, and launch
 * forks this same module with the computer's environment. In the child, the last lines call
 * launchHere, which opens and then upgrades the workspace. The child sends 'opened' first and the
 * resulting Kept second, and launch relies on that order.
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { newDeviceId, type DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { furnishHome } from '../app/persons-home.ts'
import { makeBeta } from './beta.ts'
import { oldPerson } from './person.ts'
import { makePicked } from './picked.ts'
import type { Form, Kept } from './things.ts'
import { makeVersion1 } from './version-1.ts'
import { openNoticesStore } from '../../main/notices/store.ts'
import { configureUserDataDirectory, getUserDataDir } from '../../main/app/launch/user-data-folder.ts'
import { releaseOpenMark } from '../../main/app/workspaces/opening/open-mark.ts'
import { openWorkspace } from '../../main/app/workspaces/opening/open-workspace.ts'
import { workspaceUpgrades } from '../../main/app/workspaces/opening/workspace-upgrades.ts'
import { defaultWorkspacePath } from '../../main/app/workspaces/registry/registry.ts'
import { getResolvedWorkspace } from '../../main/app/workspaces/run.ts'
import { upgradeOpenedWorkspace } from '../../main/app/start/upgrade-workspace.ts'

// Launches the app until its workspace has started.

const MAKERS: Record<Form, typeof makeBeta> = { 'version-1': makeVersion1, beta: makeBeta, picked: makePicked }

/** A computer with a workspace from an earlier version. */
export function oldComputer(form: Form, person = oldPerson()) {
  // realpathSync resolves a temporary folder that is reached through a link, so paths built from
  // base compare equal to resolved ones.
  const base = realpathSync(mkdtempSync(path.join(tmpdir(), 'earlier-')))
  const [home, userDataDir] = [path.join(base, 'home'), path.join(base, 'user-data')]
  const rootDir = form === 'picked' ? path.join(base, 'Mine') : defaultWorkspacePath(userDataDir)
  for (const folder of [home, rootDir, userDataDir]) mkdirSync(folder, { recursive: true })
  MAKERS[form](person, { rootDir, userDataDir })
  const env = {
    ...furnishHome(home),
    XDG_DATA_HOME: path.join(home, 'data'),
    USER_DATA_DIR: userDataDir,
    TESSELWICK_WORKSPACE: form === 'picked' ? rootDir : '',
  }
  // Made once per computer, so repeated launches run as the same device.
  const deviceId = newDeviceId()
  return {
    base,
    deviceId,
    env,
    person,
    place: { rootDir, userDataDir },
    remove: () => rmSync(base, { recursive: true, force: true }),
    /**
     * Launches the app in its own process. Returns where the launch keeps the workspace. With `killAfter`, kills it that many milliseconds
     * after the workspace was opened, and returns undefined.
     */
    async launch({ killAfter, onOpened }: { killAfter?: number; onOpened?: () => void } = {}): Promise<Kept | undefined> {
      const child = fork(import.meta.filename, [deviceId], {
        // The same program is launched many times.
        env: { ...process.env, ...env, NODE_COMPILE_CACHE: path.join(tmpdir(), 'compiled') },
        execArgv: [],
        stdio: 'inherit',
      })
      // Listened for before anything is awaited. An exit that came before the listener would never
      // be seen, and the awaits below would hang.
      const ended = once(child, 'exit')
      const told: unknown[] = []
      child.on('message', (message) => told.push(message))
      if (onOpened) child.once('message', onOpened)
      if (killAfter !== undefined) {
        // A launch that fails before it opens the workspace sends no message, so the exit must
        // also end this wait.
        await Promise.race([once(child, 'message'), ended])
        await Promise.race([wait(killAfter), ended])
        child.kill('SIGKILL')
      }
      await ended
      // told[0] is 'opened' and told[1] is the Kept. A child that ended between the two sent only
      // the first, which gives undefined here.
      return told[1] as Kept | undefined
    },
  }
}

/** Launches the app in this process, whose environment must be the computer's. */
export async function launchHere(deviceId: DeviceId, onOpened = () => {}): Promise<Kept> {
  // Comes first because the next line already asks for the data folder.
  configureUserDataDirectory()
  openNoticesStore(getUserDataDir())
  openWorkspace({ upgrades: workspaceUpgrades })
  onOpened()
  await upgradeOpenedWorkspace(deviceId)
  releaseOpenMark()
  // The function has just run, so it is taken off the exit event and does not run again when this
  // process ends.
  process.off('exit', releaseOpenMark)
  const { machineDir, path: rootDir, workFoldersDir } = getResolvedWorkspace()
  return { deviceId, filesDir: path.join(rootDir, 'Files'), machineDir, rootDir, userDataDir: getUserDataDir(), workFoldersDir }
}

// True only when this module is the program being run, as in the forked child. A test that imports
// it has another program in argv[1], so the import launches nothing.
if (process.argv[1] === import.meta.filename) {
  process.send?.(await launchHere(process.argv[2] as DeviceId, () => process.send?.('opened')))
}
