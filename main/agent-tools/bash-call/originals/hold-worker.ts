import { parentPort } from 'node:worker_threads'
import { createHeldFiles, NO_CHANGES } from './held-files.ts'
import type { HoldAsked, HolderMessage } from './file-holder.ts'

// The thread that remembers what files held before commands changed them.

if (!parentPort) throw new Error('This file runs as a worker of the main process')
const port = parentPort
const files = createHeldFiles()

port.on('message', (asked: HoldAsked) => {
  if ('persons' in asked) return files.take(asked.persons)
  if ('movedTo' in asked) {
    const changes = { ...NO_CHANGES, moved: files.movedTo(asked.movedTo) }
    return port.postMessage({ call: asked.call, changes } satisfies HolderMessage)
  }
  const { call, isLetGo, places } = asked
  if (places) files.hold(call, places)
  if (isLetGo) files.letGo(call)
  port.postMessage({ call, changes: places || isLetGo ? NO_CHANGES : files.changed(call) } satisfies HolderMessage)
})
port.postMessage('started' satisfies HolderMessage)
