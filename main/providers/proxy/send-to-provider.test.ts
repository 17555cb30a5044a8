/*
 * Checks where sendToProvider lets a GET be redirected, using a stubbed `fetch` that redirects one
 * address and answers `ok` at any other.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { sendToProvider } from './send-to-provider.ts'

// The last row starts on a private address, so a redirect to its neighbour is followed, while the
// same kind of target is refused to a public server.
test.each([
  ['https://models.example/v1/models', 'https://models.example/moved', true],
  ['https://models.example/v1/models', 'https://other.example/moved', true],
  ['https://models.example/v1/models', 'http://192.168.1.1/reboot', false],
  ['https://models.example/v1/models', 'http://localhost:8080/', false],
  ['http://192.168.1.5:1234/v1/models', 'http://192.168.1.6:1234/v1/models', true],
])('of a redirect from %s to %s, only what doesn’t lead into the person’s network is followed', async (url, location, isFollowed) => {
  const fetch = vi.fn<(asked: URL) => Promise<Response>>(async ({ href }) =>
    href === url ? new Response(null, { status: 302, headers: { location } }) : new Response('ok'),
  )
  vi.stubGlobal('fetch', fetch)
  onTestFinished(() => void vi.unstubAllGlobals())
  const answer = sendToProvider({ headers: new Headers(), method: 'GET', url }).then(
    (response) => response.text(),
    (error: Error) => error.message,
  )
  expect(await answer).toMatch(isFollowed ? /^ok$/ : /sent the request on to/)
  // A single call proves that the refused address was never contacted.
  expect(fetch).toHaveBeenCalledTimes(isFollowed ? 2 : 1)
})
