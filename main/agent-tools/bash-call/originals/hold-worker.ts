import { parentPort } from 'node:worker_threads'
import { createHeldFiles, NO_CHANGES } from './held-files.ts'
import type { HoldAsked, HolderMessage } from './file-holder.ts'
import { createLargeFiles } from './large-files.ts'

// The thread that remembers what files held before commands changed them.

if (!parentPort) throw new Error('This file runs as a worker of the main process')
const port = parentPort
/** How often to look whether others need the room of held files. A fast disk takes less than a gigabyte in that time. */
const LOOK_EVERY_MS = 250
const largeFiles = createLargeFiles()
const files = createHeldFiles(undefined, largeFiles)

port.on('message', (asked: HoldAsked) => {
  if (asked === 'rest') return largeFiles.rest()
  if ('persons' in asked) return files.take(asked.persons)
  if ('movedTo' in asked) {
    const changes = { ...NO_CHANGES, moved: files.movedTo(asked.movedTo) }
    return port.postMessage({ call: asked.call, changes } satisfies HolderMessage)
  }
  const { call, isLetGo, large, places } = asked
  if (places) files.hold(call, places, large)
  if (isLetGo) files.letGo(call)
  port.postMessage({ call, changes: places || isLetGo ? NO_CHANGES : files.changed(call) } satisfies HolderMessage)
})
setInterval(() => largeFiles.makeRoom(), LOOK_EVERY_MS)
port.postMessage('started' satisfies HolderMessage)
