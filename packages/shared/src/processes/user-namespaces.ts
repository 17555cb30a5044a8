import { createHash } from 'node:crypto'
import { shellQuoted } from '../shell-quoted.ts'
import { textAt } from './text-at.ts'

/**
 * Linux kernel settings that can stop ordinary programs from creating user namespaces, which the sandboxes of browsers and of agents'
 * programs need. Each with the value that forbids them and one that allows them.
 */
const SETTINGS = [
  { name: 'user.max_user_namespaces', closed: '0', open: '10000' },
  { name: 'kernel.unprivileged_userns_clone', closed: '0', open: '1' },
]
/** With this one, AppArmor still lets programs create them that have a profile. So nothing else on the computer gets this right. */
const NEEDS_PROFILE = { name: 'kernel.apparmor_restrict_unprivileged_userns', closed: '1' }
/** The system sets these values at each start. Of two files that name the same setting, the later one in the alphabet counts. */
const SETTINGS_FILE = '/etc/sysctl.d/99-tesselwick.conf'

type ClosedNamespaces = {
  /** The command that allows them, for good. */
  openedBy: string
}

/** What forbids user namespaces on this computer, if anything does. Not every kernel has all of these settings. */
export function closedUserNamespaces(
  read: (file: string) => string = textAt,
  program: string = process.execPath,
): ClosedNamespaces | undefined {
  const isClosed = ({ name, closed }: { name: string; closed: string }) => read(`/proc/sys/${name.replaceAll('.', '/')}`).trim() === closed
  const values = SETTINGS.filter(isClosed).map(({ name, open }) => `${name}=${open}`)
  const steps = [
    ...values.map((value) => `sysctl -w ${value} && echo ${value} >> ${SETTINGS_FILE}`),
    ...(isClosed(NEEDS_PROFILE) ? [profileStep(program)] : []),
  ]
  return steps.length ? { openedBy: `sudo sh -c ${shellQuoted(steps.join(' && '))}` } : undefined
}

/**
 * An AppArmor profile that lets a program, and what it starts, create user namespaces, and forbids nothing. `program` is its real path, as a
 * pattern of AppArmor's.
 */
export const namespacesProfile = (name: string, program: string): string =>
  `abi <abi/4.0>, profile ${name} ${program} flags=(unconfined) { userns, }`

/** The profile is only kept if it loads. AppArmor wouldn't start at all with one that it can't read. */
function profileStep(program: string): string {
  const name = `tesselwick-${createHash('sha256').update(program).digest('hex').slice(0, 8)}`
  // Written as numbers, no sign of the path means anything to AppArmor or to the shell.
  const path = program.replaceAll(/[^\w/.\u0080-\u{10ffff}-]/gu, (sign) => `\\${sign.charCodeAt(0).toString(8).padStart(3, '0')}`)
  const print = 'printf "%s\\n" "$profile"'
  return `profile="${namespacesProfile(name, path)}" && ${print} | apparmor_parser -r && ${print} > /etc/apparmor.d/${name}`
}
