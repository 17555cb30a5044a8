import { readdir, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { logger } from '../../../base/logger.ts'
import { recordName, recordsFolder, transcriptNamedIn } from './resume-record.ts'
import { removeTranscript } from './transcripts.ts'

/** A chat that was left alone for longer starts over from the app's records. The provider has forgotten it by then anyway. */
const RECORD_LIFETIME_MS = 30 * 24 * 60 * 60_000

type Sweeping = {
  configDir: string
  now: number
  /** Steps may add theirs while the sweep runs. */
  keep: ReadonlySet<string>
}

/** Removes the records that no step has written for a month, with their transcripts. Answers how many. */
export async function sweepResumeRecords({ configDir, keep, now }: Sweeping): Promise<number> {
  const folder = recordsFolder(configDir)
  let removed = 0
  for (const name of await namesIn(folder)) {
    if (!name.endsWith('.json')) continue
    const file = path.join(folder, name)
    const written = await stat(file).catch(() => undefined)
    if (!written?.isFile() || now - written.mtimeMs < RECORD_LIFETIME_MS) continue
    const claudeSessionId = await transcriptNamedIn(file)
    if ([...keep].some((slot) => recordName(slot) === name)) continue
    await rm(file, { force: true })
    removed++
    if (claudeSessionId) await removeTranscript(configDir, claudeSessionId)
  }
  return removed
}

async function namesIn(folder: string): Promise<string[]> {
  try {
    return await readdir(folder)
  } catch (error) {
    // There is none before the first step.
    if (error instanceof Error && 'code' in error && error.code === 'ENOENT') return []
    throw error
  }
}

/** By folder: the sweep that runs, with the slots that it keeps, or has ended. */
const sweeps = new Map<string, { done: Promise<void>; keep?: Set<string> }>()

/**
 * Starts the one sweep of a folder as its first step begins, and answers once it has ended: a step that read its record before could
 * find the transcript gone.
 */
export function sweepOnce(configDir: string, slots: readonly string[]): Promise<void> {
  const running = sweeps.get(configDir)
  if (running) {
    for (const slot of slots) running.keep?.add(slot)
    return running.done
  }
  const keep = new Set(slots)
  const done = sweepResumeRecords({ configDir, keep, now: Date.now() })
    .then(
      (removed) => {
        if (removed)
          logger.info(`[claude-account] removed ${removed} resume records no step had written for a month, with their transcripts`)
      },
      (error: unknown) => logger.warn(`[claude-account] could not sweep resume records: ${String(error)}`),
    )
    .finally(() => sweeps.set(configDir, { done }))
  sweeps.set(configDir, { done, keep })
  return done
}
