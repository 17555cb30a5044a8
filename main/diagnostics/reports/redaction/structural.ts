import { isRecord } from '@tesselwick/shared/is-record.ts'
import { sizeMark, valueMark, type SizeLabel } from '../../../../src/shared/problem-reports/size-marks.ts'
import { TOKENS } from './literals.ts'

export type Fields = Record<string, unknown>

type Given = { aliasOf: (memory: string) => string; chatId?: string }

/** Reduces what a chat's record says about other chats and memories. Any other record is returned unchanged. */
export function createStructural({ aliasOf, chatId }: Given) {
  const alias = (name: unknown) => (typeof name === 'string' ? aliasOf(name) : valueMark(name))
  const otherChat = (chat: unknown) =>
    !isRecord(chat)
      ? valueMark(chat)
      : chatId !== undefined && chat.id === chatId
        ? chat
        : { ...chat, ...sized(chat, 'title', 'other chat') }

  const REDUCED: Readonly<Record<string, (data: Fields) => Fields>> = {
    'data-memory': (data) => ({
      ...data,
      ...each(data, 'forgotten', alias),
      ...each(data, 'memories', (memory) =>
        isRecord(memory)
          ? { ...memory, ...sized(memory, 'from', 'chat title'), ...sized(memory, 'text', 'memory'), name: alias(memory.name) }
          : valueMark(memory),
      ),
      ...(isRecord(data.told) && { told: Object.fromEntries(Object.entries(data.told).map(([name, digest]) => [alias(name), digest])) }),
    }),
    'data-chatContext': (data) => ({
      ...data,
      ...each(data, 'chats', (chat) => {
        const reduced = otherChat(chat)
        if (!isRecord(reduced) || reduced === chat) return reduced
        return { ...reduced, ...sized(reduced, 'latest', 'message'), ...each(reduced, 'topics', () => TOKENS.topic) }
      }),
    }),
    'data-viewContext': (data) => ({
      ...data,
      ...(data.chat !== undefined && { chat: otherChat(data.chat) }),
      ...each(data, 'attached', (chip) => (isRecord(chip) && chip.kind === 'chat' ? otherChat(chip) : chip)),
    }),
  }

  return (record: unknown): unknown => {
    if (!isRecord(record) || record.t !== 'part' || !isRecord(record.part) || !isRecord(record.part.data)) return record
    const { data, type } = record.part
    const reduce = typeof type === 'string' && Object.hasOwn(REDUCED, type) ? REDUCED[type] : undefined
    return reduce ? { ...record, part: { ...record.part, data: reduce(data) } } : record
  }
}

/** Replaces a field, if present, by its size. */
function sized(fields: Fields, name: string, label: SizeLabel): Fields {
  const value = fields[name]
  if (value === undefined) return {}
  return { [name]: typeof value === 'string' ? sizeMark(value.length, label) : valueMark(value) }
}

/** Applies `change` to each item of a list field, if present. Any other value is replaced by its size. */
function each(fields: Fields, name: string, change: (item: unknown) => unknown): Fields {
  const value = fields[name]
  if (value === undefined) return {}
  return { [name]: Array.isArray(value) ? value.map(change) : valueMark(value) }
}
