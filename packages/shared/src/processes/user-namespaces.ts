import { readFileSync } from 'node:fs'

/**
 * Settings of Linux’s kernel that can keep ordinary programs from making a namespace of their own, which the sandboxes of browsers and
 * of agents’ programs are made of: the value that does, and one that lets them.
 */
const SETTINGS = [
  { name: 'user.max_user_namespaces', closed: '0', open: '10000' },
  { name: 'kernel.unprivileged_userns_clone', closed: '0', open: '1' },
  { name: 'kernel.apparmor_restrict_unprivileged_userns', closed: '1', open: '0' },
]

type ClosedNamespaces = {
  /** The command that opens them until the computer starts anew. */
  openedBy: string
}

/** The setting that closes user namespaces here, if one does. Not every kernel has each of them. */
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
