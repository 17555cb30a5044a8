import { parentPort } from 'node:worker_threads'
import { createHeldFiles, NO_CHANGES } from './held-files.ts'
import type { HoldAsked, HolderMessage } from './file-holder.ts'
import { createLargeFiles } from './large-files.ts'

// The thread that remembers what files held before commands changed them.

if (!parentPort) throw new Error('This file runs as a worker of the main process')
const port = parentPort
const LOOK_EVERY_MS = 1000
const largeFiles = createLargeFiles()
const files = createHeldFiles(undefined, largeFiles)

port.on('message', (asked: HoldAsked) => {
  if (asked === 'look') return largeFiles.look()
  if ('persons' in asked) return files.take(asked.persons)
  if ('movedTo' in asked) {
    const changes = { ...NO_CHANGES, moved: files.movedTo(asked.movedTo) }
    return port.postMessage({ call: asked.call, changes } satisfies HolderMessage)
  }
  const { call, copied, isLetGo, large, places } = asked
  if (places) files.hold(call, places, large)
  if (copied !== undefined) largeFiles.release(copied)
  if (isLetGo) files.letGo(call)
  const isTold = places || copied !== undefined || isLetGo
  port.postMessage({ call, changes: isTold ? NO_CHANGES : files.changed(call) } satisfies HolderMessage)
})
/** The main thread tells when a program waits, unless it waits for the same file itself. */
setInterval(() => largeFiles.look(), LOOK_EVERY_MS)
port.postMessage('started' satisfies HolderMessage)
