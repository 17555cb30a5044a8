import type { NativeReach } from '../../../base/turns/call-context.ts'
import { personsSettings } from '../../../permissions/places/settings-with-logins.ts'
import { accessAmongPlaces, heldPlaces, type Access } from '../held-places.ts'

// macOS reads the whole profile and applies the last rule that matches. So outer places come before inner ones.

const ACCESS_RULES: Record<Access, (place: string) => string[]> = {
  closed: (place) => [`(deny file-read* file-write* (subpath ${place}))`, `(allow file-read-metadata (literal ${place}))`],
  read: (place) => [`(allow file-read* (subpath ${place}))`, `(deny file-write* (subpath ${place}))`],
  write: (place) => [`(allow file-read* file-write* (subpath ${place}))`],
}

/** Services through which a program could control the person's other programs or read their passwords. */
const CLOSED_SERVICES = [
  'com.apple.SecurityServer',
  'com.apple.securityd.xpc',
  'com.apple.secd',
  'com.apple.pasteboard.1',
  'com.apple.coreservices.appleevents',
  'com.apple.coreservices.launchservicesd',
  'com.apple.coreservices.quarantine-resolver',
]

/** The profile that restricts a program to a reach, in the language of macOS' sandbox. */
export function seatbeltProfile(reach: NativeReach): string {
  const places = heldPlaces(reach)
  return [
    '(version 1)',
    '(allow default)',
    '(deny file-write*)',
    '(allow file-write* (literal "/dev/null") (literal "/dev/zero") (literal "/dev/tty") (regex #"^/dev/(fd|ttys)"))',
    '(deny appleevent-send)',
    '(deny process-info* (target others))',
    '(allow process-info* (target same-sandbox))',
    '(deny signal)',
    '(allow signal (target same-sandbox))',
    `(deny mach-lookup ${CLOSED_SERVICES.map((name) => `(global-name ${quoted(name)})`).join(' ')})`,
    '(deny network-outbound (remote unix-socket))',
    `(allow network-outbound (literal "/private/var/run/mDNSResponder")${reach.readWrite.map((folder) => ` (subpath ${quoted(folder)})`).join('')})`,
    ...places.flatMap(({ access, path }) => ACCESS_RULES[access](quoted(path))),
    // Programs do without settings that don't exist, but fail if they can't read them.
    ...personsSettings(reach.rules.home).flatMap(({ at, holdsLogin }) =>
      holdsLogin && accessAmongPlaces(places, at, 'read') === 'closed' ? `(deny file-read-metadata (literal ${quoted(at)}))` : [],
    ),
    // A folder around a protected place must not be moved, since that would take the place out of its rule.
    ...places.flatMap(({ access, path }) => (access === 'write' ? [] : [`(deny file-write-unlink ${foldersAround(path)})`])),
    // These folders must not be removed. Somebody could create a link in the same place, and its target would be open to the next program.
    ...reach.readWrite.map((folder) => `(deny file-write-unlink (literal ${quoted(folder)}))`),
    '',
  ].join('\n')
}

const foldersAround = (place: string) => {
  const names = place.split('/').filter(Boolean)
  return names.map((_name, index) => `(literal ${quoted(`/${names.slice(0, index + 1).join('/')}`)})`).join(' ')
}

/** Without escaping, a quote would end the string, and the rest would be read as rules. */
const quoted = (text: string) => `"${text.replace(/[\\"]/g, '\\$&')}"`
