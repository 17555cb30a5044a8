import { hash } from 'node:crypto'
import { folderNameProblem } from '@tesselwick/shared/folder-names.ts'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { z } from 'zod'

/** One thing that the agent keeps in mind for every chat, in a file of the person's. */
export type Memory = {
  name: string
  /** Its file. */
  path: string
  text: string
  /** When it was last saved, in milliseconds. */
  at: number
  /** The chat it was learned in. */
  chat?: ChatId
}

export const MEMORY_TEXT_MAX = 2000

/** Differs as soon as the memory says something else. */
export const memoryDigest = ({ text }: Pick<Memory, 'text'>): string => hash('sha256', text.trim()).slice(0, 16)

/** A memory's name is its file's, so it must never lead to another folder. */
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
