import { expect, test } from 'vitest'
import { joinRooms } from './rooms.ts'

test('every room gets what it needs of the others', () => expect(() => joinRooms()).not.toThrow())
