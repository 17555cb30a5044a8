import { z } from 'zod'
import { StoreId } from '../../ids/store-id.ts'

// What happened to the requests that a session sent to its model.

/** A text that went out with one request. */
export const RequestNoteDataPartSchema = z.object({
  /** `turn`, `correction`, `output-limit`, `budget`, `rollover` and others. */
  kind: z.string(),
  text: z.string(),
  /** Where the conversation stood against its room, on a budget note. */
  status: z.enum(['ok', 'warn', 'exhausted', 'unknown']).optional(),
})

/** A request that failed without a reply of its own to say so. */
export const RequestFailureDataPartSchema = z.object({ message: z.string(), classification: z.string().optional() })

/** The history up to this message stops being sent, except for the person's own messages. */
export const ContextRolloverDataPartSchema = z.object({
  droppedMessages: z.number(),
  retainedUserMessages: z.number(),
  summary: z.string().optional(),
  summaryUsage: z
    .object({
      cacheReadTokens: z.number().optional(),
      cacheWriteTokens: z.number().optional(),
      inputTokens: z.number().optional(),
      outputTokens: z.number().optional(),
      /** The provider's own record. */
      raw: z.unknown().optional(),
    })
    .optional(),
})

export const ToolResultsClearedDataPartSchema = z.object({
  /** How many calls lost their results. */
  results: z.number(),
  /** The last message that was cleared. */
  through: StoreId.MessageSchema,
})

/** What a data part reads as whose name or payload this build does not know. */
export const UnknownDataPartSchema = z.object({ originalType: z.string(), reason: z.string() })
