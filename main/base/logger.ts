import { LOG_LEVELS, type Logger, type LogLevel } from '@tesselwick/shared/logger.ts'

export type LogLine = {
  level: LogLevel
  /** The name of the logger, as given to `logger.scope('rpc')`. */
  scope?: string
  /** The values as they were passed to the logger. */
  data: readonly unknown[]
  time: Date
}

/** A destination for log lines, such as the terminal or a file. */
export type LogTransport = {
  name: string
  /** The least severe level that is written. */
  level: LogLevel
  write(line: LogLine): void
}

const transports = new Map<string, LogTransport>()
const writing = new Set<LogTransport>()

/** The main process's logger. Logging never throws and never blocks. */
export const logger: Logger = createLogger()

/** Adds a transport, replacing one with the same name. Returns a function that removes it. */
export function addLogTransport(transport: LogTransport): () => void {
  transports.set(transport.name, transport)
  return () => {
    if (transports.get(transport.name) === transport) transports.delete(transport.name)
  }
}

function createLogger(scope?: string): Logger {
  const levels = LOG_LEVELS.map((level) => [level, (...data: unknown[]) => write({ level, scope, data, time: new Date() })])
  return Object.assign(Object.fromEntries(levels) as Record<LogLevel, (...data: unknown[]) => void>, {
    scope: (name: string) => createLogger(name),
  })
}

function write(line: LogLine) {
  for (const transport of transports.values()) {
    // Skip a transport that logs while it is writing, because it would call itself forever.
    if (writing.has(transport) || LOG_LEVELS.indexOf(line.level) > LOG_LEVELS.indexOf(transport.level)) continue
    writing.add(transport)
    try {
      transport.write(line)
    } catch {
      // If one transport fails, for example because of a logged value, the others still get the line.
    } finally {
      writing.delete(transport)
    }
  }
}
