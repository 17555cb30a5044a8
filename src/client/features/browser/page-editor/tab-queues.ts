import { createDiskQueue, type DiskQueue } from '../../../common/files/live/disk-queue.ts'

type Held = { queue: DiskQueue; users: number }
const tabQueues = new Map<string, Held>()

/** The queue for all disk work of a page that a tab is editing. It is removed when its last user releases it. */
export function acquireTabQueue(tabId: string): { queue: DiskQueue; release: () => void } {
  const held = tabQueues.get(tabId) ?? { queue: createDiskQueue({ label: 'page editor' }), users: 0 }
  tabQueues.set(tabId, held)
  held.users++
  return {
    queue: held.queue,
    release() {
      held.users--
      if (!held.users && tabQueues.get(tabId) === held) tabQueues.delete(tabId)
    },
  }
}
