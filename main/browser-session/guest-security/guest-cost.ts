import { readFile } from 'node:fs/promises'
import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { z } from 'zod'
import type { GuestCost } from '../../base/browser-view-manager.ts'
import { runProgram } from '../../base/run-program.ts'
import { guests as livingGuests } from '../../guests/registry.ts'

/** Many tabs are asked about at once; they share one run of the system's program. */
const FRESH_MS = 2000
const TIMEOUT_MS = 5000
const PAGE_MS = 1000
const LINUX_TICKS_PER_SECOND = 100
const LINUX_PAGE_BYTES = 4096

type Usage = { cpuSeconds: number; memoryBytes: number }
type ProcessCost = Pick<GuestCost, 'cpuPercent' | 'memoryBytes'>
type ReadUsage = (pids: readonly number[]) => Promise<Map<number, Usage>>

type GuestCostServices = {
  guests?: Pick<typeof livingGuests, 'records'>
  now?: () => number
  read?: ReadUsage
}

/**
 * How much processor time and memory pages use, measured by process. Pages of one site can share a process and then report the same total.
 */
export function createGuestCosts({ guests = livingGuests, now = Date.now, read = readUsage() }: GuestCostServices = {}) {
  let last: { at: number; usage: Map<number, Usage> } | undefined
  let reading: { at: number; costs: Promise<{ costs: Map<number, ProcessCost>; pidOf: Map<string, number> }> } | undefined

  async function readCosts() {
    const living = guests.records().filter(({ entry }) => !entry.closing)
    const found = await Promise.all(living.map(async ({ contents, entry }) => [entry.targetId, await processOf(contents)] as const))
    const pidOf = new Map(found.flatMap(([targetId, pid]) => (pid === undefined ? [] : [[targetId, pid] as const])))
    const usage = await read(Array.from(new Set(pidOf.values())))
    const at = now()
    const before = last
    last = { at, usage }
    const costs = new Map<number, ProcessCost>()
    for (const [pid, { cpuSeconds, memoryBytes }] of usage) {
      const earlier = before?.usage.get(pid)
      const seconds = before ? (at - before.at) / 1000 : 0
      const cpuPercent = earlier && seconds > 0 ? Math.max(0, (100 * (cpuSeconds - earlier.cpuSeconds)) / seconds) : 0
      costs.set(pid, { cpuPercent, memoryBytes })
    }
    return { costs, pidOf }
  }
  /** The usage of every page's process, by process id. */
  function costsByPid() {
    if (!reading || now() - reading.at >= FRESH_MS) reading = { at: now(), costs: readCosts() }
    return reading.costs
  }

  return {
    /** Undefined if the page has gone or the system doesn't say. */
    guestCost: async (targetId: string): Promise<GuestCost | undefined> => {
      const { costs, pidOf } = await costsByPid()
      const pid = pidOf.get(targetId)
      const cost = pid === undefined ? undefined : costs.get(pid)
      const sharedWith = Array.from(pidOf).flatMap(([other, its]) => (its === pid && other !== targetId ? [other] : []))
      return cost && { ...cost, sharedWith }
    },
  }
}

/** A page that hangs must not hold up the others. */
const processOf = (guest: Guest) => withinTimeout(guest.processId(), PAGE_MS, () => new Error('No answer')).catch(() => undefined)

/** The processor time and current memory of processes. Leaves out those that have ended. */
function readUsage(platform: NodeJS.Platform = process.platform, run: RunProgram = runProgram): ReadUsage {
  const options = { timeoutMs: TIMEOUT_MS }
  if (platform === 'linux')
    return async (pids) => {
      const stats = await Promise.all(pids.map(async (pid) => [pid, await readFile(`/proc/${pid}/stat`, 'utf8').catch(() => '')] as const))
      return new Map(stats.flatMap(([pid, stat]) => (stat ? [[pid, linuxUsage(stat)] as const] : [])))
    }
  if (platform === 'win32')
    return async (pids) => {
      if (!pids.length) return new Map()
      const script = `ConvertTo-Json -Compress @(Get-Process -Id ${pids.join()} -ErrorAction SilentlyContinue | Select-Object Id,CPU,WorkingSet64)`
      const { stdout } = await run('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', script], options)
      return windowsUsage(stdout)
    }
  return async (pids) =>
    pids.length ? darwinUsage((await run('/bin/ps', ['-o', 'pid=,time=,rss=', '-p', pids.join()], options)).stdout) : new Map()
}

export function linuxUsage(stat: string): Usage {
  // The process name in parentheses may itself contain spaces and parentheses. The state, the third field, follows it.
  const fields = stat
    .slice(stat.lastIndexOf(')') + 2)
    .split(' ')
    .map(Number)
  return { cpuSeconds: (fields[11] + fields[12]) / LINUX_TICKS_PER_SECOND, memoryBytes: fields[21] * LINUX_PAGE_BYTES }
}
/** Parses lines such as "  123   1:02.50  20480". Hours appear only if there are any; memory is in kilobytes. */
export const darwinUsage = (listed: string): Map<number, Usage> =>
  new Map(
    Array.from(listed.matchAll(/^\s*(\d+)\s+([\d:.]+)\s+(\d+)\s*$/gm), ([, pid, time, kilobytes]) => [
      Number(pid),
      { cpuSeconds: time.split(':').reduce((sum, part) => sum * 60 + Number(part), 0), memoryBytes: Number(kilobytes) * 1024 },
    ]),
  )
const WindowsSchema = z.array(z.object({ Id: z.number(), CPU: z.number().nullable(), WorkingSet64: z.number() }))
export const windowsUsage = (listed: string): Map<number, Usage> =>
  new Map(
    (listed.trim() ? WindowsSchema.parse(JSON.parse(listed)) : []).map(({ CPU, Id, WorkingSet64 }) => [
      Id,
      { cpuSeconds: CPU ?? 0, memoryBytes: WorkingSet64 },
    ]),
  )
