import type { JSONRPCMessage, Server, Transport } from '@modelcontextprotocol/server'

/** Claude Code's connection to an MCP server in this process. Messages are handled one by one, each with its answer. */
type ServerChannel = {
  /** Resolves with the server's answer. Messages that need none resolve at once. */
  ask(message: JSONRPCMessage): Promise<JSONRPCMessage>
  close(): void
}

export function connectServer(server: Promise<Server>): ServerChannel {
  const waiting = new Map<string | number, (answer: JSONRPCMessage) => void>()
  const transport: Transport = {
    start: () => Promise.resolve(),
    // Messages that the server sends on its own can't reach Claude Code.
    send: (message) => {
      if ('id' in message && message.id !== undefined && !('method' in message)) {
        waiting.get(message.id)?.(message)
        waiting.delete(message.id)
      }
      return Promise.resolve()
    },
    close: () => Promise.resolve(transport.onclose?.()),
  }
  const connected = server.then((each) => each.connect(transport))
  // Each call of `ask` reports this error.
  connected.catch(() => {})
  return {
    async ask(message) {
      await connected
      if (!('method' in message) || !('id' in message) || message.id === undefined) {
        transport.onmessage?.(message)
        return { jsonrpc: '2.0', id: 0, result: {} }
      }
      const answer = Promise.withResolvers<JSONRPCMessage>()
      waiting.set(message.id, answer.resolve)
      transport.onmessage?.(message)
      return answer.promise
    },
    close: () => void server.then((each) => each.close()).catch(() => {}),
  }
}
