/*
 * Walks the operands one after another and builds the whole output of `du` in memory. Each folder
 * is measured with everything below it before its own line is printed, and its total is handed up
 * to the folder above. The set of counted hard links, the output limit and the list of complaints
 * are shared by all operands of a run. A complaint doesn't stop the walk, but it turns the exit
 * status to 1.
 */
import { lstatSync, realpathSync, statSync, type Stats } from 'node:fs'
import path from 'node:path'
import { comparedPath } from '@tesselwick/shared/host-path-within.ts'
import { holdJudged } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { readdirSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import type { ShellCommandResult } from '../../contracts.ts'
import type { WalkBounds } from '../operands.ts'
import type { DuOptions } from './parse-du-args.ts'
import type { DuOperand } from './resolve-operand.ts'

/**
 * This crosses into the worker as `workerData`, which is cloned, so it can hold only plain data
 * and no functions.
 */
export type DuWalk = { bounds: WalkBounds; maxOutput: number; operands: DuOperand[]; options: DuOptions; windows: boolean }

/** How many unreadable folders to list. The agent then knows that the total is incomplete. */
const MAX_COMPLAINTS = 20

/** Measures folders and prints the result like GNU's `du`. */
export function measureFolders({ bounds, maxOutput, operands, options, windows }: DuWalk): ShellCommandResult {
  const isLeftOut = leftOut(bounds)
  /** Files with several hard links, which take their space only once. */
  const counted = new Set<string>()
  const lines: string[] = []
  const complaints: string[] = []
  let [complaintCount, written, isCut] = [0, 0, false]

  const print = (bytes: number, display: string) => {
    const line = `${options.human ? humanSize(bytes) : Math.ceil(bytes / options.unit)}\t${display}\n`
    // Dropped lines count too, so once the limit is passed nothing more is added, and the output
    // is an unbroken beginning of the full one.
    written += line.length
    if (written > maxOutput) isCut = true
    else lines.push(line)
  }
  const complain = (line: string) => {
    complaintCount++
    if (complaintCount <= MAX_COMPLAINTS) complaints.push(`du: ${line}\n`)
  }

  function sizeOf(stats: Stats): number {
    // Folders are exempt, because on many file systems their link count also reflects their
    // subfolders. For a file with two names, the first one met carries the size and the second
    // adds 0.
    if (stats.nlink > 1 && !stats.isDirectory()) {
      const file = `${stats.dev}:${stats.ino}`
      if (counted.has(file)) return 0
      counted.add(file)
    }
    // Windows doesn't report blocks.
    return options.apparent || windows ? stats.size : stats.blocks * 512
  }

  // The depth limits only what is printed. Deeper folders are still walked, since their sizes
  // belong to the totals above them.
  function measureFolder(place: string, display: string, depth: number): number {
    let total = 0
    const below: string[] = []
    try {
      // Held only until the end of the `try` block. Subfolders are collected in `below` and walked
      // afterwards, so a deep tree doesn't keep a folder held for each level.
      using folder = holdJudged(place)
      const answer = isLeftOut(folder.real)
      if (answer) {
        // Either answer skips the folder without a line of its own; only a closed one leaves a
        // complaint.
        if (answer === 'closed') complain(`cannot read directory '${display}': Permission denied`)
        return 0
      }
      total += sizeOf(statSync(folder.at('')))
      for (const name of readdirSync(folder)) {
        // An entry that vanished since the listing gives undefined and is passed over. Links
        // aren't followed, so they count with their own size and can't lead the walk in circles.
        const stats = lstatSync(folder.at(name), { throwIfNoEntry: false })
        if (stats?.isDirectory()) below.push(name)
        else if (stats && !isLeftOut(path.join(folder.real, name))) {
          const size = sizeOf(stats)
          total += size
          // A file lies one level below its folder, hence `<`: with `-a -d 1`, files directly in
          // the operand are printed, but those in its subfolders are only added up.
          if (options.all && depth < options.maxDepth) print(size, joined(display, name))
        }
      }
    } catch (error) {
      // What was added before the error stays in the total, and subfolders found by then are still
      // walked.
      complain(`cannot read directory '${display}': ${REASONS[codeOf(error) ?? ''] ?? 'Input/output error'}`)
    }
    for (const name of below) total += measureFolder(path.join(place, name), joined(display, name), depth + 1)
    if (depth <= options.maxDepth) print(total, display)
    return total
  }

  function measurePlace(hostPath: string, display: string): number {
    // `resolveOperand` leaves a separator at the end when a link should be followed. Without one,
    // a link is measured as itself.
    const stats = hostPath.endsWith(path.sep)
      ? statSync(hostPath, { throwIfNoEntry: false })
      : lstatSync(hostPath, { throwIfNoEntry: false })
    if (!stats) {
      complain(`cannot access '${display}': No such file or directory`)
      return 0
    }
    if (stats.isDirectory()) return measureFolder(realpathSync.native(hostPath), display, 0)
    const size = sizeOf(stats)
    print(size, display)
    return size
  }

  let grandTotal = 0
  for (const operand of operands) {
    const { display } = operand
    if (operand.kind === 'missing') complain(`cannot access '${display}': No such file or directory`)
    else if (operand.kind === 'refused') complain(`cannot access '${display}': Permission denied\n${operand.refusal}`)
    else if (operand.kind === 'path') grandTotal += measurePlace(operand.hostPath, display)
    else {
      // The folder has no entry on the disk, so its total is just the sum of its children.
      const total = operand.children.reduce((sum, child) => sum + measurePlace(child.hostPath, child.display), 0)
      print(total, display)
      grandTotal += total
    }
  }
  if (options.grandTotal) print(grandTotal, 'total')
  if (complaintCount > MAX_COMPLAINTS) complaints.push(`du: ${complaintCount - MAX_COMPLAINTS} more could not be read\n`)
  if (isCut) complaints.push('du: there was more to print than fits; measure fewer folders, or use -s or -d\n')
  return { exitCode: complaintCount > 0 || isCut ? 1 : 0, stdout: lines.join(''), stderr: complaints.join('') }
}

const REASONS: Partial<Record<string, string>> = {
  EACCES: 'Permission denied',
  ELOOP: 'Not a directory',
  ENOENT: 'No such file or directory',
  ENOTDIR: 'Not a directory',
  EPERM: 'Operation not permitted',
}

/**
 * Avoids a double slash when the operand ends with one: `/` and `etc` give `/etc`.
 */
const joined = (folder: string, name: string) => (folder.endsWith('/') ? folder + name : `${folder}/${name}`)

/** Returns a check for whether a walk skips a place, and whether it mentions that. */
function leftOut({ closed, open, unmentioned }: WalkBounds): (real: string) => 'closed' | 'unmentioned' | undefined {
  const form = (place: string) => comparedPath(place, process.platform)
  // Later entries replace earlier ones for the same place, so `open` wins over the other two
  // lists.
  const known = new Map<string, 'closed' | 'unmentioned' | undefined>([
    ...closed.map((place) => [form(place), 'closed'] as const),
    ...unmentioned.map((place) => [form(place), 'unmentioned'] as const),
    ...open.map((place) => [form(place), undefined] as const),
  ])
  return (real) => {
    // Climbs from the place to the root, and the nearest listed folder decides. With `/a` closed
    // and `/a/b` open, `/a/x` is closed but `/a/b/c` isn't left out. `has` is needed because open
    // places are stored as undefined.
    for (let at = form(real); ; at = path.dirname(at)) {
      if (known.has(at)) return known.get(at)
      if (path.dirname(at) === at) return undefined
    }
  }
}

const UNITS = ['K', 'M', 'G', 'T', 'P']

/** Rounds up, with one decimal for values below ten. */
export function humanSize(bytes: number): string {
  if (bytes < 1024) return String(bytes)
  let [value, unit] = [bytes, -1]
  while (value >= 1024 && unit < UNITS.length - 1) {
    value /= 1024
    unit++
  }
  // The rounded value picks the format: 1536 bytes give `1.5K`, but 10189 bytes are about 9.95
  // KiB, which rounds up to 10 and prints as `10K`.
  const tenths = Math.ceil(value * 10) / 10
  if (tenths < 10) return `${tenths.toFixed(1)}${UNITS[unit]}`
  const whole = Math.ceil(value)
  // Rounding up can reach the next unit: 1048575 bytes are just under 1024 KiB and print as `1.0M`
  // instead of `1024K`.
  return whole === 1024 && unit < UNITS.length - 1 ? `1.0${UNITS[unit + 1]}` : `${whole}${UNITS[unit]}`
}
