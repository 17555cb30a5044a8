import { parentPort, workerData } from 'node:worker_threads'
import { measureFolders, type DuWalk } from './walk.ts'

// The thread of one `du` command, so that a large folder doesn't block other commands.

parentPort?.postMessage(measureFolders(workerData as DuWalk))
