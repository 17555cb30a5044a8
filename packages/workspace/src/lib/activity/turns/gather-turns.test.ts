import { expect, test } from 'vitest'
import { gatherTurns, TURN_GAP_MS, type TurnRequest } from './gather-turns.ts'

const MINUTE = 60_000
type Named = TurnRequest & { name: string }

/** Returns the gathered turns, each as the names of its requests. `requests` and actions are sorted by minute, the newest first. */
function gathered(...given: (string | [name: string, minute: number, more?: Partial<TurnRequest>])[]) {
  const entries = given.map((one) => {
    if (typeof one === 'string') return { kind: 'action' as const, at: 0, name: one }
    const [name, minute, more] = one
    const request: Named = { name, chatId: 'a', purpose: 'turn', sessionId: 's', startedAt: minute * MINUTE, surface: null, ...more }
    return { kind: 'request' as const, at: request.startedAt, request }
  })
  return gatherTurns(entries).map((entry) => (entry.kind === 'action' ? entry.name : entry.requests.map(({ name }) => name).join('')))
}

const OWN = { chatId: null, sessionId: null }

test.each<[string, Parameters<typeof gathered>, string[]]>([
  [
    'less than the gap apart',
    [
      ['2', 9],
      ['1', 9 - TURN_GAP_MS / MINUTE + 0.01],
    ],
    ['21'],
  ],
  [
    'the whole gap apart',
    [
      ['2', 9],
      ['1', 9 - TURN_GAP_MS / MINUTE],
    ],
    ['2', '1'],
  ],
  [
    'a long turn, by its oldest request so far',
    [
      ['3', 9],
      ['2', 5],
      ['1', 1],
    ],
    ['321'],
  ],
  [
    'two chats at once',
    [
      ['4', 9],
      ['b', 8, { chatId: 'b' }],
      ['3', 7],
      ['a', 6, { chatId: 'b' }],
    ],
    ['43', 'ba'],
  ],
  [
    'two sessions of a chat, and what has none',
    [
      ['2', 9],
      ['t', 8, { sessionId: 't' }],
      ['n', 7, { sessionId: null }],
    ],
    ['2n', 't'],
  ],
  ['the person doing something between', [['2', 9], 'did', ['1', 8]], ['2', 'did', '1']],
  [
    'no chat: by place and purpose',
    [
      ['c', 9, { ...OWN, surface: 'agent' }],
      ['b', 9, { ...OWN, surface: 'agent' }],
      ['a', 9, { ...OWN, surface: 'agent', purpose: 'x' }],
      ['d', 9],
    ],
    ['cb', 'a', 'd'],
  ],
])('requests form one turn: %s', (_, entries, turns) => {
  expect(gathered(...entries)).toEqual(turns)
})
