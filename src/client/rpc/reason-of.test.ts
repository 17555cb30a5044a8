/*
 * Runs reasonOf over a table of messages and compares what it returns.
 */
import { ORPCError } from '@orpc/client'
import { expect, test } from 'vitest'
import { reasonOf } from './reason-of.ts'

// The first sentence passes through unchanged, ENOSPC is replaced by its entry in REASONS, and
// EPERM, which has no entry there, gives nothing.
test.each([
  ['The chat is being moved to the trash.', 'The chat is being moved to the trash.'],
  ['ENOSPC: no space left on device, write', 'The disk is full.'],
  ['EPERM: operation not permitted, write', ''],
])('of a refusal for %j a person hears %j', (message, told) => {
  // `defined: true` matters for the first row: without it, reasonOf returns an empty string.
  expect(reasonOf(new ORPCError('NOT_FOUND', { defined: true, message }))).toBe(told)
  expect(reasonOf(new Error(message))).toBe('')
})
