import { hash } from 'node:crypto'
import { folderNameProblem } from '@tesselwick/shared/folder-names.ts'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { z } from 'zod'

/** Something that the agent remembers in every chat. It is stored in a file that the person can edit. */
export type Memory = {
  name: string
  /** The path of its file. */
  path: string
  text: string
  /** When it was last saved, in milliseconds. */
  at: number
  /** The chat in which it was saved. */
  chat?: ChatId
  /** Its file is there but can't be read now, so its text isn't known. */
  isUnread?: true
}

export const MEMORY_TEXT_MAX = 2000

/** Changes whenever the memory's text changes. */
export const memoryDigest = ({ text }: Pick<Memory, 'text'>): string => hash('sha256', text.trim()).slice(0, 16)

/** The name is also the file's name, so it must not lead to another folder. */
export const MemoryNameSchema = z
  .string()
  .trim()
  .superRefine((name, context) => {
    const problem = folderNameProblem(name, 'Memory') ?? (name.startsWith('.') ? "Memory name can't start with a period" : undefined)
    if (problem) context.addIssue({ code: 'custom', input: name, message: problem })
  })

export const MemoryRecordSchema = z.object({
  chat: ChatIdSchema.optional().catch(undefined),
  /** In UTC, to the second. */
  updated: z.string(),
})
export type MemoryRecord = z.infer<typeof MemoryRecordSchema>
