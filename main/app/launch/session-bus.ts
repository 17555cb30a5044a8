import { existsSync, readFileSync, statSync } from 'node:fs'
import path from 'node:path'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { logger } from '../../base/logger.ts'

type Environment = Record<string, string | undefined>
type BusServices = { environment: Environment; log: Pick<Logger, 'info' | 'warn' | 'error'>; platform?: NodeJS.Platform }
const here = (): BusServices => ({ environment: process.env, log: logger.scope('dbus') })

type PasswordStore = 'gnome-libsecret' | 'kwallet' | 'kwallet5' | 'kwallet6'

/**
 * Connects a process that was started outside the desktop session, for example as a service or over SSH, to the session bus and so to the
 * keyring. Child processes inherit this. Returns the desktop's password store. Linux only.
 */
export function setupDBusEnvironment(services: BusServices = here()): PasswordStore | undefined {
  const { environment, log, platform = process.platform } = services
  if (platform !== 'linux') return undefined
  try {
    if (environment.XDG_RUNTIME_DIR && hasBusAddress(environment)) {
      log.info('D-Bus environment already configured')
      return detectPasswordStore(environment)
    }
    setupXDGRuntimeDir(environment)
    setupDBusAddress(services)
    const store = detectPasswordStore(environment)
    if (store) log.info(`Detected password store: ${store}`)
    log.info(
      `D-Bus environment: runtime folder ${environment.XDG_RUNTIME_DIR ?? 'unknown'}, bus ${hasBusAddress(environment) ? 'set' : 'missing'}`,
    )
    return store
  } catch (error) {
    log.error('Failed to setup D-Bus environment', error)
    return undefined
  }
}

function setupDBusAddress(services: BusServices = here()): void {
  const { environment, log } = services
  if (hasBusAddress(environment) || !environment.XDG_RUNTIME_DIR) return
  const socket = path.join(environment.XDG_RUNTIME_DIR, 'bus')
  if (existsSync(socket)) {
    environment.DBUS_SESSION_BUS_ADDRESS = `unix:path=${socket}`
    log.info(`Set DBUS_SESSION_BUS_ADDRESS=${environment.DBUS_SESSION_BUS_ADDRESS}`)
    return
  }
  log.warn(`D-Bus socket ${socket} does not exist`)
  const address = readDBusAddressFromSessionFile(services)
  if (!address) return
  environment.DBUS_SESSION_BUS_ADDRESS = address
  log.info(`Set DBUS_SESSION_BUS_ADDRESS from session file: ${address}`)
}

function readDBusAddressFromSessionFile({ environment, log }: BusServices = here()): string | undefined {
  if (!environment.XDG_RUNTIME_DIR) return undefined
  const file = path.join(environment.XDG_RUNTIME_DIR, 'dbus-session')
  if (!existsSync(file)) return undefined
  try {
    // This is a shell file, with more variables on the following lines.
    return /DBUS_SESSION_BUS_ADDRESS=['"]?([^'"\r\n]+)/.exec(readFileSync(file, 'utf8'))?.[1].trim() || undefined
  } catch (error) {
    log.error('Failed to read dbus-session file', error)
    return undefined
  }
}

/** Sets the session's runtime folder, if the system created one for this user. */
function setupXDGRuntimeDir(environment: Environment) {
  const user = process.getuid?.()
  const folder = `/run/user/${user}`
  if (environment.XDG_RUNTIME_DIR || user === undefined) return
  if (statSync(folder, { throwIfNoEntry: false })?.uid === user) environment.XDG_RUNTIME_DIR = folder
}

/** Whether the address is usable. If its socket is gone, it belongs to a session that has ended. */
function hasBusAddress({ DBUS_SESSION_BUS_ADDRESS: address = '' }: Environment) {
  const socket = /^unix:path=([^,;]+)/.exec(address)?.[1]
  return socket ? existsSync(socket) : /^(unix|tcp|unixexec|launchd|autolaunch):/.test(address)
}

function detectPasswordStore({ XDG_CURRENT_DESKTOP = '', KDE_SESSION_VERSION }: Environment): PasswordStore | undefined {
  const desktops = XDG_CURRENT_DESKTOP.toLowerCase().split(':')
  if (desktops.includes('kde')) return KDE_SESSION_VERSION === '6' ? 'kwallet6' : KDE_SESSION_VERSION === '5' ? 'kwallet5' : 'kwallet'
  const usesLibsecret = ['gnome', 'unity', 'cinnamon', 'x-cinnamon', 'deepin', 'pantheon', 'ukui', 'xfce', 'mate', 'budgie']
  return desktops.some((desktop) => usesLibsecret.includes(desktop)) ? 'gnome-libsecret' : undefined
}
