import type { NativeReach } from '../../../base/turns/call-context.ts'
import { heldPlaces, type Access } from '../held-places.ts'

// macOS reads a profile to its end and follows the last rule that fits, so places go from the outermost inwards.

const ACCESS_RULES: Record<Access, (place: string) => string[]> = {
  closed: (place) => [`(deny file-read* file-write* (subpath ${place}))`, `(allow file-read-metadata (literal ${place}))`],
  read: (place) => [`(allow file-read* (subpath ${place}))`, `(deny file-write* (subpath ${place}))`],
  write: (place) => [`(allow file-read* file-write* (subpath ${place}))`],
}

/** The services by which a program would act through the person's other programs or read their passwords. */
const CLOSED_SERVICES = [
  'com.apple.SecurityServer',
  'com.apple.securityd.xpc',
  'com.apple.secd',
  'com.apple.pasteboard.1',
  'com.apple.coreservices.appleevents',
  'com.apple.coreservices.launchservicesd',
  'com.apple.coreservices.quarantine-resolver',
]

/** What holds a program on macOS to a reach, in the language of its sandbox. */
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
    // A folder around a held place could be moved away, and the place with it, out of its rule.
    ...places.flatMap(({ access, path }) => (access === 'write' ? [] : [`(deny file-write-unlink ${foldersAround(path)})`])),
    // In the place of one that was removed a link could stand, and where that leads would be open to the next program.
    ...reach.readWrite.map((folder) => `(deny file-write-unlink (literal ${quoted(folder)}))`),
    '',
  ].join('\n')
}

const foldersAround = (place: string) => {
  const names = place.split('/').filter(Boolean)
  return names.map((_name, index) => `(literal ${quoted(`/${names.slice(0, index + 1).join('/')}`)})`).join(' ')
}

/** A backslash and a quote would end the text early, and what follows would be read as rules. */
const quoted = (text: string) => `"${text.replace(/[\\"]/g, '\\$&')}"`
