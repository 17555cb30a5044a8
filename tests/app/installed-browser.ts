import { createHash } from 'node:crypto'
import { cpSync, existsSync, mkdirSync, renameSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { startDesktop } from '@tesselwick/desktop/index.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { builtInterface } from '../../main/app/launch/own-files.ts'

/**
 * Everything by which a browser knows that the app is installed. Copying the rest of the profile would take longer than it saves. The app's
 * own record of the installation is left out: with it, the browser would run sixty system programs for menus at each start.
 */
const KEPT = [
  'app-id',
  'profile/Local State',
  ...['Preferences', 'Secure Preferences', 'Sync Data', 'Web Applications'].map((name) => `profile/Default/${name}`),
]
/** The folder is deleted after the test run. */
const keptFolder = () => path.join(tmpdir(), 'installed')

const copy = (from: string, to: string) => {
  mkdirSync(to, { recursive: true, mode: 0o700 })
  for (const part of KEPT) cpSync(path.join(from, part), path.join(to, part), { recursive: true })
}

/** Makes a browser install the app, like at its first start. This takes a fifth of that start's time. */
export async function installOnce(): Promise<void> {
  const profileFolder = path.join(tmpdir(), 'installing')
  mkdirSync(profileFolder, { mode: 0o700 })
  const desktop = await startDesktop({
    appName: 'Tesselwick',
    profileFolder,
    ...builtInterface(),
    logger: silentLogger,
    run: () => Promise.reject(new Error('No program runs here')),
    headless: true,
  })
  await desktop.stop()
  copy(profileFolder, `${profileFolder}/kept`)
  renameSync(`${profileFolder}/kept`, keptFolder())
  rmSync(profileFolder, { recursive: true, force: true, maxRetries: 5 })
}

/** Gives the app on this workspace a browser in which it is already installed, if there is one. */
export function bringInstalledBrowser(userData: string, workspace: string): void {
  const name = `pinned-${createHash('sha256').update(workspace).digest('hex').slice(0, 16)}`
  if (existsSync(keptFolder())) copy(keptFolder(), path.join(userData, 'browser', name))
}
