import { isRecord } from '@tesselwick/shared/is-record.ts'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { changeJsonBody } from './json-body.ts'

/** Gives every earlier tool call arguments that are a JSON object: Workers AI refuses a chat with any others. */
export function repairRequestInit(init: RequestInit | undefined): RequestInit | undefined {
  return changeJsonBody(init, ({ messages }) => {
    let isChanged = false
    for (const message of Array.isArray(messages) ? messages : []) {
      const calls: unknown = isRecord(message) && message.tool_calls
      for (const call of Array.isArray(calls) ? calls : []) {
        const called: unknown = isRecord(call) && call.function
        if (!isRecord(called) || typeof called.arguments !== 'string' || isObjectText(called.arguments)) continue
        called.arguments = '{}'
        isChanged = true
      }
    }
    return isChanged
  })
}

function isObjectText(text: string): boolean {
  return isRecord(jsonOf(text))
}
