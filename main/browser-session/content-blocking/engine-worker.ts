import { parentPort, workerData } from 'node:worker_threads'
import { buildEngine } from './engine.ts'

// The worker thread of `load-engine.ts`.
parentPort?.postMessage(buildEngine(workerData as string))
