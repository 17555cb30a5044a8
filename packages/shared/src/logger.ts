/** Log levels, from the most important to the most detailed. */
export const LOG_LEVELS = ['error', 'warn', 'info', 'verbose', 'debug', 'silly'] as const
export type LogLevel = (typeof LOG_LEVELS)[number]

/** The logger that rooms are given. `scope` returns one that adds the scope's name to its lines. */
export type Logger = Record<LogLevel, (...data: unknown[]) => void> & { scope(name: string): Logger }

/** Logs nothing. Packages use it until the app gives them a real logger. */
export const silentLogger: Logger = {
  error() {},
  warn() {},
  info() {},
  verbose() {},
  debug() {},
  silly() {},
  scope: () => silentLogger,
}

/** Reports one of our own errors for later inspection. Never throws. */
export type CaptureException = (error: unknown, context?: Record<string, unknown>) => void
