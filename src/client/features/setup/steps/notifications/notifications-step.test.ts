/*
 * Sends every kind of event to each of the six states and compares the result with a table of the
 * ways out. What the table doesn't list must leave the state unchanged, so an extra transition
 * fails just like a missing one.
 */
import { expect, test } from 'vitest'
import { notificationsStep, type NotificationsEvent, type NotificationsState } from './notifications-step.ts'

const granted: NotificationsEvent = { type: 'answered', granted: true, blocked: false }
const refused: NotificationsEvent = { type: 'answered', granted: false, blocked: false }
const blocked: NotificationsEvent = { type: 'answered', granted: false, blocked: true }

test.each<[NotificationsState, Partial<Record<NotificationsState, NotificationsEvent[]>>]>([
  ['ask', { asking: [{ type: 'allow' }] }],
  ['asking', { sent: [granted], off: [refused], blocked: [blocked] }],
  ['sent', { allowed: [{ type: 'clicked' }] }],
  ['allowed', {}],
  ['off', { allowed: [{ type: 'turnedOn' }] }],
  ['blocked', { allowed: [{ type: 'turnedOn' }] }],
])('from "%s", only its own events lead on', (from, ways) => {
  for (const event of [{ type: 'allow' }, granted, refused, blocked, { type: 'clicked' }, { type: 'turnedOn' }] as NotificationsEvent[]) {
    // The three answers share one type, so they match by identity, and table and loop must use the
    // same constants. Other events match by type. From 'asking', `refused` finds 'off'; from 'ask'
    // it finds nothing and the state stays.
    const to = Object.entries(ways).find(
      ([, events]) => events.includes(event) || events.some(({ type }) => type === event.type && type !== 'answered'),
    )
    expect(notificationsStep(from, event)).toBe(to?.[0] ?? from)
  }
})
