import { parentPort } from 'node:worker_threads'
import { describeParts, type ToDescribe } from './feedback-parts.ts'

// The thread of `describe-feedback.ts`. An error in it ends it, and is told.

parentPort?.once('message', (asked: ToDescribe) => {
  void describeParts(asked).then((described) => parentPort?.postMessage(described))
})
