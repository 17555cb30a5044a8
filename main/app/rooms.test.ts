import { joinAll } from '@tesselwick/shared/joint.ts'
import { expect, test } from 'vitest'
import type { Room } from '../room.ts'
import { ROOMS } from './rooms.ts'

test('every room gets what it needs of the others', () => {
  const rooms: readonly Room[] = ROOMS
  expect(() => joinAll(rooms)).not.toThrow()
})
