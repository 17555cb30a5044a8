import { SubprocessTreeTerminationError } from '../processes/process-trees.ts'

/** An error in a form that can be sent between threads. */
export type WireError = {
  /** The error's name. */
  type: string
  /** The error's message. */
  value: string
  stack?: string
  data: Record<string, unknown>
  /** `source` is "cause", or "errors[<index>]" for a member of an aggregate error. */
  links: { source: string; error: WireError }[]
}

const MAX_DEPTH = 8
/** These fields are sent separately. */
const OWN_FIELDS = ['cause', 'errors', 'message', 'name', 'stack']

export function toWireError(thrown: unknown, depth = 0): WireError {
  const error = thrown instanceof Error ? thrown : new Error(String(thrown))
  const members: unknown[] = 'errors' in error && Array.isArray(error.errors) ? error.errors : []
  const data = Object.entries(error).filter(([name, value]) => !OWN_FIELDS.includes(name) && canCross(value))
  const related = [
    ...(error.cause === undefined ? [] : [{ source: 'cause', error: error.cause }]),
    ...members.map((member, index) => ({ source: `errors[${index}]`, error: member })),
  ]
  return {
    type: error.name,
    value: error.message,
    ...(error.stack !== undefined && { stack: error.stack }),
    data: Object.fromEntries(data),
    links: depth < MAX_DEPTH ? related.map((link) => ({ source: link.source, error: toWireError(link.error, depth + 1) })) : [],
  }
}

function canCross(value: unknown): boolean {
  try {
    structuredClone(value)
    return true
  } catch {
    // A function or a handle can't be sent to another thread.
    return false
  }
}

export function fromWireError({ data, links, stack, type, value }: WireError): Error {
  const cause = links.find(({ source }) => source === 'cause')
  const error = new Error(value, cause && { cause: fromWireError(cause.error) })
  // Lets callers still recognize the error by its class.
  if (type === SubprocessTreeTerminationError.name) Object.setPrototypeOf(error, SubprocessTreeTerminationError.prototype)
  const members = links.flatMap((link) => (/^errors\[\d+\]$/.test(link.source) ? [fromWireError(link.error)] : []))
  Object.assign(error, data, members.length > 0 && { errors: members })
  return Object.defineProperties(error, {
    name: { value: type, configurable: true, writable: true },
    ...(stack !== undefined && { stack: { value: stack, configurable: true, writable: true } }),
  })
}
