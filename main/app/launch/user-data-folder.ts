import { homedir } from 'node:os'
import path from 'node:path'

export const APP_NAME = 'Tesselwick'

export type Surroundings = { platform: NodeJS.Platform; environment: Record<string, string | undefined>; home: string }
const here = (): Surroundings => ({ platform: process.platform, environment: process.env, home: homedir() })

/** Where the app keeps what belongs to this computer: the folder that `USER_DATA_DIR` names, else the system's usual place. */
export function userDataFolder({ platform, environment, home }: Surroundings = here()): string {
  if (environment.USER_DATA_DIR) return environment.USER_DATA_DIR
  if (platform === 'darwin') return path.posix.join(home, 'Library/Application Support', APP_NAME)
  if (platform === 'win32') return path.win32.join(environment.APPDATA || path.win32.join(home, 'AppData\\Roaming'), APP_NAME)
  return path.posix.join(environment.XDG_CONFIG_HOME || path.posix.join(home, '.config'), APP_NAME)
}
