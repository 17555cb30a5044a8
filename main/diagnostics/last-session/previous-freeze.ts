import { existsSync, rmSync } from 'node:fs'
import { runningPid } from '@tesselwick/shared/processes/running-process.ts'
import { logger } from '../../base/logger.ts'
import { readFreezeMarker } from '../watches/freeze-marker.ts'
import { describeFreeze, type Freeze } from '../watches/freeze-watch.ts'

/** The freeze that the previous session ended in. Any other process's that did is only logged: it keeps no marker of its session. */
export function reportPreviousFreeze(file: string, previousPid: number | undefined): Freeze | undefined {
  try {
    if (!existsSync(file)) return undefined
    const marker = readFreezeMarker(file)
    const living = marker && runningPid(marker.process ?? String(marker.pid))
    if (living !== undefined && living !== process.pid) return undefined
    rmSync(file)
    if (!marker) return undefined
    logger.warn(`A session (${marker.version}) ended with its main thread frozen for ${describeFreeze(marker)}.`)
    const { cpu, frozenMs, pid, startedAt } = marker
    return pid === previousPid ? { cpu, frozenMs, startedAt } : undefined
  } catch (error) {
    logger.warn('Could not read the previous freeze', error)
    return undefined
  }
}
