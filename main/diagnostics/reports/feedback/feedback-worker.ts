import { parentPort } from 'node:worker_threads'
import { describeParts, type ToDescribe } from './feedback-parts.ts'

// The worker thread of `describe-feedback.ts`. An error ends the thread and is reported.

parentPort?.once('message', (asked: ToDescribe) => {
  void describeParts(asked).then((described) => parentPort?.postMessage(described))
})
