import { ORPCError } from '@orpc/client'
import { expect, test, vi } from 'vitest'

const told = vi.hoisted(() => [] as (string | undefined)[])
vi.mock('../../../common/base/rpc/client.ts', () => ({ rpcClient: {} }))
vi.mock('../../../kit/ui/toast/index.ts', () => ({
  toast: { error: (_: string, { description }: { description?: string }) => told.push(description) },
}))
const { someFailed } = await import('./failures.ts')

const refused = (message: string) => new ORPCError('FILE_SYSTEM_ERROR', { defined: true, message })
const silent = refused('The disk isn’t answering.')
const gone = (name: string) => refused(`“${name}” is no longer there.`)

test.each([
  ['one file', { a: silent }, 'The disk isn’t answering.'],
  ['files with a reason each', { a: gone('a'), b: gone('b') }, '“a” is no longer there. “b” is no longer there.'],
  ['files with one reason', { a: silent, b: silent }, 'The disk isn’t answering. This concerns “a” and “b”.'],
  ['files that failed unexpectedly', { a: new Error('a'), b: new Error('b') }, 'This concerns “a” and “b”.'],
  ['a file that failed unexpectedly', { a: new Error('a') }, undefined],
])('for %s, the person learns which stayed and why', (_, errors, words) => {
  someFailed(
    'Couldn’t move that to the Trash',
    Object.entries(errors).map(([name, error]) => ({ error, name })),
  )
  expect(told.at(-1)).toBe(words)
})
