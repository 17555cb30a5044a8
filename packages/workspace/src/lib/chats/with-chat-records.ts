import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { ChatIdSchema, type ChatId } from '../ids/folder-name.ts'
import { chatRecords } from '../records/write/this-chat-records.ts'
import type { ChatRecords } from '../records/write/chat-records.ts'
import { TypedError } from '../typed-error.ts'

/**
 * Runs `body` with the chat records, synchronously if possible, and returns its result or error. Ids may come from agents and windows, so
 * invalid ones are refused before anything touches the disk.
 */
export async function withChatRecords<Value>(
  chatId: ChatId,
  body: (records: ChatRecords) => Promise<Value> | Value,
): Promise<Result<Value, TypedError>> {
  if (!ChatIdSchema.safeParse(chatId).success) return fail(new TypedError.NotFound(`No chat has the id ${chatId}.`))
  try {
    return ok(await body(chatRecords()))
  } catch (error) {
    return fail(storageError(error))
  }
}

/** Turns whatever an operation on the records threw into an error for the caller. */
function storageError(thrown: unknown): TypedError {
  if (isTypedError(thrown)) return thrown
  const message = thrown instanceof Error ? thrown.message : ''
  return new TypedError.Storage(message || 'Unknown error', { cause: thrown })
}

const isTypedError = (thrown: unknown): thrown is TypedError => Object.values(TypedError).some((Kind) => thrown instanceof Kind)
