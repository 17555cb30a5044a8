import path from 'node:path'
import { LOG_LEVELS, type LogLevel } from '@tesselwick/shared/logger.ts'
import { addLogTransport, logger, type LogTransport } from '../../base/logger.ts'
import { breadcrumbTransport } from './breadcrumbs.ts'
import { getDevLogFilePath, openDevLog, writeDevLogEntry } from './dev-log.ts'
import { logFileLine } from './line-text.ts'
import { createLogVolumeMeter } from './log-volume-meter.ts'
import { createRotatingLogWriter } from './rotating-log-writer.ts'

const MAIN_LOG_BYTES = 8 * 1024 * 1024
const CONSOLE_LEVELS = { log: 'info', info: 'info', warn: 'warn', error: 'error', debug: 'debug', trace: 'debug' } as const

type LoggingOptions = {
  /** The folder for the logs. */
  folder: string
  isDevelopment: boolean
  /** The lowest level shown in the terminal, if that should be below warnings. `OSTREL_LOG_LEVEL` by default. */
  terminalLevel?: string
}

let mainLogFile: string | undefined

/**
 * Sets up logging. Call it before anything that may log. The returned function undoes it and writes what is still queued; the app itself
 * never needs it.
 */
export function startLogging(options: LoggingOptions): () => Promise<void> {
  const { folder, isDevelopment, terminalLevel = process.env.OSTREL_LOG_LEVEL } = options
  const file = path.join(folder, 'main.log')
  mainLogFile = file
  const writer = createRotatingLogWriter(() => file, MAIN_LOG_BYTES)
  const flushNow = () => writer.flushNow()
  process.on('exit', flushNow)
  const undo = [
    routeConsole(),
    addLogTransport(breadcrumbTransport),
    addLogTransport(terminalTransport(terminalLevel)),
    addLogTransport({ name: 'file', level: 'info', write: (line) => writer.write(logFileLine(line)) }),
    () => process.off('exit', flushNow),
  ]
  if (isDevelopment) undo.push(startDevLog(path.join(folder, 'development')))
  return async () => {
    for (const each of undo) each()
    await writer.flush()
  }
}

/** The text log of the main process. */
export function getMainLogFilePath(): string | undefined {
  return mainLogFile
}

/** The log whose end the person can view and copy. */
export const getActiveLogFilePath = getMainLogFilePath

/** The file to which other threads append complete lines. */
export function getLogFileForWorkers(): { path: string; format: 'text' } | undefined {
  return mainLogFile === undefined ? undefined : { path: mainLogFile, format: 'text' }
}

/** Handles a log line from a window and ignores anything else. Only development builds keep these lines. */
export function logWindowLine(message: unknown): void {
  if (typeof message !== 'object' || message === null) return
  const { level, args } = message as { level?: unknown; args?: unknown }
  if (typeof level === 'string' && Array.isArray(args)) writeDevLogEntry(level, args, { source: 'renderer' })
}

function startDevLog(folder: string): () => void {
  try {
    openDevLog(folder)
  } catch (error) {
    logger.warn('Could not open the development log', error)
  }
  const meter = createLogVolumeMeter({ warn: (line) => logger.warn(line) })
  const stop = addLogTransport({
    name: 'devFile',
    level: 'silly',
    write: ({ level, data, scope }) => meter.wrote(scope, writeDevLogEntry(level, data, { scope })),
  })
  const file = getDevLogFilePath() ?? 'unknown'
  process.stdout.write(`[dev-log] Writing to ${file}; the terminal shows warnings and errors (OSTREL_LOG_LEVEL=info for more)\n`)
  return stop
}

function terminalTransport(wanted: string | undefined): LogTransport {
  const level = LOG_LEVELS.find((each) => each === wanted?.toLowerCase()) ?? 'warn'
  // The terminal that started the app may be closed before the app is.
  for (const stream of [process.stdout, process.stderr]) if (!stream.listenerCount('error')) stream.on('error', () => {})
  return {
    name: 'console',
    level: LOG_LEVELS.indexOf(level) < LOG_LEVELS.indexOf('warn') ? 'warn' : level,
    write: (line) => void (isSevere(line.level) ? process.stderr : process.stdout).write(`${logFileLine(line)}\n`),
  }
}

const isSevere = (level: LogLevel) => level === 'error' || level === 'warn'

/** Adds what libraries print to the log. */
function routeConsole(): () => void {
  const own = { ...console }
  for (const [method, level] of Object.entries(CONSOLE_LEVELS)) {
    console[method as keyof typeof CONSOLE_LEVELS] = (...data: unknown[]) => logger.scope('console')[level](...data)
  }
  return () => void Object.assign(console, own)
}
