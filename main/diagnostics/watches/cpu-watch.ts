import type { Logger } from '@tesselwick/shared/logger.ts'

/** Only one reading a minute, since each wakes the browser. */
export const READ_MS = 60_000
const HOT_PERCENT = 50
/** How many busy readings in a row are reported, so that short bursts aren't. */
const HOT_READS = 3
const MAX_REPORTS = 20

/** The state of one of the app's processes at a reading. */
export type CpuSample = {
  /** In percent of one core, since the last reading. */
  cpu: number
  pid: number
  serviceName?: string
  /** "Browser" for the main process, "Tab" for one that draws pages, "GPU", "Utility", or another. */
  type: string
}

type Episode = { hotReads: number[]; label: string; logged: boolean; startedAt: number }

/** Reports processes that are busy for minutes: once when that is certain, and once when it is over. */
export function createCpuWatch({ labelOf, log }: { labelOf: (sample: CpuSample) => string; log: Pick<Logger, 'info' | 'warn'> }) {
  const episodes = new Map<number, Episode>()
  let reports = 0
  let isSuppressed = false

  function end(pid: number, at: number) {
    const episode = episodes.get(pid)
    episodes.delete(pid)
    if (!episode?.logged) return
    const { hotReads, label, startedAt } = episode
    const average = hotReads.reduce((sum, each) => sum + each, 0) / hotReads.length
    log.info(
      `Sustained CPU ended: ${label} after ${minutes(at - startedAt)}, average ${percent(average)}, peak ${percent(Math.max(...hotReads))}`,
    )
  }
  function report(episode: Episode, sample: CpuSample, gpu: CpuSample | undefined, at: number) {
    if (reports >= MAX_REPORTS) {
      if (!isSuppressed) log.warn('Sustained CPU: further reports suppressed until the next launch')
      isSuppressed = true
      return
    }
    reports++
    episode.logged = true
    episode.label = labelOf(sample)
    const beside = gpu && gpu !== sample ? `; GPU process at ${percent(gpu.cpu)}` : ''
    log.warn(`Sustained CPU: ${episode.label} at ${percent(sample.cpu)} for ${minutes(at - episode.startedAt)}${beside}`)
  }

  return {
    /** Whether observing this sample will need the process's label, which may take a moment to find. */
    willName({ cpu, pid }: CpuSample): boolean {
      const episode = episodes.get(pid)
      return cpu >= HOT_PERCENT && reports < MAX_REPORTS && episode?.logged === false && episode.hotReads.length + 1 >= HOT_READS
    },
    observe(samples: readonly CpuSample[], at: number): void {
      const gpu = samples.find(({ type }) => type === 'GPU')
      for (const sample of samples) {
        const { cpu, pid } = sample
        const episode = episodes.get(pid)
        if (cpu < HOT_PERCENT) end(pid, at)
        else if (!episode) episodes.set(pid, { hotReads: [cpu], label: '', logged: false, startedAt: at - READ_MS })
        else {
          episode.hotReads.push(cpu)
          if (!episode.logged && episode.hotReads.length >= HOT_READS) report(episode, sample, gpu, at)
        }
      }
      for (const pid of Array.from(episodes.keys())) if (!samples.some((sample) => sample.pid === pid)) end(pid, at)
    },
  }
}

const percent = (value: number) => `${Math.round(value)}%`
const minutes = (ms: number) => `${Math.round(ms / 60_000)} min`
