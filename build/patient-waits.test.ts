import { expect, test, vi } from 'vitest'

test('a wait lasts as long as a busy machine may take', async () => {
  const at = performance.now() + 1300
  expect(await vi.waitFor(() => (performance.now() > at ? 'there' : Promise.reject(new Error('Not yet'))))).toBe('there')
})
