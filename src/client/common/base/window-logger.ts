import { LOG_LEVELS, type Logger } from '@tesselwick/shared/logger.ts'
import { normalize } from '@tesselwick/shared/serialize-error.ts'
import type { Api } from '../../../shared/bridge.ts'
import { api } from './bridge-api.ts'

/** The window's own log. It goes to the console and, in development builds, to the app's log. */
export const logger = createLogger()

function createLogger(scope?: string): Logger {
  const write = (level: string) => (data: unknown[]) => {
    const args = scope ? [`(${scope})`, ...data] : data
    const method = level === 'error' || level === 'warn' || level === 'info' ? level : 'debug'
    console[method](...args)
    api?.rendererLog({ level, args: args.map(plain) })
  }
  const levels = LOG_LEVELS.map((level) => [level, (...data: unknown[]) => write(level)(data)] as const)
  return { ...(Object.fromEntries(levels) as Omit<Logger, 'scope'>), scope: createLogger }
}

const plain = (value: unknown) => (value instanceof Error ? (value.stack ?? value.message) : normalize(value))

/** Records something that the person did or saw and that only a window knows about. */
export const recordWindowAction: Api['recordAction'] = (action) => api?.recordAction(action)
