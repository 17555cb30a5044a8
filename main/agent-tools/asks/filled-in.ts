import { FilledInSchema, type FilledIn } from '@tesselwick/workspace/lib/agent-tools/asks/filled-in.ts'
import { readJsonRecord, updateJsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { z } from 'zod'
import type { Subscribe } from '../../base/live-read.ts'
import { notedHere } from '../../base/noted-here.ts'

// What the person has filled in on the cards of each chat and not sent yet, so that it outlives the card, its window and the app.

const file = () => notedHere('filled-in.json')
const ListSchema = z.array(FilledInSchema).catch([])

const followers = new Set<() => void>()
export const filledInChanges: Subscribe = (onChange) => {
  followers.add(onChange)
  return () => followers.delete(onChange)
}

export async function filledInOf(chatId: ChatId): Promise<FilledIn[]> {
  const read = await readJsonRecord(file())
  return read.kind === 'read' ? ListSchema.parse(read.record[chatId]) : []
}

const change = async (chatId: ChatId, how: (before: FilledIn[]) => FilledIn[]) => {
  await updateJsonRecord(file(), (record) => {
    const after = how(ListSchema.parse(record[chatId]))
    return { [chatId]: after.length ? after : undefined }
  })
  for (const follow of followers) follow()
}

export const fillIn = (chatId: ChatId, filled: readonly FilledIn[]): Promise<void> =>
  change(chatId, (before) => [...before.filter(({ question }) => filled.every((each) => each.question !== question)), ...filled])

/** Forgets what was filled in for these questions, or for all of the chat. */
export const forgetFilledIn = (chatId: ChatId, questions?: readonly string[]): Promise<void> =>
  change(chatId, (before) => (questions ? before.filter(({ question }) => !questions.includes(question)) : []))
