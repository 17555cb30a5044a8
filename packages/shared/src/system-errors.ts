/** What stands in the way, by the code of the system's error. */
const CAUSES = {
  EACCES: 'forbidden',
  EBUSY: 'in use',
  EDQUOT: 'used up',
  // Node.js has no name for this error, only its number on Linux and on Macs.
  'Unknown system error -122': 'used up',
  'Unknown system error -69': 'used up',
  EEXIST: 'taken',
  EFBIG: 'too large',
  EHOSTDOWN: 'unreachable',
  EHOSTUNREACH: 'unreachable',
  EIO: 'failing',
  EISDIR: 'no file',
  ELOOP: 'linked',
  ENAMETOOLONG: 'long name',
  ENODEV: 'away',
  ENOENT: 'gone',
  ENOSPC: 'full',
  ENOTCONN: 'away',
  ENOTDIR: 'no folder',
  ENOTSUP: 'odd kind',
  ENXIO: 'lost',
  EPERM: 'forbidden',
  EROFS: 'read-only',
  ESTALE: 'lost',
  ETIMEDOUT: 'silent',
  EXDEV: 'other disk',
} as const

export type SystemCause = (typeof CAUSES)[keyof typeof CAUSES]

/** What is wrong with a disk, after its name. */
export const DISK_STATES = {
  away: 'isn’t connected',
  failing: 'has a fault',
  full: 'is full',
  'read-only': 'can only be read',
  silent: 'isn’t answering',
} as const

const WORDS: Readonly<Record<SystemCause, string>> = {
  away: `its disk ${DISK_STATES.away}`,
  failing: `the disk ${DISK_STATES.failing}`,
  forbidden: 'Tesselwick isn’t allowed to read or change files there',
  full: `the disk ${DISK_STATES.full}`,
  gone: 'it is no longer there',
  'in use': 'another program is using it',
  linked: 'a link leads its folder somewhere else, so open that folder first',
  'long name': 'its name is too long for the disk',
  lost: 'it can’t be reached',
  'no file': 'it is not a file',
  'no folder': 'it is not a folder',
  'odd kind': 'it is neither a file nor a folder',
  'other disk': 'it is on another disk',
  'read-only': `the disk ${DISK_STATES['read-only']}`,
  silent: `the disk ${DISK_STATES.silent}`,
  taken: 'something with its name is already there',
  'too large': 'the disk can’t hold a file this large',
  unreachable: 'its server isn’t answering',
  'used up': 'you’ve used up your space on this disk',
}

const isKnown = (code: unknown): code is keyof typeof CAUSES => typeof code === 'string' && Object.hasOwn(CAUSES, code)

/** What stood in the way, if the error is the system's own. */
export function causeOf(error: unknown): SystemCause | undefined {
  const { code, errno } = Object(error) as { code?: unknown; errno?: unknown }
  // Some of Node.js's functions give no code with a number that has no name.
  const known = [code, `Unknown system error ${String(errno)}`].find(isKnown)
  return known && CAUSES[known]
}

/** Whether a disk is full, or the person's share of it is used up. */
export const isOutOfRoom = (error: unknown): boolean => ['full', 'used up'].includes(causeOf(error) ?? '')

/** The same as `causeOf` for the message of an error, such as "Could not write draft 1: ENOSPC: no space left on device, write". */
export function causeInMessage(message: string): SystemCause | undefined {
  const codes = Array.from(message.matchAll(/\b(?:E[A-Z]+|Unknown system error -\d+)(?=: )/g), ([code]) => code)
  const known = codes.find(isKnown)
  return known && CAUSES[known]
}

/** Says what stands in the way, as the second half of a sentence that names the thing. */
export const halfSentenceOf = (cause: SystemCause): string => WORDS[cause]

/** The same as a sentence of its own. */
export const sentenceOf = (cause: SystemCause): string => `${WORDS[cause][0]?.toUpperCase()}${WORDS[cause].slice(1)}.`
