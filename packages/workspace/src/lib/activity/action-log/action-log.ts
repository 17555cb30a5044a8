import { closeSync, fstatSync, mkdirSync, openSync, readFileSync, readSync, rmSync, statSync, writeSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { replaceFileSync } from '../../files/replace-file.ts'
import { dayFileOf, dayFiles, dayOf, REWRITING, startOfDay, unfinishedFiles, type DayFile } from './day-files.ts'
import { LoggedActionSchema, type ActionToLog, type LoggedAction } from './person-action.ts'

/** Half a year of busy days, a few hundred bytes an action. */
export const MAX_DAY_BYTES = 1024 * 1024
export const MAX_TOTAL_BYTES = 32 * 1024 * 1024
export const PER_KIND_PER_MINUTE = 60
export const REPEAT_WINDOW_MS = 5000

const MINUTE_MS = 60_000
const LINE_FEED = 10

type Options = {
  maxTotalBytes?: number
  now?: () => number
  /** Told once of the first action that could not be kept. */
  onError?: (error: unknown) => void
}
type Span = { since: number; until?: number }
type Page = Span & { limit: number; skip: number }

/**
 * What the person did in the app on this computer, a file for each day with a line for each action. Recording never throws and
 * never waits: the day's file stays open, and what a minute, a day and the folder may hold is bounded.
 */
export class ActionLog {
  readonly #dir: string
  readonly #maxTotalBytes: number
  readonly #now: () => number
  readonly #onError: (error: unknown) => void

  #day = ''
  #fd: number | undefined
  #dayBytes = 0
  #dayCapped = false

  #last: { at: number; same: string } | undefined
  #minute = -1
  readonly #perKind = new Map<string, number>()
  readonly #dropped = new Map<string, number>()
  #reported = false

  constructor(dir: string, { maxTotalBytes = MAX_TOTAL_BYTES, now = Date.now, onError = () => {} }: Options = {}) {
    this.#dir = dir
    this.#maxTotalBytes = maxTotalBytes
    this.#now = now
    this.#onError = onError
  }

  record(action: ActionToLog): void {
    try {
      const now = this.#now()
      this.#rollMinute(now)
      const same = JSON.stringify(action)
      if (this.#last?.same === same && now - this.#last.at < REPEAT_WINDOW_MS) return
      const taken = this.#perKind.get(action.kind) ?? 0
      if (taken >= PER_KIND_PER_MINUTE) {
        this.#dropped.set(action.kind, (this.#dropped.get(action.kind) ?? 0) + 1)
        return
      }
      this.#perKind.set(action.kind, taken + 1)
      if (this.#write(action, now)) this.#last = { at: now, same }
    } catch (error) {
      this.#report(error)
    }
  }

  /** What was done from `since` to `until`, both included, the oldest first. */
  async read({ since, until = this.#now() }: Span): Promise<LoggedAction[]> {
    const found: LoggedAction[] = []
    for (const { file } of this.#daysOf({ since, until })) found.push(...within(await actionsIn(file), { since, until }))
    return found.toSorted((one, other) => timeOf(one) - timeOf(other))
  }

  /** A page of it with the newest first. It reads the days of the page and the one before them. */
  async newestFirst({ limit, since, skip, until = this.#now() }: Page): Promise<{ actions: LoggedAction[]; more: boolean }> {
    const found: LoggedAction[] = []
    for (const { file } of this.#daysOf({ since, until }).toReversed()) {
      found.push(...within(await actionsIn(file), { since, until }).toSorted((one, other) => timeOf(other) - timeOf(one)))
      if (found.length > skip + limit) break
    }
    return { actions: found.slice(skip, skip + limit), more: found.length > skip + limit }
  }

  /** Deletes these records, as a read gave them. */
  remove(actions: readonly LoggedAction[]): void {
    if (!actions.length) return
    this.close()
    const going = new Set(actions.map((action) => JSON.stringify(LoggedActionSchema.parse(action))))
    const days = new Set(actions.map((action) => dayOf(timeOf(action))))
    for (const { file, start } of dayFiles(this.#dir)) {
      if (days.has(dayOf(start))) keepLines(file, (line) => !going.has(JSON.stringify(actionOf(line))))
    }
    this.#last = undefined
  }

  /** Deletes what was recorded at or after `since`, or everything. */
  clear(since = -Infinity): void {
    this.close()
    for (const file of unfinishedFiles(this.#dir)) rmSync(file, { force: true })
    for (const { end, file, start } of dayFiles(this.#dir)) {
      if (start >= since) rmSync(file, { force: true })
      else if (end > since) keepLines(file, (line) => isBefore(line, since))
    }
    this.#last = undefined
  }

  /** Lets go of the day's file. The next action opens it again. */
  close(): void {
    try {
      this.#flushDropped(this.#now())
    } catch (error) {
      this.#report(error)
    }
    this.#letGo()
  }

  #report(error: unknown): void {
    if (this.#reported) return
    this.#reported = true
    this.#onError(error)
  }

  #daysOf({ since, until }: Required<Span>): DayFile[] {
    const first = startOfDay(since)
    return dayFiles(this.#dir).filter(({ start }) => !(start < first) && start <= until)
  }

  #rollMinute(now: number): void {
    const minute = Math.floor(now / MINUTE_MS)
    if (minute === this.#minute) return
    this.#flushDropped(now)
    this.#minute = minute
    this.#perKind.clear()
  }

  #flushDropped(now: number): void {
    const dropped = [...this.#dropped]
    this.#dropped.clear()
    for (const [of, count] of dropped) this.#write({ kind: 'capped', of, dropped: count }, now)
  }

  /** Answers whether the day had room for it. */
  #write(action: ActionToLog, now: number): boolean {
    const fd = this.#openDay(now)
    if (this.#dayCapped) return false
    const line = lineOf(action, now)
    if (this.#dayBytes + line.length > MAX_DAY_BYTES) {
      this.#dayCapped = true
      writeWhole(fd, lineOf({ kind: 'capped', of: 'day', dropped: 1 }, now))
      return false
    }
    writeWhole(fd, line)
    this.#dayBytes += line.length
    return true
  }

  #openDay(now: number): number {
    const day = dayOf(now)
    if (this.#fd !== undefined && day === this.#day) return this.#fd
    this.#letGo()
    mkdirSync(this.#dir, { recursive: true })
    const file = dayFileOf(this.#dir, day)
    const fd = openSync(file, 'a+')
    this.#fd = fd
    this.#day = day
    endTornLine(fd)
    this.#dayBytes = fstatSync(fd).size
    this.#dayCapped = this.#dayBytes >= MAX_DAY_BYTES
    this.#sweep(file)
    return fd
  }

  /** The oldest days go until the folder fits. Today always stays. */
  #sweep(today: string): void {
    const earlier = dayFiles(this.#dir)
      .filter(({ file }) => file !== today)
      .map(({ file }) => ({ file, size: statSync(file).size }))
    let total = earlier.reduce((sum, { size }) => sum + size, this.#dayBytes)
    for (const { file, size } of earlier) {
      if (total <= this.#maxTotalBytes) return
      rmSync(file, { force: true })
      total -= size
    }
  }

  #letGo(): void {
    const fd = this.#fd
    this.#fd = undefined
    this.#day = ''
    if (fd === undefined) return
    try {
      closeSync(fd)
    } catch {
      // What was written is the system's by now; there is nothing left to do for it.
    }
  }
}

const timeOf = ({ at }: LoggedAction) => Date.parse(at)
const lineOf = (action: ActionToLog, now: number) => Buffer.from(`${JSON.stringify({ ...action, at: new Date(now).toISOString() })}\n`)

const within = (actions: readonly LoggedAction[], { since, until }: Required<Span>) =>
  actions.filter((action) => timeOf(action) >= since && timeOf(action) <= until)

function actionOf(line: string): LoggedAction | undefined {
  try {
    return LoggedActionSchema.safeParse(JSON.parse(line)).data
  } catch {
    return undefined
  }
}

async function actionsIn(file: string): Promise<LoggedAction[]> {
  // A day that can't be read is passed over.
  const text = await readFile(file, 'utf8').catch(() => '')
  return text.split('\n').flatMap((line) => actionOf(line) ?? [])
}

/** A line that nobody can read says nothing of when it was written: it goes with the rest of its day. */
function isBefore(line: string, since: number): boolean {
  const action = actionOf(line)
  return action !== undefined && timeOf(action) < since
}

function keepLines(file: string, keep: (line: string) => boolean): void {
  const lines = readFileSync(file, 'utf8').split('\n')
  const full = lines.filter((line) => line.trim() !== '')
  const kept = full.filter(keep)
  if (kept.length === full.length) return
  replaceFileSync(file, kept.map((line) => `${line}\n`).join(''), { temporary: `${file}${REWRITING}` })
}

function writeWhole(fd: number, bytes: Buffer): void {
  for (let written = 0; written < bytes.length;) written += writeSync(fd, bytes, written)
}

/** A crash or a full disk can leave half a line behind: the next one must not be lost with it. */
function endTornLine(fd: number): void {
  const { size } = fstatSync(fd)
  const last = Buffer.alloc(1)
  if (size > 0 && readSync(fd, last, 0, 1, size - 1) === 1 && last[0] !== LINE_FEED) writeWhole(fd, Buffer.from('\n'))
}
