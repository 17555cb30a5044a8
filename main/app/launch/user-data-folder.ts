import { statSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { setOwnDataFolder } from '../../base/files/own-data.ts'
import { APP_NAME, IS_DEVELOPMENT } from './build.ts'

export { APP_NAME }

type UserDataServices = {
  platform: NodeJS.Platform
  environment: Record<string, string | undefined>
  home: string
  isDevelopment?: boolean
}
const here = (): UserDataServices => ({
  platform: process.platform,
  environment: process.env,
  home: homedir(),
  isDevelopment: IS_DEVELOPMENT,
})

/** Returns the folder for the app's data on this computer: the one in `USER_DATA_DIR`, or else the system's usual place. */
export function userDataFolder(services: UserDataServices = here()): string {
  const { platform, environment, home } = services
  if (environment.USER_DATA_DIR) return path.resolve(environment.USER_DATA_DIR)
  const name = appNameOf(services)
  if (platform === 'darwin') return path.posix.join(home, 'Library/Application Support', name)
  if (platform === 'win32') return path.win32.join(environment.APPDATA || path.win32.join(home, 'AppData\\Roaming'), name)
  return path.posix.join(environment.XDG_CONFIG_HOME || path.posix.join(home, '.config'), name)
}

/** Returns the app's name for dialogs and menus. Development runs are marked. */
export function appNameOf({ environment, isDevelopment }: UserDataServices = here()): string {
  if (!isDevelopment || environment.USER_DATA_DIR) return APP_NAME
  const suffix = environment.DEV_USER_FOLDER_SUFFIX
  return `${APP_NAME} (Dev${suffix ? ` (${suffix})` : ''})`
}

/**
 * Whether the app runs as root in the home folder of the person who called sudo, for example with `sudo npm start`. That person couldn't
 * open the files afterwards. A folder set with `USER_DATA_DIR` is deliberate.
 */
export function isRootInAnothersHome({ environment, home }: UserDataServices = here(), account = process.getuid?.()): boolean {
  const { SUDO_UID: caller, USER_DATA_DIR } = environment
  if (account !== 0 || USER_DATA_DIR || !caller || caller === '0') return false
  return statSync(home, { throwIfNoEntry: false })?.uid === Number(caller)
}

let settled: string | undefined

/** Sets the folder for the whole run. Call it before anything reads the folder, including settings stores. */
export function configureUserDataDirectory(services: UserDataServices = here()): void {
  const { environment, isDevelopment } = services
  settled = userDataFolder(services)
  setOwnDataFolder(settled)
  if (environment.USER_DATA_DIR) console.log(`Using custom user data dir: ${environment.USER_DATA_DIR}`)
  else if (isDevelopment && environment.DEV_USER_FOLDER_SUFFIX) console.log(`Using user folder ${appNameOf(services)}`)
}

export function getUserDataDir(): string {
  if (settled === undefined) throw new Error('The user-data folder is not settled yet')
  return settled
}
