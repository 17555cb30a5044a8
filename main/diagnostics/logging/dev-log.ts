/*
 * Writes a run's log entries as JSON lines to a file of its own, redacting each value before it is
 * serialized. The module holds one log in `current`; until `openDevLog` has set it, entries are
 * dropped and count as 0 bytes. Logging gives way under pressure: entries are dropped when too
 * much waits for the disk, and the file is closed once full. Older files are pruned whenever a log
 * is created.
 */
import { randomUUID } from 'node:crypto'
import { createWriteStream, mkdirSync, readdirSync, renameSync, rmSync, statSync, symlinkSync, type WriteStream } from 'node:fs'
import path from 'node:path'
import { normalize, serializeError } from '@tesselwick/shared/serialize-error.ts'
import { boundedLogLine } from './bounded-log-line.ts'
import { redactPart } from './redact.ts'

const KEPT_LOG_FILES = 20
const KEPT_LOG_BYTES = 120 * 1024 * 1024
const MAX_LOG_FILE_BYTES = 64 * 1024 * 1024
const MAX_PENDING_BYTES = 8 * 1024 * 1024
const MAX_LINE_BYTES = 65_536
const CUT_ENTRY_LENGTH = 4096
const CURRENT_NAME = 'current.jsonl'

type DevLog = {
  readonly file: string
  /** Writes an entry and returns its size in bytes, or 0 if it was dropped. */
  write(level: string, data: readonly unknown[], from?: { scope?: string; source?: string }): number
  close(): void
}

let current: DevLog | undefined

/** Opens this run's development log. Later calls do nothing. */
export function openDevLog(folder: string): void {
  current ??= createDevLog(folder)
}

export function getDevLogFilePath(): string | undefined {
  return current?.file
}

export const writeDevLogEntry: DevLog['write'] = (level, data, from) => current?.write(level, data, from) ?? 0

/** The development log: every line from the main process and the windows, as one JSON object per line and one file per run. */
export function createDevLog(folder: string, options: { bootedAt?: Date; maxFileBytes?: number } = {}): DevLog {
  const { bootedAt = new Date(), maxFileBytes = MAX_LOG_FILE_BYTES } = options
  mkdirSync(folder, { recursive: true })
  // Runs before the new file is opened, so up to 20 earlier files can remain beside it.
  pruneOldLogs(folder)
  // Some systems don't allow colons in file names.
  const file = path.join(folder, `${bootedAt.toISOString().replaceAll(':', '-')}.jsonl`)
  // The file is opened for appending, so bytes already in it count towards its limit.
  let written = statSync(file, { throwIfNoEntry: false })?.size ?? 0
  let stream: WriteStream | undefined = createWriteStream(file, { flags: 'a', mode: 0o600 })
  // Without a listener, a stream error would be thrown as an uncaught exception. With the stream
  // unset, later writes return 0.
  stream.on('error', () => {
    stream = undefined
  })
  if (process.platform !== 'win32') pointCurrentAt(file)

  function close() {
    stream?.end()
    stream = undefined
  }

  return {
    file,
    close,
    write(level, data, from = {}) {
      // Checked before serializing, to spare that work while the disk is behind.
      if (!stream || stream.writableLength >= MAX_PENDING_BYTES) return 0
      const line = `${entryLine(level, data, from)}\n`
      const bytes = Buffer.byteLength(line)
      if (stream.writableLength + bytes > MAX_PENDING_BYTES) return 0
      // The first entry that doesn't fit ends the log for this run, so even smaller ones after it
      // are dropped.
      if (written + bytes > maxFileBytes) {
        close()
        return 0
      }
      written += bytes
      stream.write(line)
      return bytes
    },
  }
}

/** Deletes the oldest logs of earlier runs beyond the limits on number and size. */
export function pruneOldLogs(folder: string): void {
  // Matches names that begin with a year, which leaves the `current.jsonl` link alone.
  const names = readdirSync(folder).filter((name) => /^\d{4}-.*\.jsonl$/.test(name))
  let kept = 0
  let bytes = 0
  // ISO times sort as text, so the reversed order is newest first.
  for (const name of names.sort().reverse()) {
    const file = path.join(folder, name)
    const size = statSync(file, { throwIfNoEntry: false })?.size ?? 0
    // A file that doesn't fit is deleted, but the search goes on. With 60, 50, 30 and 10 MiB,
    // newest first, the third would make 140 and goes, while the fourth makes exactly 120 and
    // stays.
    if (kept < KEPT_LOG_FILES && bytes + size <= KEPT_LOG_BYTES) {
      kept++
      bytes += size
    } else rmSync(file, { force: true })
  }
}

function entryLine(level: string, data: readonly unknown[], { scope, source }: { scope?: string; source?: string }): string {
  const time = new Date().toISOString()
  const entry = (msg: unknown) => JSON.stringify({ level, time, source, scope, msg })
  try {
    const line = entry(data.length === 1 ? serializeArg(data[0]) : data.map(serializeArg))
    // Strictly less, which leaves room for the line feed added later.
    if (Buffer.byteLength(line) < MAX_LINE_BYTES) return line
    // The cut JSON text becomes the message string of a new entry, so the line still parses as
    // JSON.
    return entry(`${boundedLogLine(line).slice(0, CUT_ENTRY_LENGTH)} [log entry truncated]`)
  } catch (error) {
    const reason = error instanceof Error ? error.message : 'unknown error'
    return JSON.stringify({ level, msg: `[dev-log serialization failed: ${reason}]`, time, source, scope })
  }
}

function serializeArg(value: unknown): unknown {
  const redacted = redactPart(value)
  if (typeof redacted === 'string') return redacted
  return redacted instanceof Error ? serializeError(redacted) : normalize(redacted, 5)
}

function pointCurrentAt(file: string) {
  const folder = path.dirname(file)
  // Linking straight to the final name would fail if it exists. Renaming a temporary link over it
  // replaces the old one in a single step.
  const link = path.join(folder, `.${randomUUID()}.jsonl`)
  try {
    symlinkSync(path.basename(file), link)
    renameSync(link, path.join(folder, CURRENT_NAME))
  } catch {
    // The log works even if the folder doesn't support links.
    rmSync(link, { force: true })
  }
}
