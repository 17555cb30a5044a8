import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { onTestFinished } from 'vitest'
import { thisWeb, type WebServices } from './ask-site.ts'

type Answers = (
  url: URL,
  request: IncomingMessage,
) => { status?: number; headers?: Record<string, string>; body?: string | Buffer } | undefined

/** The address of every host, unless a test says otherwise. */
export const PUBLIC = '93.184.216.34'

/**
 * Simulates the internet on this computer: one server answers for all hosts, each with a public address. A host without an answer refuses
 * the connection.
 */
export async function createInternet({ answers, names = {} }: { answers: Answers; names?: Record<string, string[]> }) {
  const asked: string[] = []
  const server = createServer((request: IncomingMessage, response: ServerResponse) => {
    const url = new URL(String(request.headers['x-asked']))
    asked.push(url.href)
    const answer = answers(url, request)
    if (!answer) return request.destroy()
    response.writeHead(answer.status ?? 200, answer.headers)
    response.end(answer.body)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  const { port } = server.address() as AddressInfo
  const web: WebServices = {
    fetch: (url, { addresses, headers, ...request }) =>
      thisWeb.fetch(`http://site.invalid:${port}/`, {
        ...request,
        addresses: ['127.0.0.1'],
        headers: { ...headers, 'x-asked': url, ...(addresses && { 'x-addresses': addresses.join() }) },
      }),
    resolveHost: async (host) => names[host] ?? [PUBLIC],
  }
  return { asked, port, web }
}
