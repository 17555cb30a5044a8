import { readdirSync } from 'node:fs'
import { getSystemErrorName } from 'node:util'

// Calls of Linux that Node.js has no function for. This is the only file that uses `node:ffi`, which is still experimental: it needs
// `--experimental-ffi`, so these functions only work in threads and processes of the app that are started with `WITH_SYSTEM_CALLS`.

/** For `execArgv`. Without the second, the first use would be reported on the terminal. */
export const WITH_SYSTEM_CALLS = ['--experimental-ffi', '--disable-warning=ExperimentalWarning']

const open = () => {
  const ffi = process.getBuiltinModule('node:ffi')
  const { functions: library } = ffi.dlopen(null, {
    __errno_location: { return: 'pointer', arguments: [] },
    fcntl: { return: 'int32', arguments: ['int32', 'int32', 'int64'] },
    ioctl: { return: 'int32', arguments: ['int32', 'int64', 'pointer'] },
    mmap: { return: 'pointer', arguments: ['pointer', 'int64', 'int32', 'int32', 'int32', 'int64'] },
    poll: { return: 'int32', arguments: ['pointer', 'int64', 'int32'] },
    process_vm_readv: { return: 'int64', arguments: ['int32', 'pointer', 'int64', 'pointer', 'int64', 'int64'] },
    readlinkat: { return: 'int64', arguments: ['int32', 'pointer', 'pointer', 'int64'] },
    renameat2: { return: 'int32', arguments: ['int32', 'pointer', 'int32', 'pointer', 'int32'] },
    syscall: { return: 'int64', arguments: ['int64', 'int64', 'int64', 'pointer', 'pointer', 'int64'] },
  })
  const error = library.__errno_location()
  const at = (buffer: Buffer) => ffi.getRawPointer(buffer)
  const vectors = Buffer.alloc(32)
  const how = Buffer.alloc(24)
  const name = Buffer.alloc(8192)
  return {
    library,
    at,
    lastError: () => ffi.getInt32(error, 0),
    toBuffer: (pointer: bigint, length: number) => Buffer.from(ffi.toArrayBuffer(pointer, length, false)),
    vectors: { buffer: vectors, at: at(vectors) },
    how: { buffer: how, at: at(how) },
    name: { buffer: name, at: at(name) },
  }
}
let opened: ReturnType<typeof open> | undefined
const system = () => (opened ??= open())

const [NUMBERS, ARCHITECTURE] =
  process.arch === 'arm64' ? [{ prctl: 167n, seccomp: 277n }, 'arm64'] : [{ prctl: 157n, seccomp: 317n }, 'x64']
/** These have the same number everywhere. */
const [OPENAT2, PIDFD_OPEN] = [437n, 434n]
const hasSystemCalls = process.platform === 'linux' && process.arch === ARCHITECTURE

function failure(call: string): Error {
  const code = getSystemErrorName(-system().lastError())
  return Object.assign(new Error(`${code}: ${call}`), { code })
}

/** Whether this thread can make these calls. */
export function reachesSystem(): boolean {
  try {
    return hasSystemCalls && system() !== undefined
  } catch {
    // It was started without the flag, or the system's library is too old.
    return false
  }
}

const WORKING_FOLDER = -100
const EXCHANGE = 2

/** Two things on the same disk take each other's place in a single step. Throws errors with a `code`, such as ENOENT, EXDEV or EINVAL. */
export function exchange(one: string, other: string): void {
  const { at, library } = system()
  const [from, to] = [one, other].map((place) => Buffer.from(`${place}\0`))
  if (library.renameat2(WORKING_FOLDER, at(from), WORKING_FOLDER, at(to), EXCHANGE) !== 0) throw failure(`exchange '${one}' and '${other}'`)
}

const [SET_SIGNAL, SET_LEASE] = [10, 1024]
const [AGAINST_WRITERS, NO_LEASE] = [0n, 2n]
/** The system tells with a signal that somebody waits for the lease. Unlike the usual one, this one doesn't end a process that ignores it. */
const HARMLESS_SIGNAL = 23n

/**
 * Whether anybody has a file open to write, given a descriptor that only reads it. Undefined if that can't be told: the file belongs to
 * another account, or its disk doesn't know.
 */
export function isOpenToWrite(file: number): boolean | undefined {
  const { lastError, library } = system()
  library.fcntl(file, SET_SIGNAL, HARMLESS_SIGNAL)
  // Only granted while there is no writer. Whoever opens the file to write at this moment waits until it is given back.
  const isGranted = library.fcntl(file, SET_LEASE, AGAINST_WRITERS) === 0
  if (!isGranted) return lastError() === TRY_AGAIN ? true : undefined
  library.fcntl(file, SET_LEASE, NO_LEASE)
  return false
}

const [CLOSE_RANGE, AT_MOST, WHEN_A_PROGRAM_STARTS] = [436n, 0xffffffffn, 4n]
const [SET_DESCRIPTOR_FLAGS, CLOSED_WHEN_A_PROGRAM_STARTS] = [2, 1n]

/** Programs that this process starts from now on get no descriptor above 2 but those that they are given. */
export function keepDescriptors(): void {
  const { library } = system()
  if (Number(library.syscall(CLOSE_RANGE, 3n, AT_MOST, WHEN_A_PROGRAM_STARTS, 0n, 0n)) === 0) return
  // Linux before 5.11 can only be told for each.
  for (const name of readdirSync('/proc/self/fd'))
    if (Number(name) > 2) library.fcntl(Number(name), SET_DESCRIPTOR_FLAGS, CLOSED_WHEN_A_PROGRAM_STARTS)
}

// The calls below let one process learn what others are about to do, as `seccomp_unotify(2)` describes.

const [SET_NO_NEW_PRIVILEGES, SET_FILTER] = [38n, 1n]
const LISTENS = 0x08n
/** Signals don't interrupt a call that is being looked at. Since Linux 5.19; programs in Go get many signals. */
const ONLY_KILLED = 0x20n

/**
 * Puts this thread, and everything that it starts from now on, under a filter. Returns the descriptor on which the calls are reported that
 * the filter names. Until somebody answers there, each of these calls waits.
 */
export function reportCalls(filter: Buffer): number {
  const { at, library } = system()
  const program = Buffer.alloc(16)
  program.writeUInt16LE(filter.length / 8, 0)
  program.writeBigUInt64LE(at(filter), 8)
  // Otherwise only root may set a filter.
  library.syscall(NUMBERS.prctl, SET_NO_NEW_PRIVILEGES, 1n, 0n, 0n, 0n)
  for (const flags of [LISTENS | ONLY_KILLED, LISTENS]) {
    const listener = Number(library.syscall(NUMBERS.seccomp, SET_FILTER, flags, at(program), 0n, 0n))
    if (listener >= 0) return listener
  }
  throw failure('seccomp')
}

export const REPORT_BYTES = 80
const ANSWER_BYTES = 24
const [RECEIVE, SEND, IS_WAITING, SET_FLAGS] = [0xc0502100n, 0xc0182101n, 0x40082102n, 0x40082104n]
const GOES_ON = 1
const DISK_FULL = 28

/** Works with the reports of a listener. `report` is memory from `sharedMemory`. */
export function openReports(listener: number, report: Buffer) {
  const { at, library } = system()
  const answer = Buffer.alloc(ANSWER_BYTES)
  const [reportAt, answerAt] = [at(report), at(answer)]
  const send = (id: bigint, error: number, flags: number) => {
    answer.writeBigUInt64LE(id, 0)
    answer.writeInt32LE(-error, 16)
    answer.writeUInt32LE(flags, 20)
    library.ioctl(listener, SEND, answerAt)
  }
  // Both sides take turns on one processor core, which is much faster. Since Linux 6.6.
  library.ioctl(listener, SET_FLAGS, 1n)
  return {
    /** Waits for the next report. Returns false if its program was ended meanwhile. The memory must be empty. */
    next: () => library.ioctl(listener, RECEIVE, reportAt) === 0,
    /** Whether a call that was reported is still held. */
    isWaiting: (id: bigint): boolean => {
      answer.writeBigUInt64LE(id, 0)
      return library.ioctl(listener, IS_WAITING, answerAt) === 0
    },
    /** Lets a reported call go on. */
    letGoOn: (id: bigint): void => send(id, 0, GOES_ON),
    /** The call isn't made: its program hears that the disk is full. */
    refuse: (id: bigint): void => send(id, DISK_FULL, 0),
  }
}

const [READ_WRITE, SHARED] = [3, 1]

/** The content of an open file as memory. It outlives this process, whenever that ends. */
export function sharedMemory(file: number, length: number): Buffer {
  const { library, toBuffer } = system()
  const memory = library.mmap(0n, BigInt(length), READ_WRITE, SHARED, file, 0n)
  if (BigInt.asIntN(64, memory) === -1n) throw failure('mmap')
  return toBuffer(memory, length)
}

/** Returns a function that copies memory of other processes. It returns false if that can't be read. */
export function readingMemory(into: Buffer): (process: number, address: bigint, length: number) => boolean {
  const { at, library, vectors } = system()
  vectors.buffer.writeBigUInt64LE(at(into), 0)
  return (process, address, length) => {
    vectors.buffer.writeUInt32LE(length, 8)
    vectors.buffer.writeBigUInt64LE(address, 16)
    vectors.buffer.writeUInt32LE(length, 24)
    return Number(library.process_vm_readv(process, vectors.at, 1n, vectors.at + 16n, 1n, 0n)) === length
  }
}

/** For `openInRoot`: a path with a link in it fails as if there were too many (ELOOP). */
export const BY_NO_LINK = 0x04
/** Paths stay inside the root, and no link of the kernel's own, like those in `/proc`, leads anywhere. */
const [IN_ROOT, NO_MAGIC_LINKS] = [0x10, 0x02]
const [TRY_AGAIN, MOST_TRIES] = [11, 1000]

/**
 * Opens a path as a process sees it that has this root. The path has one character for each byte. Returns the descriptor, or a negative
 * error number.
 */
export function openInRoot(root: number, place: string, flags: number, only = 0): number {
  const { how, lastError, library, name } = system()
  name.buffer[name.buffer.write(place, 0, name.buffer.length - 1, 'latin1')] = 0
  how.buffer.writeUInt32LE(flags, 0)
  how.buffer[16] = IN_ROOT | NO_MAGIC_LINKS | only
  for (let tries = 0; ; tries++) {
    const found = Number(library.syscall(OPENAT2, BigInt(root), name.at, how.at, 24n, 0n))
    if (found >= 0) return found
    const error = lastError()
    // Something was renamed during the look.
    if (error !== TRY_AGAIN || tries > MOST_TRIES) return -error
  }
}

/** Where a link leads that was opened itself. The text has one character for each byte. */
export function targetOf(link: number): string {
  const { at, library } = system()
  const target = Buffer.alloc(4096)
  const length = Number(library.readlinkat(link, at(EMPTY), at(target), BigInt(target.length)))
  if (length < 0) throw failure('readlinkat')
  return target.toString('latin1', 0, length)
}
const EMPTY = Buffer.alloc(1)

/** A descriptor on which one can wait for the end of a process; undefined if it has ended. */
export function openProcess(pid: number): number | undefined {
  const found = Number(system().library.syscall(PIDFD_OPEN, BigInt(pid), 0n, 0n, 0n, 0n))
  return found < 0 ? undefined : found
}

const [READABLE, ENDED] = [1, 0x10 | 0x08 | 0x20]
type Waited = 'ended' | 'readable' | undefined

/**
 * Returns a function that waits until something can be read from one of these descriptors, or the other side of one has ended. Its answer is
 * the same list each time.
 */
export function waitingFor(descriptors: readonly number[]): (timeoutMs: number) => readonly Waited[] {
  const { at, library } = system()
  const asked = Buffer.alloc(8 * descriptors.length)
  descriptors.forEach((descriptor, index) => {
    asked.writeInt32LE(descriptor, 8 * index)
    asked.writeInt16LE(READABLE, 8 * index + 4)
  })
  const [askedAt, count] = [at(asked), BigInt(descriptors.length)]
  const answer: Waited[] = descriptors.map(() => undefined)
  return (timeoutMs) => {
    library.poll(askedAt, count, timeoutMs)
    for (let index = 0; index < answer.length; index++) {
      const found = asked[8 * index + 6]
      answer[index] = found & READABLE ? 'readable' : found & ENDED ? 'ended' : undefined
    }
    return answer
  }
}
