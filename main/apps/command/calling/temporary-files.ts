import { statsAt } from '../../../permissions/places/host-paths.ts'
import type { CallContext } from '../../../shell/contracts.ts'
import { meantIn } from '../../../shell/paths/layout.ts'
import { keepNamedInTemp } from '../../../shell/paths/named-in-temp.ts'

// An app's server works for all chats, with the computer's own `/tmp`. What a chat knows by that name can be a folder of its own.

type Calling = Pick<CallContext, 'chatId' | 'layout'>

/** Arguments as the server finds what they name. */
export function namedForServer<Value>(value: Value, { layout }: Pick<Calling, 'layout'>): Value {
  const meant = layout && meantIn(layout)
  if (!meant) return value
  const named = (text: string) => {
    const place = text.startsWith('/') ? meant(text) : text
    return place !== text && statsAt(place) ? place : text
  }
  const each = (item: unknown): unknown => {
    if (typeof item === 'string') return named(item)
    if (Array.isArray(item)) return item.map(each)
    return item && typeof item === 'object' ? Object.fromEntries(Object.entries(item).map(([key, inside]) => [key, each(inside)])) : item
  }
  return each(value) as Value
}

/** An answer as the chat finds what it names. */
export async function namedForChat(answer: string, { chatId, layout }: Calling): Promise<string> {
  await keepNamedInTemp(chatId, answer, 'app')
  return layout?.ownTemp === undefined ? answer : answer.replaceAll(layout.ownTemp, '/tmp')
}
