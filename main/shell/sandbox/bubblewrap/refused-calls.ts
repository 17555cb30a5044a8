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
//
// The fifth is a file that gives whoever runs it the rights of its owner. In a folder that several people use, another account of the
// computer would become the person by it.

const [LOAD, AND, JUMP, EQUALS, HAS_BIT, ANSWER] = [0x20, 0x54, 0x05, 0x15, 0x45, 0x06]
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

/** Positions of arguments, keyed by the number of the call. */
type Positions = Record<number, number>

type Calls = {
  keys: number[]
  control: number[]
  connect: number
  socketCall?: number
  trace: number[]
  writeMemory: number[]
  /** These come with the position of their mode. */
  setMode: Positions
  make: Positions
  /** These come with the position of their flags. The mode follows, and only counts if they make a file. */
  open: Positions
}

/**
 * The numbers of `add_key`, `request_key` and `keyctl`, of `fcntl` and `fcntl64`, of `connect`, of `ptrace`, of `process_vm_writev`, of
 * `chmod`, `fchmod`, `fchmodat` and `fchmodat2`, of `creat`, `mknod` and `mknodat`, and of `open` and `openat`, keyed by the kernel's code for
 * the architecture of the calling program. The second set of x86 has its own numbers for `ptrace` and `process_vm_writev`. Folders are left
 * out, since the kernel makes them without these bits.
 */
const CALLS: Record<string, Record<string, Calls>> = {
  x64: {
    0xc000003e: {
      keys: [248, 249, 250],
      control: [72],
      connect: 42,
      trace: [101, 521],
      writeMemory: [311, 540],
      setMode: { 90: 1, 91: 1, 268: 2, 452: 2 },
      make: { 85: 1, 133: 1, 259: 2 },
      open: { 2: 1, 257: 2 },
    },
    0x40000003: {
      keys: [286, 287, 288],
      control: [55, 221],
      connect: 362,
      socketCall: 102,
      trace: [26],
      writeMemory: [348],
      setMode: { 15: 1, 94: 1, 306: 2, 452: 2 },
      make: { 8: 1, 14: 1, 297: 2 },
      open: { 5: 1, 295: 2 },
    },
  },
  arm64: {
    0xc00000b7: {
      keys: [217, 218, 219],
      control: [25],
      connect: 203,
      trace: [117],
      writeMemory: [271],
      setMode: { 52: 1, 53: 2, 452: 2 },
      make: { 33: 2 },
      open: { 56: 2 },
    },
    0x40000028: {
      keys: [309, 310, 311],
      control: [55, 221],
      connect: 283,
      trace: [26],
      writeMemory: [377],
      setMode: { 15: 1, 94: 1, 333: 2, 452: 2 },
      make: { 8: 1, 14: 1, 324: 2 },
      open: { 5: 1, 322: 2 },
    },
  },
}
/** The number of the first process, as programs in the sandbox see it. */
const FIRST_PROCESS = [1]
/** `F_SETLEASE`, and `F_SETDELEG`, which does the same for folders. */
const TAKING_A_LEASE = [1024, 1040]
/**
 * `io_uring_setup` and `openat2`. By the first, programs could connect and make files unseen by the filter, and the second has its mode in
 * memory, where no filter can look. Programs do without them where the system is older. They have the same numbers on all processors.
 */
const UNSEEN = [425, 437]
/** The owner's rights for whoever runs a file, and those of its group. */
const [AS_OWNER, AS_GROUP] = [0o4000, 0o2000]
/** The flags for making a file, with and without a name. */
const MAKES_FILE = 0o100 | 0o20000000
/** Old 32-bit programs connect through this call, which doesn't show the length. */
const SOCKET_CALL_CONNECT = 3

/** The filter in the kernel's format; undefined for a processor whose call numbers aren't listed here. */
export function refusedCalls(environment: NodeJS.ProcessEnv, processor: string = process.arch): Buffer | undefined {
  const kinds = CALLS[processor]
  if (!kinds) return undefined
  const lengths = addressLengths(environment)
  const steps = Object.entries(kinds).flatMap(([architecture, calls]): Step[] => {
    const { connect, control, keys, make, open, setMode, socketCall, trace, writeMemory } = calls
    const body: Step[] = [
      [LOAD, 0, 0, CALL_NUMBER],
      [AND, 0, 0, WITHOUT_X32],
      ...[...keys, ...UNSEEN].flatMap((call) => refusing(call)),
      ...control.flatMap((call) => refusingWith(call, 1, TAKING_A_LEASE, NO_LEASES)),
      ...trace.flatMap((call) => refusingWith(call, 1, FIRST_PROCESS, NOT_PERMITTED)),
      ...writeMemory.flatMap((call) => refusingWith(call, 0, FIRST_PROCESS, NOT_PERMITTED)),
      // Shared folders and repositories hand on their group by the same bit, and the kernel sets it only for groups of the person. A new file
      // in such a folder would get it for any group.
      ...positions(setMode).flatMap(([call, mode]) => refusingBits(call, [[mode, AS_OWNER]])),
      ...positions(make).flatMap(([call, mode]) => refusingBits(call, [[mode, AS_OWNER | AS_GROUP]])),
      ...positions(open).flatMap(([call, flags]) =>
        refusingBits(call, [
          [flags, MAKES_FILE],
          [flags + 1, AS_OWNER | AS_GROUP],
        ]),
      ),
      ...refusingWith(connect, 2, lengths, NOBODY_LISTENS),
      ...(lengths.length === 0 || socketCall === undefined ? [] : refusingWith(socketCall, 0, [SOCKET_CALL_CONNECT], NOBODY_LISTENS)),
      [ANSWER, 0, 0, ALLOWED],
    ]
    // A comparison can't skip more than 255 steps.
    return [[LOAD, 0, 0, ARCHITECTURE], [EQUALS, 1, 0, Number(architecture)], [JUMP, 0, 0, body.length], ...body]
  })
  return callFilter([...steps, [ANSWER, 0, 0, ALLOWED]])
}

const positions = (given: Positions) => Object.entries(given).map(([call, position]) => [Number(call), position] as const)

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

/** Refuses a call if each of these arguments has one of its bits. */
const refusingBits = (call: number, bits: readonly [argument: number, bits: number][]): Step[] => [
  [EQUALS, 0, 2 + 2 * bits.length, call],
  ...bits.flatMap(([argument, any], index): Step[] => [
    [LOAD, 0, 0, argumentAt(argument)],
    [HAS_BIT, 0, 2 * (bits.length - index) - 1, any],
  ]),
  [ANSWER, 0, 0, NOT_PERMITTED],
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
