/*
 * Joins the real rooms once, without starting any of them.
 */
import { expect, test } from 'vitest'
import { joinRooms } from './rooms.ts'

test('every room gets what it needs from the others', () => expect(() => joinRooms()).not.toThrow())
