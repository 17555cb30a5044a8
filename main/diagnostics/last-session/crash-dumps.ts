import { globSync, readFileSync, rmSync, statSync } from 'node:fs'
import path from 'node:path'
import { textAt } from '@tesselwick/shared/processes/text-at.ts'
import { logger } from '../../base/logger.ts'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'

/** How many of this process's reports are kept. The browser limits its own dumps itself. */
const MAX_OWN_REPORTS = 5

/** Where crash dumps are stored: the browser's next to its profile, and the reports that this process writes when it runs out of memory. */
type DumpFolders = { browserDir: string; ownDir: string }

/** Has this process write a report if it ends without being able to run any more code. The report never leaves the computer. */
export function keepFatalReports(folder: string): void {
  const { report } = process
  Object.assign(report, { directory: folder, excludeEnv: true, excludeNetwork: true, compact: true, reportOnFatalError: true })
}

/** Why the process with that id ended without running any more code, for example because it was out of memory. */
export function fatalErrorOf(pid: number, folder: string): string | undefined {
  const [file] = globSync(`report.*.*.${pid}.*.json`, { cwd: folder }).toSorted().toReversed()
  if (!file) return undefined
  try {
    const { header } = JSON.parse(readFileSync(path.join(folder, file), 'utf8')) as { header?: { event?: unknown } }
    return typeof header?.event === 'string' ? header.event : undefined
  } catch {
    return undefined // The file is incomplete, probably because the disk was full.
  }
}

/** Logs the crash dumps that are new since the last call, and returns how many there are. */
export function reportNewCrashDumps({ browserDir, ownDir }: DumpFolders): number {
  const seenFile = path.join(ownDir, 'dumps-reported')
  try {
    const now = Date.now()
    const noted = Number(textAt(seenFile)) || 0
    // If the clock was set back, ignore the noted time. Otherwise no dump would count as new for a long time.
    const seen = noted > now ? 0 : noted
    const own = withTimes(ownDir, ['report.*.json'])
    const dumps = [...own, ...withTimes(browserDir, ['*/profile/{Crashpad,Crash Reports}/**/*.dmp'])]
      .filter(({ at }) => at > seen && at <= now)
      .toSorted((one, other) => one.at - other.at)
    for (const { at, file } of dumps) logger.error(`A process crashed at ${new Date(at).toISOString()}; its minidump is ${file}`)
    const newest = dumps.at(-1)
    if (newest) writeWholeFile(seenFile, String(newest.at))
    for (const { file } of own.toSorted((one, other) => other.at - one.at).slice(MAX_OWN_REPORTS)) rmSync(file, { force: true })
    return dumps.length
  } catch (error) {
    logger.warn('Could not read the crash dumps', error)
    return 0
  }
}

const withTimes = (cwd: string, patterns: string[]) =>
  globSync(patterns, { cwd }).flatMap((name) => {
    const file = path.join(cwd, name)
    // The browser may delete old dumps at any time.
    const found = statSync(file, { throwIfNoEntry: false })
    return found ? [{ at: found.mtimeMs, file }] : []
  })
