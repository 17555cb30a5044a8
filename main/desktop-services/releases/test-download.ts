import { setTimeout as wait } from 'node:timers/promises'
import { publisher } from '../../base/publisher.ts'

const STEP_MS = 400

let running: Promise<void> | undefined

/** Lets developers see what windows show of an update that downloads, in a build that has none. */
export const testDownload = (): Promise<void> => (running ??= download().finally(() => (running = undefined)))

async function download() {
  for (let progress = 0; progress <= 100; progress += 10) {
    publisher.publish('updates.status', { status: { type: 'downloading', progress } })
    await wait(STEP_MS, undefined, { ref: false })
  }
  publisher.publish('updates.status', { status: { type: 'inactive', notifyUser: false } })
}
