/*
 * Checks that `withOwnStatus` corrects a false success and otherwise hands the body on complete
 * and without delay. `answer` builds responses with status 200, so a different status in a test
 * comes from the function.
 */
import { expect, test } from 'vitest'
import { withOwnStatus } from './refused-with-success.ts'

const answer = (body: BodyInit, type = 'application/json; charset=utf-8') => new Response(body, { headers: { 'content-type': type } })

// In the second case, "rate_limited" isn't a number, so the outer "429" is used. An error beside
// `choices` belongs to a real reply and keeps 200. The last body is longer than what is read
// ahead.
test.each([
  [{ error: { message: 'Your account is suspended', code: 403 } }, 403],
  [{ error: { message: 'Slow down', code: 'rate_limited' }, code: '429' }, 429],
  [{ error: 'The model crashed' }, 500],
  [{ error: null, output: [] }, 200],
  [{ error: { message: 'Cut off' }, choices: [{}] }, 200],
  [{ models: ['x'.repeat(200_000)] }, 200],
])('%j arrives with the status %i, and complete', async (body, status) => {
  const given = JSON.stringify(body)
  const read = await withOwnStatus(answer(given))
  expect({ status: read.status, text: await read.text() }).toEqual({ status, text: given })
})

test('a web page instead of a reply is a failure that says so', async () => {
  const read = await withOwnStatus(answer('\n<html>Log in to the network</html>', 'text/html; charset=utf-8'))
  expect(read.status).toBe(502)
  expect(await read.json()).toMatchObject({ error: { message: expect.stringContaining('answered with a web page') } })
})

test('if an answer breaks off, its reader gets the error', async () => {
  const pieces = [new TextEncoder().encode('{"error":')]
  const body = new ReadableStream<Uint8Array>({
    pull(controller) {
      const next = pieces.shift()
      if (!next) throw new Error('cut')
      controller.enqueue(next)
    },
  })
  // The failure of the early read is swallowed, and returns once the held piece has been passed
  // on.
  await expect((await withOwnStatus(answer(body))).text()).rejects.toThrow('cut')
})

test.each(['application/json', 'text/html'])('events with the name %s arrive unchanged', async (type) => {
  const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>()
  const writer = writable.getWriter()
  // Not awaited, because the write doesn't finish before something reads. The writer stays open,
  // so waiting for the body's end would hang the test.
  void writer.write(new TextEncoder().encode('data: {}\n\n'))
  const reader = (await withOwnStatus(answer(readable, type))).body!.getReader()
  expect(new TextDecoder().decode((await reader.read()).value)).toBe('data: {}\n\n')
  await reader.cancel()
})
