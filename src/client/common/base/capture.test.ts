/*
 * Tests `captureOnce` against a stubbed bridge that collects what it is sent and numbers its
 * answers e1, e2 and so on.
 */
import { beforeEach, expect, test, vi } from 'vitest'

const sent: { context: object; error: { value: string } }[] = []
const captureException = vi.fn<(payload: (typeof sent)[number]) => Promise<object>>(async (payload) => {
  sent.push(payload)
  return { id: `e${sent.length}`, fingerprint: 'f' }
})
vi.stubGlobal('api', { captureException })
vi.spyOn(console, 'error').mockImplementation(() => {})
/**
 * Imported only after the stub, because `bridge-api.ts` reads the global `api` once, when it is
 * evaluated.
 */
const { captureOnce } = await import('./capture.ts')
beforeEach(() => {
  sent.length = 0
})

test('an error is captured once, and a report about it refers to that capture', async () => {
  const error = new Error('no')
  // The second call comes before the first has settled and still gets its promise, so its own
  // context is never sent.
  const [first, second] = await Promise.all([captureOnce(error, { handled: false }), captureOnce(error, { mechanism: 'report' })])
  expect(first).toEqual({ id: 'e1', fingerprint: 'f' })
  expect(second).toBe(first)
  expect(sent).toMatchObject([{ context: { handled: false }, error: { value: 'no' } }])
})

test('plain values have no identity, so each is captured', async () => {
  await captureOnce('text')
  await captureOnce('text')
  expect(sent).toHaveLength(2)
})

test('a main process that does not answer causes no second failure', async () => {
  captureException.mockRejectedValueOnce(new Error('gone'))
  expect(await captureOnce(new Error('no'))).toBeNull()
})
