import { existsSync, readFileSync } from 'node:fs'

type Trouble = { error: unknown; platform: NodeJS.Platform; release?: string }

/**
 * Explains to the person who has just been refused why the system's keyring doesn't work, and what to do next. A command is on a line of
 * its own.
 */
export function withoutKeyring({ error, platform, release = readRelease() }: Trouble): string {
  if (platform === 'darwin') return 'The keychain isn’t responding. Unlock it, allow Tesselwick to use it, then try again.'
  if (platform === 'win32') return 'The Windows credential store isn’t responding. Try again in a moment.'
  const said = error instanceof Error ? error.message : ''
  if (NOT_INSTALLED.test(said)) {
    const install = INSTALLERS.find(([family]) => family.test(release))?.[1]
    const first = install ? `Install one in a terminal:\n${install} ${KEYRING_PACKAGE}\n` : `Install the package ${KEYRING_PACKAGE}. `
    return `This computer has no keyring to keep them in. ${first}Then try again. The keyring starts by itself and asks you for a new password.`
  }
  if (NO_SESSION.test(said)) return 'The keyring belongs to your desktop, and Tesselwick was started outside of it. Start it from there.'
  if (NOT_CREATED.test(said)) return 'You have no keyring on this computer yet. Create one in your system’s password app, then try again.'
  return 'This computer’s keyring isn’t responding. Unlock it, then try again.'
}

/** Whether the keyring service works but has no keyring to write to, as in a new account. */
export const isNotCreated = (error: unknown): boolean => error instanceof Error && NOT_CREATED.test(error.message)

/** This package works on every desktop, and the session bus starts it when it is first used. */
const KEYRING_PACKAGE = 'gnome-keyring'
const NOT_INSTALLED = /org\.freedesktop\.secrets was not provided/
/** How the keyring package says that no collection is the default one. */
const NOT_CREATED = /Secret Service: no result found/
/** There is no session's bus, or it has ended. */
const NO_SESSION = /DBUS_SESSION_BUS_ADDRESS|autolaunch|No such file or directory|Connection refused/i
/** The install command for each system, matched by what `/etc/os-release` says about it and its relatives. */
const INSTALLERS: [RegExp, string][] = [
  [/^ID(_LIKE)?=.*(debian|ubuntu)/m, 'sudo apt-get install'],
  [/^ID(_LIKE)?=.*(fedora|rhel)/m, 'sudo dnf install'],
  [/^ID(_LIKE)?=.*arch/m, 'sudo pacman -S'],
  [/^ID(_LIKE)?=.*suse/m, 'sudo zypper install'],
]

const readRelease = () => (existsSync('/etc/os-release') ? readFileSync('/etc/os-release', 'utf8') : '')
