import { parentPort } from 'node:worker_threads'
import { type Changes, createHeldFiles, NO_CHANGES } from './held-files.ts'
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
  port.postMessage({ call: asked.call, changes: answerTo(asked) } satisfies HolderMessage)
})

function answerTo(asked: Extract<HoldAsked, { call: number }>): Changes {
  if ('movedTo' in asked) return { ...NO_CHANGES, moved: files.movedTo(asked.movedTo) }
  if ('became' in asked) return files.changed(asked.call, asked.became)
  if ('isLetGo' in asked) files.letGo(asked.call)
  else if (asked.isLook) files.look(asked.call, asked.places)
  else files.hold(asked.call, asked.places, asked.large)
  return NO_CHANGES
}
setInterval(() => largeFiles.makeRoom(), LOOK_EVERY_MS)
port.postMessage('started' satisfies HolderMessage)
