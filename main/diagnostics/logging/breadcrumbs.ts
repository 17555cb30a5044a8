/*
 * Keeps a short in-memory trail of recent events, fed by log lines and by router calls, for
 * exception events to carry. Both sources go through `addBreadcrumb`, which bounds the length of
 * each message and the size of the shared list.
 */
import { messageOf } from '@tesselwick/shared/message-of.ts'
import type { Breadcrumb } from '../../../src/shared/problem-reports/exception-event.ts'
import { lineText } from './line-text.ts'
import type { LogTransport } from '../../base/logger.ts'

const MAX_BREADCRUMBS = 100
const MAX_MESSAGE_LENGTH = 500
/** Procedures that stream. Their successful end isn't worth noting. */
const STREAMING_SEGMENTS = ['live', 'events']

const breadcrumbs: Breadcrumb[] = []

/** The latest breadcrumbs, oldest first. */
export function currentBreadcrumbs(): Breadcrumb[] {
  // A copy, so that later additions don't change a list already handed out.
  return breadcrumbs.slice()
}

export function addBreadcrumb(breadcrumb: Omit<Breadcrumb, 'timestamp'> & { timestamp?: number }): void {
  const { message } = breadcrumb
  const short = message.length > MAX_MESSAGE_LENGTH ? `${message.slice(0, MAX_MESSAGE_LENGTH)}…` : message
  // The order of the spread matters: a given timestamp replaces the current time, and the
  // shortened message replaces the full one.
  breadcrumbs.push({ timestamp: Date.now(), ...breadcrumb, message: short })
  while (breadcrumbs.length > MAX_BREADCRUMBS) breadcrumbs.shift()
}

/** Notes every call that the router handles. Results and errors are passed on unchanged. */
export async function breadcrumbRPC<Answer>(call: { path: readonly string[]; next: () => Promise<Answer> }): Promise<Answer> {
  const startedAt = performance.now()
  const path = call.path.join('.')
  const note = (level: string, message: string) => {
    addBreadcrumb({ category: 'rpc', level, message, data: { durationMs: Math.round(performance.now() - startedAt), path } })
  }
  try {
    const answer = await call.next()
    // A path such as `chat.live` is skipped on success; its failures are still noted below.
    if (!call.path.some((segment) => STREAMING_SEGMENTS.includes(segment))) note('info', `${path} ok`)
    return answer
  } catch (error) {
    note('error', `${path} failed: ${reasonOf(error)}`)
    throw error
  }
}

/** Turns log lines from level "info" up into breadcrumbs too. */
export const breadcrumbTransport: LogTransport = {
  name: 'breadcrumbs',
  level: 'info',
  // Keeps the time of the line itself, not the time at which it got here.
  write: (line) =>
    addBreadcrumb({ category: line.scope ?? 'log', level: line.level, message: lineText(line), timestamp: line.time.getTime() }),
}

function reasonOf(error: unknown): string {
  // Reading a message from an odd thrown value may itself throw, which would replace the caller's
  // original error.
  try {
    return messageOf(error)
  } catch {
    return 'unknown error'
  }
}
