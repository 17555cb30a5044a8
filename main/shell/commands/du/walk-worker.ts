import { parentPort, workerData } from 'node:worker_threads'
import { measureFolders, type DuWalk } from './walk.ts'

// The thread of one du: a large folder holds up no other command.

parentPort?.postMessage(measureFolders(workerData as DuWalk))
