import type { Desktop } from '@tesselwick/desktop/types/desktop.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { logger } from '../../base/logger.ts'
import { guests as livingGuests } from '../../guests/registry.ts'
import { createCpuWatch, READ_MS, type CpuSample } from './cpu-watch.ts'

/** After a longer pause, the computer was asleep, so the usage since the last reading means nothing. */
const SLEPT_MS = READ_MS * 1.5
const ANSWERS_WITHIN_MS = 2000
const MAX_HOSTS = 3

/** The browser's names for types of processes. */
const TYPES: Readonly<Record<string, string>> = { renderer: 'Tab', GPU: 'GPU', utility: 'Utility' }

type ProcessServices = {
  desktop: () => Pick<Desktop, 'health' | 'windows'> | undefined
  guests?: Pick<typeof livingGuests, 'records'>
}

/** Which process draws which pages. Read only when a process needs a name, since there is no event for changes. */
async function pagesByProcess({ desktop, guests = livingGuests }: ProcessServices): Promise<PagesByProcess> {
  const asked = <Pid>(pid: Promise<Pid>) => withinTimeout(pid, ANSWERS_WITHIN_MS, () => new Error('No answer')).catch(() => undefined)
  const { health, windows } = desktop() ?? {}
  const appWindows = health && windows ? await Promise.all(windows.list().map((window) => asked(health.processOf(window)))) : []
  const pages = await Promise.all(
    guests.records().map(async ({ contents }) => ({ host: hostOf(contents.state().address), pid: await asked(contents.processId()) })),
  )
  return { appWindows, pages }
}
type PagesByProcess = {
  appWindows: readonly (number | undefined)[]
  pages: readonly { host: string; pid: number | undefined }[]
}

/** Describes a process for the log. Names only the hosts of pages: these lines are part of reports, and a path can be private. */
export function describeProcess({ pid, serviceName = 'unknown', type }: CpuSample, drawn: PagesByProcess): string {
  if (type === 'GPU') return 'GPU process'
  if (type === 'Browser') return 'main process'
  if (type === 'Utility') return `utility process (${serviceName})`
  if (type !== 'Tab') return `${type} process`
  if (drawn.appWindows.includes(pid)) return 'app window renderer'
  const hosts = new Set(drawn.pages.flatMap((page) => (page.pid === pid && page.host ? [page.host] : [])))
  return hosts.size ? `browser tab renderer (${Array.from(hosts).slice(0, MAX_HOSTS).join(', ')})` : 'renderer'
}

/** Measures once a minute how busy each of the app's processes is. */
export function watchProcessCpu(services: ProcessServices): () => void {
  const log = logger.scope('cpu')
  let drawn: PagesByProcess = { appWindows: [], pages: [] }
  const watch = createCpuWatch({ labelOf: (sample) => describeProcess(sample, drawn), log })
  const read = createProcessReader(services)
  async function observe() {
    const samples = await read()
    if (!samples) return
    if (samples.some((sample) => watch.willName(sample))) drawn = await pagesByProcess(services)
    watch.observe(samples, Date.now())
  }
  const look = () => void observe().catch((error: unknown) => log.warn('Could not read what the processes use', error))
  look()
  const timer = setInterval(look, READ_MS).unref()
  return () => clearInterval(timer)
}

/** Returns undefined for the first reading and the first after a sleep. These only serve as a baseline. */
function createProcessReader({ desktop }: ProcessServices) {
  let last: { at: number; seconds: Map<number, number> } | undefined
  return async (): Promise<CpuSample[] | undefined> => {
    const running = desktop()
    const told = running ? await running.health.processes().catch(() => []) : []
    const own = process.cpuUsage()
    const processes = [
      { pid: process.pid, type: 'Browser', seconds: (own.system + own.user) / 1e6 },
      ...told.map(({ cpuSeconds, kind, pid }) => ({ pid, type: TYPES[kind] ?? kind, seconds: cpuSeconds })),
    ]
    const at = Date.now()
    const before = last
    last = { at, seconds: new Map(processes.map(({ pid, seconds }) => [pid, seconds])) }
    const sinceMs = before ? at - before.at : 0
    if (!before || sinceMs <= 0 || sinceMs > SLEPT_MS) return undefined
    return processes.flatMap(({ pid, seconds, type }) => {
      const earlier = before.seconds.get(pid)
      return earlier === undefined ? [] : [{ pid, type, cpu: Math.max(0, ((seconds - earlier) * 100_000) / sinceMs) }]
    })
  }
}

const hostOf = (address: string) => URL.parse(address)?.host ?? ''
