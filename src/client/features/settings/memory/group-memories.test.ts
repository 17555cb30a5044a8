/*
 * Checks how `groupMemories` splits a list that is already sorted from newest to oldest.
 */
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { expect, test } from 'vitest'
import { groupMemories } from './group-memories.ts'

/**
 * Local time, as `toDateString` also uses the local day, so the test holds in any time zone. Month
 * 2 is March.
 */
const at = (day: number, hour: number, minute = 0) => new Date(2026, 2, day, hour, minute).getTime()
const memory = (name: string, moment: number, chat?: string) => ({ name, at: moment, ...(chat && { chat: chat as ChatId }) })

test('memories are listed in order below their chat and the day on which they were saved', () => {
  const groups = groupMemories([
    memory('past midnight', at(12, 0, 1), 'tour'),
    memory('before midnight', at(11, 23, 59), 'tour'),
    memory('by another chat', at(11, 20), 'letter'),
    memory('earlier', at(11, 19), 'tour'),
    memory('earlier still', at(11, 18), 'tour'),
    memory('by nobody', at(11, 10)),
    memory('nor by them', at(11, 9)),
  ])
  // The chat "tour" gets three groups: midnight splits the first two, and the letter's memory
  // separates the third, where 19:00 and 18:00 share a group whose `newest` is 19:00.
  expect(groups.map(({ chat, key, memories, newest }) => [chat, key, memories.length, newest])).toEqual([
    ['tour', 'past midnight', 1, at(12, 0, 1)],
    ['tour', 'before midnight', 1, at(11, 23, 59)],
    ['letter', 'by another chat', 1, at(11, 20)],
    ['tour', 'earlier', 2, at(11, 19)],
    [undefined, 'by nobody', 2, at(11, 10)],
  ])
})
