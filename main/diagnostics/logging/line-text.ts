import { inspect } from 'node:util'
import type { LogLine } from '../../base/logger.ts'
import { redactPart, redactText } from './redact.ts'

const MAX_VALUE_LENGTH = 10_000
const texts = new WeakMap<LogLine, string>()

/** A log line's values as one redacted text. Computed once, although several transports use it. */
export function lineText(line: LogLine): string {
  let text = texts.get(line)
  if (text === undefined) {
    text = line.data.map(valueText).join(' ')
    texts.set(line, text)
  }
  return text
}

/**
 * The line as written to text logs: `[<ISO time>] [<level>] (<scope>) <message>`. Further lines of the message are indented, so that they
 * can't look like log lines of their own.
 */
export function logFileLine(line: LogLine): string {
  const scope = line.scope === undefined ? '' : ` (${line.scope})`
  return `[${line.time.toISOString()}] [${line.level}]${scope} ${lineText(line).replace(/\r\n?|\n/g, '\n    ')}`
}

function valueText(value: unknown): string {
  const shown = typeof value === 'string' ? redactText(value.slice(0, MAX_VALUE_LENGTH)) : inspect(redactPart(value), INSPECTED)
  return shown.length > MAX_VALUE_LENGTH ? `${shown.slice(0, MAX_VALUE_LENGTH)}…` : shown
}

const INSPECTED = { depth: 5, maxArrayLength: 50, maxStringLength: 2000, breakLength: 160, customInspect: false, getters: false }
