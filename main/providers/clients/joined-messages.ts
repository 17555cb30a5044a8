import { isRecord } from '@tesselwick/shared/is-record.ts'

/**
 * Joins consecutive user messages in a request. The templates of many open models reject two in a row, and servers on the person's own
 * computer use them unchanged.
 */
export function withUserMessagesJoined(body: Record<string, unknown>): Record<string, unknown> {
  const messages: unknown[] = []
  for (const message of Array.isArray(body.messages) ? (body.messages as unknown[]) : []) {
    const before = messages.at(-1)
    if (isUsers(before) && isUsers(message))
      messages.splice(-1, 1, { ...before, ...message, content: joined(before.content, message.content) })
    else messages.push(message)
  }
  return { ...body, messages }
}

const isUsers = (message: unknown): message is Record<string, unknown> => isRecord(message) && message.role === 'user'

const joined = (one: unknown, other: unknown) =>
  typeof one === 'string' && typeof other === 'string' ? `${one}\n\n${other}` : [one, other].flatMap(partsOf)

const partsOf = (content: unknown): unknown[] => (Array.isArray(content) ? (content as unknown[]) : [{ type: 'text', text: content }])
