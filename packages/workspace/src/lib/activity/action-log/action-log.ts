import { closeSync, fstatSync, mkdirSync, openSync, readFileSync, readSync, rmSync, statSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { replaceOwnFileSync } from '../../files/replace-file.ts'
import { dayFileOf, dayFiles, dayOf, REWRITING, unfinishedFiles, type DayFile } from './day-files.ts'
import { keptAction } from './kept-action.ts'
import { LoggedActionSchema, type ActionToLog, type LoggedAction } from './person-action.ts'
import { writeWhole } from '../../files/own-file.ts'

/** Room for half a year of busy days, at a few hundred bytes per action. */
export const MAX_DAY_BYTES = 1024 * 1024
const MAX_TOTAL_BYTES = 32 * 1024 * 1024
export const PER_KIND_PER_MINUTE = 60
export const REPEAT_WINDOW_MS = 5000
/** While somebody types into a file, it is saved every second or two. Within this time, that counts as one edit. */
const EDIT_REPEAT_WINDOW_MS = 60_000

const MINUTE_MS = 60_000
const LINE_FEED = 10

type Options = {
  maxTotalBytes?: number
  now?: () => number
  /** Called once, with the error of the first action that couldn't be saved. */
  onError?: (error: unknown) => void
  /** Returns what marks the open workspace in this log. */
  workspace?: () => string | undefined
}
type Span = { since: number; until?: number }
type Page = Span & { limit: number; skip: number }

/**
 * What the person did in the app on this computer: one file per day with one line per action. Recording never throws and never waits,
 * because the day's file stays open. The amounts per minute, per day and in the whole folder are limited.
 */
export class ActionLog {
  readonly #dir: string
  readonly #maxTotalBytes: number
  readonly #now: () => number
  readonly #onError: (error: unknown) => void
  readonly #workspace: () => string | undefined

  #day = ''
  #fd: number | undefined
  #dayBytes = 0
  #dayCapped = false

  #last: { at: number; same: string } | undefined
  #minute = -1
  readonly #perKind = new Map<string, number>()
  readonly #dropped = new Map<string, number>()
  #reported = false

  constructor(
    dir: string,
    { maxTotalBytes = MAX_TOTAL_BYTES, now = Date.now, onError = () => {}, workspace = () => undefined }: Options = {},
  ) {
    this.#dir = dir
    this.#maxTotalBytes = maxTotalBytes
    this.#now = now
    this.#onError = onError
    this.#workspace = workspace
  }

  record(done: ActionToLog): void {
    try {
      const action = keptAction(done)
      const now = this.#now()
      this.#rollMinute(now)
      const same = JSON.stringify(action)
      const repeatWindowMs = action.kind === 'edit' ? EDIT_REPEAT_WINDOW_MS : REPEAT_WINDOW_MS
      if (this.#last?.same === same && now - this.#last.at < repeatWindowMs) return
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

  /** The actions from `since` to `until`, both included, oldest first. */
  async read({ since, until = this.#now() }: Span): Promise<LoggedAction[]> {
    const found: LoggedAction[] = []
    for (const { file } of this.#daysOf({ since, until })) found.push(...within(await actionsIn(file), { since, until }))
    return found.toSorted((one, other) => timeOf(one) - timeOf(other))
  }

  /**
   * One page of actions, newest first. Reads only the days of that page and the few days before it that could still hold some of its
   * actions.
   */
  async newestFirst({ limit, since, skip, until = this.#now() }: Page): Promise<{ actions: LoggedAction[]; more: boolean }> {
    const found: LoggedAction[] = []
    const days = this.#daysOf({ since, until }).toReversed()
    for (const [index, { file }] of days.entries()) {
      found.push(...within(await actionsIn(file), { since, until }).toReversed())
      const next = days.at(index + 1)
      if (next && found.filter((action) => timeOf(action) > next.end + ZONES_MS).length > skip + limit) break
    }
    found.sort((one, other) => timeOf(other) - timeOf(one))
    return { actions: found.slice(skip, skip + limit), more: found.length > skip + limit }
  }

  /** How many actions there are from `since` on. */
  async count(since = -Infinity): Promise<number> {
    let count = 0
    for (const { end, file, start } of dayFiles(this.#dir)) {
      if (end + ZONES_MS <= since) continue
      if (start - ZONES_MS < since) count += within(await actionsIn(file), { since, until: Infinity }).length
      else count += linesOf(await readFile(file, 'utf8').catch(() => '')).length
    }
    return count
  }

  /** Deletes these actions, which must be as a read returned them. */
  remove(actions: readonly LoggedAction[]): void {
    if (!actions.length) return
    this.close()
    const going = new Set(actions.map((action) => JSON.stringify(LoggedActionSchema.parse(action))))
    const times = actions.map(timeOf)
    for (const day of dayFiles(this.#dir)) {
      if (times.some((at) => mayHold(day, { since: at, until: at })))
        keepLines(day.file, (line) => !going.has(JSON.stringify(actionOf(line))))
    }
    this.#last = undefined
  }

  /** Deletes the actions at or after `since`, or all of them. */
  clear(since = -Infinity): void {
    this.close()
    for (const file of unfinishedFiles(this.#dir)) rmSync(file, { force: true })
    for (const { end, file, start } of dayFiles(this.#dir)) {
      if (start - ZONES_MS >= since) rmSync(file, { force: true })
      else if (end + ZONES_MS > since) keepLines(file, (line) => isBefore(line, since))
    }
    this.#last = undefined
  }

  /**
   * Rewrites actions that earlier builds recorded as `record` would save them today, without secrets that those builds didn't recognize.
   */
  async keepAnew(pause: () => Promise<void> | undefined): Promise<void> {
    for (const { file } of dayFiles(this.#dir)) {
      const anew = new Map<string, string>()
      for (const line of linesOf(await readFile(file, 'utf8').catch(() => ''))) {
        await pause()
        const action = actionOf(line)
        const kept = action && JSON.stringify(keptAction(action))
        if (kept !== JSON.stringify(action)) anew.set(line, kept ?? line)
      }
      if (!anew.size) continue
      this.close()
      rewriteLines(file, (line) => anew.get(line) ?? line)
    }
  }

  /** Closes the day's file. The next action opens it again. */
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
    return dayFiles(this.#dir).filter((day) => mayHold(day, { since, until }))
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

  /** Returns whether the day's file had room for the action. */
  #write(action: ActionToLog, now: number): boolean {
    const fd = this.#openDay(now)
    if (this.#dayCapped) return false
    const workspace = this.#workspace()
    const line = lineOf({ ...action, ...(workspace && { workspace }) }, now)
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

  /** Deletes the oldest days until the folder is within its limit. Today always stays. */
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
      // The operating system already has everything that was written, so there is nothing left to do.
    }
  }
}

/** Days are named by the local date, and a travelling computer changes its time zone. This is the largest difference between two zones. */
const ZONES_MS = 26 * 60 * MINUTE_MS
const mayHold = ({ end, start }: DayFile, { since, until }: Required<Span>) => end + ZONES_MS > since && start - ZONES_MS <= until

const timeOf = ({ at }: LoggedAction) => Date.parse(at)
const lineOf = (action: ActionToLog, now: number) => Buffer.from(`${JSON.stringify({ ...action, at: new Date(now).toISOString() })}\n`)

const within = (actions: readonly LoggedAction[], { since, until }: Required<Span>) =>
  actions.filter((action) => timeOf(action) >= since && timeOf(action) <= until)

function actionOf(line: string): LoggedAction | undefined {
  return LoggedActionSchema.safeParse(jsonOf(line)).data
}

async function actionsIn(file: string): Promise<LoggedAction[]> {
  const text = await readFile(file, 'utf8').catch(() => '')
  return text.split('\n').flatMap((line) => actionOf(line) ?? [])
}

/** Whether a line was written before `since`. An unreadable line has no time, so it is deleted with the rest of its day. */
function isBefore(line: string, since: number): boolean {
  const action = actionOf(line)
  return action !== undefined && timeOf(action) < since
}

const linesOf = (text: string) => text.split('\n').filter((line) => line.trim() !== '')

const keepLines = (file: string, keep: (line: string) => boolean): void => rewriteLines(file, (line) => (keep(line) ? line : undefined))

/** Replaces each line with the result of `change`, or removes it if that returns nothing. */
function rewriteLines(file: string, change: (line: string) => string | undefined): void {
  const lines = linesOf(readFileSync(file, 'utf8'))
  const changed = lines.flatMap((line) => change(line) ?? [])
  if (changed.length === lines.length && changed.every((line, index) => line === lines[index])) return
  replaceOwnFileSync(file, changed.map((line) => `${line}\n`).join(''), { temporary: `${file}${REWRITING}` })
}

/** A crash or a full disk can leave half a line at the end. Ends that line, so that the next one isn't lost with it. */
function endTornLine(fd: number): void {
  const { size } = fstatSync(fd)
  const last = Buffer.alloc(1)
  if (size > 0 && readSync(fd, last, 0, 1, size - 1) === 1 && last[0] !== LINE_FEED) writeWhole(fd, Buffer.from('\n'))
}
