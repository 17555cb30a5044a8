/*
 * Checks the order of the provider lists, and that `atomWithoutSuspense` shows its fallback only
 * until the first value arrives.
 */
import type { ProviderMetadata } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import { atom, createStore } from 'jotai'
import { expect, test, vi } from 'vitest'

// The real client uses or opens a port as soon as it is imported, so it is replaced before the
// dynamic imports below load the module.
vi.mock('./rpc/client.ts', () => ({ rpcClient: {} }))
const { providerListsOf } = await import('./provider-metadata.ts')
const { atomWithoutSuspense } = await import('./without-suspense.ts')

test('recommended providers come first, and the one for any other service last', () => {
  // The ranks are -1, 0 and 1 in this order. The type is checked before the tags, so being
  // recommended doesn't lift `openai-compatible`.
  const all = [
    { type: 'openai-compatible', tags: ['recommended'] },
    { type: 'anthropic', tags: [] },
    { type: 'openai', tags: ['recommended'] },
  ] as unknown as ProviderMetadata[]
  expect(providerListsOf(all).sortedProviderMetadata.map(({ type }) => type)).toEqual(['openai', 'anthropic', 'openai-compatible'])
})

test('a value that is loading again keeps its last one in the meantime', async () => {
  const store = createStore()
  const gate = atom(Promise.resolve('first'))
  const shown = atomWithoutSuspense(
    atom(async (get) => get(gate)),
    'none',
  )
  const seen: string[] = []
  store.sub(shown, () => seen.push(store.get(shown)))
  expect(store.get(shown)).toBe('none')
  await vi.waitFor(() => expect(store.get(shown)).toBe('first'))
  const next = Promise.withResolvers<string>()
  store.set(gate, next.promise)
  expect(store.get(shown)).toBe('first')
  next.resolve('second')
  await vi.waitFor(() => expect(store.get(shown)).toBe('second'))
  // A fallback shown during the second loading would appear here as `none`.
  expect(seen).toEqual(['first', 'second'])
})
