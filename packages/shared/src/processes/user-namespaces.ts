import { readFileSync } from 'node:fs'

/**
 * Linux kernel settings that can stop ordinary programs from creating user namespaces, which the sandboxes of browsers and of agents'
 * programs need. Each with the value that forbids them and one that allows them.
 */
const SETTINGS = [
  { name: 'user.max_user_namespaces', closed: '0', open: '10000' },
  { name: 'kernel.unprivileged_userns_clone', closed: '0', open: '1' },
  { name: 'kernel.apparmor_restrict_unprivileged_userns', closed: '1', open: '0' },
]

type ClosedNamespaces = {
  /** The command that allows them until the computer restarts. */
  openedBy: string
}

/** The setting that forbids user namespaces on this computer, if any. Not every kernel has all of these settings. */
export function closedUserNamespaces(read: (file: string) => string = readSetting): ClosedNamespaces | undefined {
  const closing = SETTINGS.find(({ name, closed }) => read(`/proc/sys/${name.replaceAll('.', '/')}`).trim() === closed)
  return closing && { openedBy: `sudo sysctl -w ${closing.name}=${closing.open}` }
}

function readSetting(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}
