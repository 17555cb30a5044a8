import { readdir, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { logger } from '../../../base/logger.ts'
import { recordName, recordsFolder, slotIn, transcriptNamedIn } from './resume-record.ts'
import { dropTranscript, removeTranscript } from './transcripts.ts'

/** A chat left alone for longer starts over from the app's own records. By then, the provider's cache has expired anyway. */
const RECORD_LIFETIME_MS = 30 * 24 * 60 * 60_000

type Sweeping = {
  configDir: string
  now: number
  /** Steps may add their slots while the sweep is running. */
  keep: ReadonlySet<string>
}

/** Deletes the records that no step has written for a month, and their transcripts. Returns how many. */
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

/**
 * Deletes the conversations of sessions that are gone. Records of earlier builds don't say whose they are, so all of these go too: their
 * sessions only start over.
 */
export async function removeSessionRecords(configDir: string, sessions: readonly string[]): Promise<void> {
  const folder = recordsFolder(configDir)
  for (const name of await namesIn(folder)) {
    if (!name.endsWith('.json')) continue
    const file = path.join(folder, name)
    const slot = await slotIn(file)
    if (slot !== undefined && !sessions.some((session) => slot.startsWith(`${session}/`))) continue
    const claudeSessionId = await transcriptNamedIn(file)
    await rm(file, { force: true })
    if (claudeSessionId) await dropTranscript(configDir, claudeSessionId)
  }
}

async function namesIn(folder: string): Promise<string[]> {
  try {
    return await readdir(folder)
  } catch (error) {
    if (error instanceof Error && 'code' in error && error.code === 'ENOENT') return []
    throw error
  }
}

/** The sweep of each folder: running, with the slots that it must keep, or finished. */
const sweeps = new Map<string, { done: Promise<void>; keep?: Set<string> }>()

/**
 * Starts a folder's only sweep with its first step, and settles once it has finished. A step that read its record earlier could find its
 * transcript deleted.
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
