import { StandardRPCLink } from '@orpc/client/standard'
import { decodeResponseMessage, encodeRequestMessage, experimental_ClientPeerWithoutCodec as Peer } from '@orpc/standard-server-peer'

const CONNECTING = 0
const OPEN = 1

/** Without a reason, the library creates three errors with stacks for every call that ended successfully. */
const ENDED = new DOMException('The call has ended', 'AbortError')

class QuietPeer extends Peer {
  override close({ id, reason = ENDED }: Parameters<Peer['close']>[0] = {}) {
    super.close({ id, reason })
  }
}

/** Sends calls over a window's port. Calls made before the port is open wait for it. Open calls fail when it closes. */
export function createLink(port: WebSocket): StandardRPCLink<object> {
  const settled = new Promise((resolve) => {
    for (const name of ['open', 'close']) port.addEventListener(name, resolve, { once: true })
  })
  const peer = new QuietPeer(async ([id, type, payload]) => {
    const data = await encodeRequestMessage(id, type, payload)
    if (port.readyState === CONNECTING) await settled
    if (port.readyState !== OPEN) throw new Error('The window has no connection to the main process')
    port.send(data as Parameters<WebSocket['send']>[0])
  })
  port.addEventListener(
    'message',
    ({ data }) => void decodeResponseMessage(data as string | ArrayBuffer).then((message) => peer.message(message)),
  )
  port.addEventListener('close', () =>
    peer.close({ reason: new DOMException('The connection to the main process was lost', 'AbortError') }),
  )
  return new StandardRPCLink(
    {
      async call(request) {
        const response = await peer.request(request)
        return { ...response, body: () => Promise.resolve(response.body) }
      },
    },
    { url: 'http://orpc' },
  )
}

/** Caches namespaces. The library creates a new one, with all its helpers, at every access. */
export function keepingNamespaces<Client extends object>(client: Client): Client {
  const kept = new Map<string | symbol, unknown>()
  return new Proxy(client, {
    get(target, name) {
      if (!kept.has(name)) {
        const member: unknown = Reflect.get(target, name)
        kept.set(name, typeof member === 'object' && member ? keepingNamespaces(member) : member)
      }
      return kept.get(name)
    },
  })
}
