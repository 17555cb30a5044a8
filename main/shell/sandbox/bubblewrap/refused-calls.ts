import { readFileSync } from 'node:fs'
import { callFilter, type Step } from '../call-filter.ts'

// There are ways out of a sandbox that have no path, and so can't be closed by a mount. Instead, a filter refuses the system calls that
// lead there.
//
// The first is the kernel's key storage, which is open to everything in the person's session: Kerberos tickets, passwords of disks, keys of
// mounted folders.
//
// The second is sockets without a file. The screen and, on some systems, the desktop's buses listen on them, and accept everything that
// runs as the person. A program could type into a terminal, or make another program start anything. A filter can't see the name of such a
// socket, but it sees the exact length of its address. Programs then try the screen's socket that has a file. The person's is closed, while
// one that belongs to the agent is not.
//
// The third is a lease on a file. Whoever holds one keeps all others from writing to the file for up to 45 seconds, and being allowed to read
// it is enough. A program could so keep the app from saving the chats.
//
// The fourth is the memory of the sandbox's first process. It holds the mark by which the app knows whose programs these are, to end them and
// to note what they change. `arguments.ts` closes the files that lead to the same memory.

const [LOAD, AND, EQUALS, ANSWER] = [0x20, 0x54, 0x15, 0x06]
const ALLOWED = 0x7fff0000
const NO_SUCH_CALL = 0x00050000 | 38
const NOBODY_LISTENS = 0x00050000 | 111
/** What the system says of disks that have no leases. */
const NO_LEASES = 0x00050000 | 22
const NOT_PERMITTED = 0x00050000 | 1
const [CALL_NUMBER, ARCHITECTURE] = [0, 4]
const argumentAt = (index: number) => 16 + 8 * index
/** x86 has a second set of 64-bit calls. They have the same numbers plus this bit. */
const WITHOUT_X32 = 0xbfffffff

type Calls = { keys: number[]; control: number[]; connect: number; socketCall?: number; trace: number[]; writeMemory: number[] }

/**
 * The numbers of `add_key`, `request_key` and `keyctl`, of `fcntl` and `fcntl64`, of `connect`, of `ptrace`, and of `process_vm_writev`,
 * keyed by the kernel's code for the architecture of the calling program. The second set of x86 has its own numbers for the last two.
 */
const CALLS: Record<string, Record<string, Calls>> = {
  x64: {
    0xc000003e: { keys: [248, 249, 250], control: [72], connect: 42, trace: [101, 521], writeMemory: [311, 540] },
    0x40000003: { keys: [286, 287, 288], control: [55, 221], connect: 362, socketCall: 102, trace: [26], writeMemory: [348] },
  },
  arm64: {
    0xc00000b7: { keys: [217, 218, 219], control: [25], connect: 203, trace: [117], writeMemory: [271] },
    0x40000028: { keys: [309, 310, 311], control: [55, 221], connect: 283, trace: [26], writeMemory: [377] },
  },
}
/** The number of the first process, as programs in the sandbox see it. */
const FIRST_PROCESS = [1]
/** `F_SETLEASE`, and `F_SETDELEG`, which does the same for folders. */
const TAKING_A_LEASE = [1024, 1040]
/** Could connect without being seen by the filter. Has the same number on all processors. */
const IO_URING_SETUP = 425
/** Old 32-bit programs connect through this call, which doesn't show the length. */
const SOCKET_CALL_CONNECT = 3

/** The filter in the kernel's format; undefined for a processor whose call numbers aren't listed here. */
export function refusedCalls(environment: NodeJS.ProcessEnv, processor: string = process.arch): Buffer | undefined {
  const kinds = CALLS[processor]
  if (!kinds) return undefined
  const lengths = addressLengths(environment)
  const steps = Object.entries(kinds).flatMap(([architecture, { connect, control, keys, socketCall, trace, writeMemory }]): Step[] => {
    const body: Step[] = [
      [LOAD, 0, 0, CALL_NUMBER],
      [AND, 0, 0, WITHOUT_X32],
      ...keys.flatMap((call) => refusing(call)),
      ...control.flatMap((call) => refusingWith(call, 1, TAKING_A_LEASE, NO_LEASES)),
      ...trace.flatMap((call) => refusingWith(call, 1, FIRST_PROCESS, NOT_PERMITTED)),
      ...writeMemory.flatMap((call) => refusingWith(call, 0, FIRST_PROCESS, NOT_PERMITTED)),
      ...(lengths.length === 0 ? [] : [...refusing(IO_URING_SETUP), ...refusingWith(connect, 2, lengths, NOBODY_LISTENS)]),
      ...(lengths.length === 0 || socketCall === undefined ? [] : refusingWith(socketCall, 0, [SOCKET_CALL_CONNECT], NOBODY_LISTENS)),
      [ANSWER, 0, 0, ALLOWED],
    ]
    return [[LOAD, 0, 0, ARCHITECTURE], [EQUALS, 0, body.length, Number(architecture)], ...body]
  })
  return callFilter([...steps, [ANSWER, 0, 0, ALLOWED]])
}

const refusing = (call: number): Step[] => [
  [EQUALS, 0, 1, call],
  [ANSWER, 0, 0, NO_SUCH_CALL],
]

const refusingWith = (call: number, argument: number, values: readonly number[], answer: number): Step[] => [
  [EQUALS, 0, 2 + 2 * values.length, call],
  [LOAD, 0, 0, argumentAt(argument)],
  ...values.flatMap((value): Step[] => [
    [EQUALS, 0, 1, value],
    [ANSWER, 0, 0, answer],
  ]),
  [ANSWER, 0, 0, ALLOWED],
]

/**
 * Lengths of other addresses, which must stay allowed: internet addresses of both kinds, and socket files if a program doesn't give the
 * exact length.
 */
const OTHER_LENGTHS = [16, 28, 110]

/**
 * All screens, and the buses of input methods and accessibility tools, as listed by the kernel. These can type for the person too. A person
 * can have several screens, and the app may have been started without one of its own.
 */
const LISTENING = / @(\S*\/(?:dbus-[^\s/]+|\.X11-unix\/X\d+))$/gm

/**
 * The lengths of the addresses of the session's sockets without a file. Each has two bytes for the kind, one in place of a file, and the
 * name.
 */
function addressLengths({ DBUS_SESSION_BUS_ADDRESS: bus = '' }: NodeJS.ProcessEnv): number[] {
  const sockets = [...bus.matchAll(/\babstract=([^,;]+)/g), ...readFileSync('/proc/net/unix', 'utf8').matchAll(LISTENING)]
  return [...new Set(sockets.map(([, name]) => 3 + name.length))].filter((length) => !OTHER_LENGTHS.includes(length))
}
