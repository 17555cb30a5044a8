/** Gives the agent's Node.js scripts a global `tesselwick`. It connects only when it is used. */
export const NODE_MODULE = `import { connect } from 'node:net'
import { createInterface } from 'node:readline'

const { TESSELWICK_CHANNEL: address, TESSELWICK_CHANNEL_TOKEN: token } = process.env
const waiting = new Map()
let connection
let count = 0

function open() {
  const [host, port] = address.split(':')
  const socket = connect(Number(port), host)
  socket.write(token + '\\n')
  socket.on('error', () => {})
  socket.on('close', () => {
    connection = undefined
    for (const { reject } of waiting.values()) reject(new Error('The app closed the connection.'))
    waiting.clear()
  })
  createInterface({ input: socket }).on('line', (line) => {
    const { id, error, ...reply } = JSON.parse(line)
    const { resolve, reject } = waiting.get(id) ?? {}
    waiting.delete(id)
    if (waiting.size === 0) socket.unref()
    if (error) reject?.(Object.assign(new Error(error.message), { kind: error.kind, error }))
    else resolve?.(reply)
  })
  return socket
}

function ask(request) {
  if (!address || !token) return Promise.reject(new Error('This script was not started by a shell command of its own.'))
  return new Promise((resolve, reject) => {
    connection ??= open()
    connection.ref()
    const id = ++count
    waiting.set(id, { resolve, reject })
    connection.write(JSON.stringify({ id, request }) + '\\n')
  })
}

globalThis.tesselwick = {
  capabilities: async () => (await ask({ kind: 'describe' })).capabilities,
  call: async (capability, args = {}) => (await ask({ capability, args })).result,
}
`
