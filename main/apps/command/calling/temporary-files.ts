import { statsAt } from '../../../permissions/places/host-paths.ts'
import type { CallContext } from '../../../shell/contracts.ts'
import { linkTargetMapper } from '../../../shell/paths/layout.ts'
import { keepMadeInTemp } from '../../../shell/paths/named-in-temp.ts'

// An app's server works for all chats and uses the computer's own `/tmp`, while a chat's `/tmp` can be a folder of its own. These functions
// translate the paths.

type Calling = Pick<CallContext, 'chatId' | 'layout'>

/** Translates the paths in a call's arguments for the server. */
export function namedForServer<Value>(value: Value, { layout }: Pick<Calling, 'layout'>): Value {
  const meant = layout && linkTargetMapper(layout)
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

/** Translates the paths in a server's answer for the chat. `since` is when the call began, if the server runs on this computer. */
export async function namedForChat(answer: string, { chatId, layout }: Calling, since: number | undefined): Promise<string> {
  if (since !== undefined) await keepMadeInTemp(chatId, answer, since)
  return layout?.ownTemp === undefined ? answer : answer.replaceAll(layout.ownTemp, '/tmp')
}
