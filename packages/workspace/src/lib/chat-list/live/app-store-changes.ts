import { host } from '../../host.ts'
import { chatListApps } from '../neighbours.ts'

let listeners = 0
let subscription: Promise<() => void> | undefined

/**
 * Publishes every change of the workspace's apps as `app.updated`, once for all listeners together. Returns a function that stops this
 * listener. When the last one stops, publishing ends.
 */
export function sayAppStoreChanges(): () => void {
  listeners++
  subscription ??= chatListApps()
    .subscribeApps(() => host.publisher.publish('app.updated', null))
    .catch((error: unknown) => {
      host.captureException(error)
      return () => {}
    })
  let isListening = true
  return () => {
    if (!isListening) return
    isListening = false
    if (--listeners) return
    const ended = subscription
    subscription = undefined
    void ended?.then((stop) => stop())
  }
}
