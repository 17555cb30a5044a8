import { LOG_LEVELS, type Logger, type LogLevel } from '@tesselwick/shared/logger.ts'

export type LogLine = {
  level: LogLevel
  /** The name of the logger that wrote it: `logger.scope('rpc')`. */
  scope?: string
  /** The logged values as they were given. */
  data: readonly unknown[]
  time: Date
}

/** Where log lines go: the terminal, a file, the breadcrumbs. */
export type LogTransport = {
  name: string
  /** The least severe level that it takes. */
  level: LogLevel
  write(line: LogLine): void
}

const transports = new Map<string, LogTransport>()
const writing = new Set<LogTransport>()

/** The main process's logger. Logging never throws and never waits. */
export const logger: Logger = createLogger()

/** Adds a transport in place of the one of the same name; the answered function takes it away. */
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
    // A transport that logs while it writes would call itself for ever.
    if (writing.has(transport) || LOG_LEVELS.indexOf(line.level) > LOG_LEVELS.indexOf(transport.level)) continue
    writing.add(transport)
    try {
      transport.write(line)
    } catch {
      // A line that one transport cannot write (a logged value breaks it) still reaches the others.
    } finally {
      writing.delete(transport)
    }
  }
}
