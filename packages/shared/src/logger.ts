/** Levels from what must be seen to what only a developer asks for. */
export const LOG_LEVELS = ['error', 'warn', 'info', 'verbose', 'debug', 'silly'] as const
export type LogLevel = (typeof LOG_LEVELS)[number]

/** The logger that rooms are handed. `scope` answers one whose lines carry the scope's name. */
export type Logger = Record<LogLevel, (...data: unknown[]) => void> & { scope(name: string): Logger }

/** Says nothing: what a package logs to until the app hands it a real logger. */
export const silentLogger: Logger = {
  error() {},
  warn() {},
  info() {},
  verbose() {},
  debug() {},
  silly() {},
  scope: () => silentLogger,
}

/** Records an error of ours for later inspection; never throws. */
export type CaptureException = (error: unknown, context?: Record<string, unknown>) => void
