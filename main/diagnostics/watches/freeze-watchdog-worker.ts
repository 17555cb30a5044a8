import { parentPort, workerData } from 'node:worker_threads'
import { runFreezeWatchdog, type WatchdogData } from './run-freeze-watchdog.ts'

// The worker thread that notices when the main thread freezes.

if (!parentPort) throw new Error('This file runs as a worker of the main process')
const port = parentPort
runFreezeWatchdog(workerData as WatchdogData, (message) => port.postMessage(message))
