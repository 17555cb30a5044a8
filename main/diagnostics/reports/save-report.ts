import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { System } from '@tesselwick/desktop/types/system.ts'
import type { Report } from '../../../src/shared/problem-reports/reports.ts'
import { logger } from '../../base/logger.ts'
import { saveForPerson } from '../../permissions/places/persons-place.ts'
import { getActiveLogFilePath } from '../logging/start-logging.ts'
import { readEndOfFile } from './read-log-lines.ts'
import { ReportError, type FeedbackImage } from './send-report.ts'

/** The system's save dialog. */
export type AskWhere = Pick<System, 'chooseSavePath'>

async function askWhere({ chooseSavePath }: AskWhere, fileName: string): Promise<string | undefined> {
  const chosen = await chooseSavePath({ fileName })
  if (!chosen.ok) throw new ReportError(chosen.error.message)
  return chosen.value
}

const today = () => new Date().toISOString().slice(0, 10)

/** Saves a report where the person chooses, so that they can send it. With pictures, everything is saved in one archive. */
export async function saveReport(report: Report, images: readonly FeedbackImage[], system: AskWhere): Promise<string | undefined> {
  const text = `${JSON.stringify(report, null, 2)}\n`
  const file = await askWhere(system, `tesselwick-report-${today()}.${images.length ? 'zip' : 'json'}`)
  if (!file) return undefined
  const content = images.length ? await archive(text, images) : text
  await saveForPerson(file, content).catch((cause: Error) => {
    throw new ReportError(cause.message, { cause })
  })
  return file
}

async function archive(text: string, images: readonly FeedbackImage[]): Promise<Uint8Array> {
  const { TextReader, Uint8ArrayReader, Uint8ArrayWriter, ZipWriter } = await import('@zip.js/zip.js')
  const zip = new ZipWriter(new Uint8ArrayWriter(), { useWebWorkers: false })
  await zip.add('report.json', new TextReader(text))
  for (const [index, { bytes, name }] of images.entries()) await zip.add(`${index + 1} ${path.basename(name)}`, new Uint8ArrayReader(bytes))
  return zip.close()
}

const LOG_TAIL_BYTES = 1024 * 1024

/** The end of the current log. Undefined if there is none. */
export function readLogTail(file = getActiveLogFilePath()): { text: string; totalBytes: number; truncated: boolean } | undefined {
  try {
    return file === undefined ? undefined : readEndOfFile(file, LOG_TAIL_BYTES)
  } catch (error) {
    // A new build has no log until its first line.
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') logger.warn('Could not read the log', error)
    return undefined
  }
}

type SavedLog =
  | { status: 'saved'; path: string }
  | { status: 'canceled' | 'no-log' }
  /** The reason is given only if the person can do something about it. */
  | { status: 'failed'; reason?: string }

/** Copies the log to where the person chooses. */
export async function saveLogCopy(system: AskWhere, log = getActiveLogFilePath()): Promise<SavedLog> {
  if (log === undefined) return { status: 'no-log' }
  try {
    const file = await askWhere(system, `tesselwick-log-${today()}${path.extname(log)}`)
    if (!file) return { status: 'canceled' }
    await saveForPerson(file, await readFile(log))
    return { status: 'saved', path: file }
  } catch (error) {
    logger.warn('Could not save a copy of the log', error)
    return { status: 'failed', ...(error instanceof ReportError && { reason: error.message }) }
  }
}
