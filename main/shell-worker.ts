import { parentPort } from 'node:worker_threads'
import { startWorkerLoop } from './shell/worker/worker-loop.ts'

// The thread of the agent's shells.

if (!parentPort) throw new Error('This file runs as a worker of the main process')
startWorkerLoop(parentPort)
