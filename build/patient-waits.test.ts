import { expect, test, vi } from 'vitest'

test('waits are long enough for a busy computer', async () => {
  const at = performance.now() + 1300
  expect(await vi.waitFor(() => (performance.now() > at ? 'there' : Promise.reject(new Error('Not yet'))))).toBe('there')
})
