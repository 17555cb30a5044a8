import { expect, test, vi } from 'vitest'
import type { GuestsRoom } from './guests/guests.ts'
import type { Pipe, Session } from './pipe.ts'
import { watchTargets } from './targets.ts'
import type { WindowsRoom } from './windows.ts'

test('the browser’s developer tools for a page are ignored, and load normally', () => {
  const heard = new Map<string, (params: unknown) => void>()
  const told: string[] = []
  const session = (id: string) =>
    ({
      on: (event: string, listener: (params: unknown) => void) => heard.set(event, listener),
      tell: (method: string, { sessionId = id }: { sessionId?: string } = {}) => told.push(`${method} ${sessionId}`),
    }) as unknown as Session
  const attached = vi.fn<() => void>()
  const rooms = { attached } as unknown as WindowsRoom & GuestsRoom
  watchTargets({ browser: session(''), session, end: () => {} } as unknown as Pipe, rooms, rooms)
  told.length = 0
  const come = (type: string, url: string) =>
    heard.get('Target.attachedToTarget')?.({ sessionId: url, targetInfo: { targetId: url, type, url }, waitingForDebugger: true })
  come('other', 'devtools://tools')
  expect([attached.mock.calls.length, told]).toEqual([
    0,
    ['Runtime.runIfWaitingForDebugger devtools://tools', 'Target.detachFromTarget devtools://tools'],
  ])
  come('other', '')
  expect(attached).toHaveBeenCalledOnce()
})
