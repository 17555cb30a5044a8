import { z } from 'zod'
import { StoreId } from '../../ids/store-id.ts'

// What happened to a session's requests to its model.

/** The kind of the note that asks the model to follow up on a finished reply, which the person already has. */
export const CORRECTION_KIND = 'correction'

/** A text that was sent along with a single request. */
export const RequestNoteDataPartSchema = z.object({
  /** `turn`, `correction`, `output-limit`, `budget`, `rollover` and others. */
  kind: z.string(),
  text: z.string(),
  /** On a `budget` note: how full the context window was. */
  status: z.enum(['ok', 'warn', 'exhausted', 'unknown']).optional(),
  /** On an `output-limit` note: the last reply was cut off in its text, which this one goes on with. Earlier builds never joined them. */
  goesOn: z.literal(true).optional(),
})

/** A failed request that has no reply to record the failure. */
export const RequestFailureDataPartSchema = z.object({ message: z.string(), classification: z.string().optional() })

/** From now on, messages up to this one are no longer sent to the model, except for the person's own. */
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
      /** The usage as the provider reported it. */
      raw: z.unknown().optional(),
    })
    .optional(),
})

export const ToolResultsClearedDataPartSchema = z.object({
  /** The number of calls whose results were removed. */
  results: z.number(),
  /** The last message from which results were removed. */
  through: StoreId.MessageSchema,
})

/** Replaces a note whose name or data this build doesn't know. */
export const UnknownDataPartSchema = z.object({ originalType: z.string(), reason: z.string() })
