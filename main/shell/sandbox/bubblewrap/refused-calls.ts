// Two ways out of a sandbox have no path that a mount could close, so a filter refuses the calls that lead there.
//
// The kernel keeps keys for whoever belongs to the person's session: Kerberos tickets, passwords of disks, keys of
// mounted folders.
//
// The screen listens on a socket without a file as well, and takes whoever runs as the person, who could then type into
// their terminal. A filter sees no name, but the length of one, which for such a socket is exact. Programs go on to the
// socket that has a file: the one of the person's screen is closed, and one of the agent's own is not.

const [LOAD, AND, EQUALS, ANSWER] = [0x20, 0x54, 0x15, 0x06]
const ALLOWED = 0x7fff0000
const NO_SUCH_CALL = 0x00050000 | 38
const NOBODY_LISTENS = 0x00050000 | 111
const [CALL_NUMBER, ARCHITECTURE] = [0, 4]
const argumentAt = (index: number) => 16 + 8 * index
/** The second set of 64-bit calls on x86 has the same numbers with this bit. */
const WITHOUT_X32 = 0xbfffffff

/** The numbers of `add_key`, `request_key`, `keyctl` and `connect`, by the kernel's name for the kind of program that calls. */
const CALLS: Record<string, Record<string, { keys: number[]; connect: number; socketCall?: number }>> = {
  x64: { 0xc000003e: { keys: [248, 249, 250], connect: 42 }, 0x40000003: { keys: [286, 287, 288], connect: 362, socketCall: 102 } },
  arm64: { 0xc00000b7: { keys: [217, 218, 219], connect: 203 }, 0x40000028: { keys: [309, 310, 311], connect: 283 } },
}
/** Would connect past every filter. It has one number everywhere. */
const IO_URING_SETUP = 425
/** Old 32-bit programs connect by this one, and keep the length to themselves. */
const SOCKET_CALL_CONNECT = 3

type Step = [code: number, whenEqual: number, otherwise: number, value: number]

/** The filter as the kernel takes it, or nothing for a processor whose numbers are not known here. `display` is the person's screen. */
export function refusedCalls(display: string | undefined, processor: string = process.arch): Buffer | undefined {
  const kinds = CALLS[processor]
  if (!kinds) return undefined
  const screen = nameLength(display)
  const steps = Object.entries(kinds).flatMap(([architecture, { connect, keys, socketCall }]): Step[] => {
    const body: Step[] = [
      [LOAD, 0, 0, CALL_NUMBER],
      [AND, 0, 0, WITHOUT_X32],
      ...keys.flatMap((call) => refusing(call)),
      ...(screen === undefined ? [] : [...refusing(IO_URING_SETUP), ...refusingWith(connect, { index: 2, value: screen })]),
      ...(screen === undefined || socketCall === undefined ? [] : refusingWith(socketCall, { index: 0, value: SOCKET_CALL_CONNECT })),
      [ANSWER, 0, 0, ALLOWED],
    ]
    return [[LOAD, 0, 0, ARCHITECTURE], [EQUALS, 0, body.length, Number(architecture)], ...body]
  })
  return written([...steps, [ANSWER, 0, 0, ALLOWED]])
}

const refusing = (call: number): Step[] => [
  [EQUALS, 0, 1, call],
  [ANSWER, 0, 0, NO_SUCH_CALL],
]

const refusingWith = (call: number, argument: { index: number; value: number }): Step[] => [
  [EQUALS, 0, 4, call],
  [LOAD, 0, 0, argumentAt(argument.index)],
  [EQUALS, 0, 1, argument.value],
  [ANSWER, 0, 0, NOBODY_LISTENS],
  [ANSWER, 0, 0, ALLOWED],
]

/** How long the address of a screen's socket without a file is: two bytes for its kind, one in place of a file, and the name. */
function nameLength(display: string | undefined): number | undefined {
  const [, screen] = /^(?:unix)?:(\d+)/.exec(display ?? '') ?? []
  return screen === undefined ? undefined : 3 + `/tmp/.X11-unix/X${screen}`.length
}

function written(steps: readonly Step[]): Buffer {
  const filter = Buffer.alloc(steps.length * 8)
  // Both kinds of processor put the low byte first.
  steps.forEach(([code, whenEqual, otherwise, value], index) => {
    filter.writeUInt16LE(code, index * 8)
    filter.writeUInt8(whenEqual, index * 8 + 2)
    filter.writeUInt8(otherwise, index * 8 + 3)
    filter.writeUInt32LE(value, index * 8 + 4)
  })
  return filter
}
