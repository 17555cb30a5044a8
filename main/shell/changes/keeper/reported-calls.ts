import { callFilter, type Step } from '../../sandbox/call-filter.ts'

// Which calls of programs change files, and the filter by which the kernel reports them before they happen. Opening a file only for reading
// isn't reported, and so costs nothing.

/** A call that may change something. The numbers are the positions of its arguments. */
export type ReportedCall = {
  does: 'enter' | 'link' | 'make' | 'mode' | 'move' | 'open' | 'remove' | 'truncate'
  /** The position of the argument with an open folder from which the path starts. Otherwise it starts from the working folder. */
  folder?: number
  path: number
  /** At that position is no path, but the open file itself. */
  isOpen?: true
  flags?: number
  /** Only removes folders. */
  isForFolders?: true
  /** Where something is moved to. */
  to?: { folder?: number; path: number }
  /** The file that gets a further name. */
  of?: { folder?: number; path: number }
}

/** Each call with its numbers: for x86-64, 32-bit x86 and arm64. */
type Row = [numbers: [x64?: number, x86?: number, arm64?: number], call: ReportedCall]
const CALLS: Row[] = [
  // openat, open, creat
  [[257, 295, 56], { does: 'open', folder: 0, path: 1, flags: 2 }],
  [[2, 5], { does: 'open', path: 0, flags: 1 }],
  [[85, 8], { does: 'open', path: 0 }],
  // truncate, truncate64, ftruncate, ftruncate64
  [[76, 92, 45], { does: 'truncate', path: 0 }],
  [[undefined, 193], { does: 'truncate', path: 0 }],
  [[77, 93, 46], { does: 'truncate', path: 0, isOpen: true }],
  [[undefined, 194], { does: 'truncate', path: 0, isOpen: true }],
  // unlink, rmdir, unlinkat
  [[87, 10], { does: 'remove', path: 0 }],
  [[84, 40], { does: 'remove', path: 0, isForFolders: true }],
  [[263, 301, 35], { does: 'remove', folder: 0, path: 1, flags: 2 }],
  // rename, renameat, renameat2
  [[82, 38], { does: 'move', path: 0, to: { path: 1 } }],
  [[264, 302, 38], { does: 'move', folder: 0, path: 1, to: { folder: 2, path: 3 } }],
  [[316, 353, 276], { does: 'move', folder: 0, path: 1, flags: 4, to: { folder: 2, path: 3 } }],
  // mkdir, mkdirat, mknod, mknodat, symlink, symlinkat
  [[83, 39], { does: 'make', path: 0 }],
  [[258, 296, 34], { does: 'make', folder: 0, path: 1 }],
  [[133, 14], { does: 'make', path: 0 }],
  [[259, 297, 33], { does: 'make', folder: 0, path: 1 }],
  [[88, 83], { does: 'make', path: 1 }],
  [[266, 304, 36], { does: 'make', folder: 1, path: 2 }],
  // link, linkat
  [[86, 9], { does: 'link', path: 1, of: { path: 0 } }],
  [[265, 303, 37], { does: 'link', folder: 2, path: 3, of: { folder: 0, path: 1 } }],
  // chdir, fchdir. They change nothing, but then the working folder needn't be asked for each time.
  [[80, 12, 49], { does: 'enter', path: 0 }],
  [[81, 133, 50], { does: 'enter', path: 0 }],
  // chmod, fchmodat, fchmodat2
  [[90, 15], { does: 'mode', path: 0 }],
  [[268, 306, 53], { does: 'mode', folder: 0, path: 1 }],
  [[452, 452, 452], { does: 'mode', folder: 0, path: 1 }],
]
/** Programs for one processor may use the calls of several. The kernel's name of each, and its place in the list above. */
const KINDS: Partial<Record<string, Record<number, number>>> = { x64: { 0xc000003e: 0, 0x40000003: 1 }, arm64: { 0xc00000b7: 2 } }

const isArm = process.arch === 'arm64'
/** The flags of files that programs open, as these processors number them. */
export const OPENS = {
  toCreate: 0o100,
  onlyNew: 0o200,
  emptied: 0o1000,
  unnamed: 0o20000000,
  toWrite: 0o3,
  followsNoLink: isArm ? 0o100000 : 0o400000,
}
/** Any of these changes something. */
export const WRITES = OPENS.toWrite | OPENS.toCreate | OPENS.emptied

const [LOAD, EQUALS, AT_LEAST, HAS_BIT, ANSWER] = [0x20, 0x15, 0x35, 0x45, 0x06]
const [ALLOWED, REPORTED, NO_SUCH_CALL, INVALID] = [0x7fff0000, 0x7fc00000, 0x00050000 | 38, 0x00050000 | 22]
const [CALL_NUMBER, ARCHITECTURE] = [0, 4]
const argumentAt = (index: number) => 16 + 8 * index
/** What is done through it passes no filter. Programs do without. */
const IO_URING_SETUP = 425
/** A flag of `renameat2`: two things take each other's place. Many disks can't do that, so programs do without. */
const EXCHANGES = 2
/** x86 has a further set of 64-bit calls, which hardly any program uses. */
const FIRST_OF_X32 = 0x40000000

/** The filter in the kernel's format; undefined for a processor whose calls aren't listed here. */
export function reportingFilter(processor: string = process.arch): Buffer | undefined {
  const kinds = KINDS[processor]
  if (!kinds) return undefined
  const steps: Step[] = [[LOAD, 0, 0, ARCHITECTURE]]
  for (const [kind, column] of Object.entries(kinds)) {
    const block: Step[] = [
      [LOAD, 0, 0, CALL_NUMBER],
      [EQUALS, 0, 1, IO_URING_SETUP],
      [ANSWER, 0, 0, NO_SUCH_CALL],
    ]
    if (column === 0) block.push([AT_LEAST, 0, 1, FIRST_OF_X32], [ANSWER, 0, 0, NO_SUCH_CALL])
    for (const [numbers, { does, flags }] of CALLS) {
      const number = numbers[column]
      if (number === undefined) continue
      const look = flags === undefined ? [] : byFlags(does, flags)
      block.push([EQUALS, 0, look.length + 1, number], ...look, [ANSWER, 0, 0, REPORTED])
    }
    steps.push([EQUALS, 0, block.length + 1, Number(kind)], ...block, [ANSWER, 0, 0, ALLOWED])
  }
  steps.push([ANSWER, 0, 0, ALLOWED])
  return callFilter(steps)
}

/** What is answered by a call's flags alone. All others are reported. */
function byFlags(does: ReportedCall['does'], flags: number): Step[] {
  const load: Step = [LOAD, 0, 0, argumentAt(flags)]
  if (does === 'open') return [load, [HAS_BIT, 1, 0, WRITES], [ANSWER, 0, 0, ALLOWED]]
  return does === 'move' ? [load, [HAS_BIT, 0, 1, EXCHANGES], [ANSWER, 0, 0, INVALID]] : []
}

const known = new Map(
  Object.entries(KINDS[process.arch] ?? {}).flatMap(([kind, column]) =>
    CALLS.flatMap(([numbers, call]) => (numbers[column] === undefined ? [] : [[keyOf(Number(kind), numbers[column]), call] as const])),
  ),
)
function keyOf(kind: number, number: number): number {
  return kind * 1024 + number
}
export const reportedCall = (kind: number, number: number): ReportedCall | undefined => known.get(keyOf(kind, number))
