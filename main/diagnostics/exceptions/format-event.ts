/*
 * Turns an exception event into plain text of several lines and leaves the event itself unchanged.
 * The headline comes first, then each linked exception with its calls, then context, component
 * stack, data and breadcrumbs. Parts without content add no line.
 */
import type { ExceptionEvent, LinkedException } from '../../../src/shared/problem-reports/exception-event.ts'

/** How many breadcrumbs the readable form of an event contains. */
export const READABLE_BREADCRUMBS = 20

/** Formats an event for people, in the log and in reports. */
export function formatExceptionEvent(event: ExceptionEvent, options: { breadcrumbs?: number } = {}): string {
  const { breadcrumbs = READABLE_BREADCRUMBS } = options
  // The component stack spans several lines, so it is taken out of the `key=value` list and
  // printed separately.
  const { componentStack, ...identifiers } = event.context
  // Ids set the order here, because the captured error stands last in the list, as `fingerprintOf`
  // relies on.
  const inOrder = event.exceptions.toSorted((one, other) => one.mechanism.exceptionId - other.mechanism.exceptionId)
  const lines = [headline(event), ...inOrder.flatMap(exceptionLines)]
  const context = Object.entries(identifiers).map(([key, value]) => `${key}=${value}`)
  if (context.length) lines.push(`Context: ${context.join(', ')}`)
  if (componentStack) lines.push(`Component stack:${componentStack.trimEnd()}`)
  if (event.data) lines.push(`Data: ${JSON.stringify(event.data)}`)
  // Zero needs its own case: `slice(-0)` equals `slice(0)` and would return every breadcrumb.
  const last = breadcrumbs > 0 ? event.breadcrumbs.slice(-breadcrumbs) : []
  if (last.length) lines.push('Breadcrumbs:')
  for (const { timestamp, category, level, message } of last) lines.push(`  ${timeOf(timestamp)} [${category}] ${level}: ${message}`)
  return lines.join('\n')
}

/** The event's first line: where, how and when it happened. */
export function headline(event: ExceptionEvent): string {
  const about = [event.area, event.mechanism, event.handled ? 'handled' : 'unhandled', event.level, event.process].join(', ')
  const seen = event.count > 1 ? `${event.count} times, ${timeOf(event.firstAt)} to ${timeOf(event.lastAt)}` : timeOf(event.lastAt)
  return `[${about}] ${seen}, fingerprint ${event.fingerprint}`
}

function exceptionLines({ data, frames, mechanism, type, value }: LinkedException): string[] {
  const label = mechanism.source === undefined ? '' : mechanism.source === 'cause' ? 'Caused by: ' : `[${mechanism.source}] `
  // Frames are stored with the throwing call last, so they are reversed to read like an engine's
  // stack.
  const calls = frames.toReversed().map((frame) => {
    const place = [frame.filename, frame.lineno, frame.colno].filter((part) => part !== undefined).join(':')
    return `    at ${frame.function} (${place})`
  })
  return [`${label}${type}: ${value}`, ...calls, ...(data ? [`  data: ${JSON.stringify(data)}`] : [])]
}

const timeOf = (moment: number) => new Date(moment).toISOString()
