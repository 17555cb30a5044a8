import { once } from 'node:events'
import type { Server } from 'node:net'

const DEFAULT_ATTEMPTS = 100

/**
 * Binds the first port from `basePort` on that is free. The bind itself is the test: two launches that
 * looked first and bound then would both see the same port free.
 */
export async function listenWithPortFallback<Listening extends Pick<Server, 'off' | 'once'>>({
  attempts = DEFAULT_ATTEMPTS,
  basePort,
  listen,
}: {
  attempts?: number
  basePort: number
  listen: (port: number) => Listening
}): Promise<{ port: number; server: Listening }> {
  const lastPort = basePort + attempts - 1
  for (let port = basePort; port <= lastPort; port++) {
    const server = listen(port)
    try {
      await once(server as unknown as Server, 'listening')
      return { port, server }
    } catch (error) {
      if (!(error instanceof Error)) throw new Error(`Failed to listen on port ${port}`, { cause: error })
      if (!isPortTaken(error)) throw error
    }
  }
  throw new Error(`No port free between ${basePort} and ${lastPort}`)
}

/** Windows answers EACCES for ports that it keeps for itself. */
function isPortTaken({ code }: NodeJS.ErrnoException) {
  return code === 'EADDRINUSE' || (code === 'EACCES' && process.platform === 'win32')
}
