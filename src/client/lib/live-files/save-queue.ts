import { SAVE_DEBOUNCE_MS, SAVE_MAX_WAIT_MS } from '../../../shared/save-pace.ts'
import { createDiskQueue, type DiskQueue } from './disk-queue.ts'

/** Whether the disk holds what is on screen; an error comes with its detail. */
export type SaveStatus = 'unsaved' | 'saving' | 'saved' | 'error'
export type OnSaveStatus = (status: SaveStatus, detail?: string) => void

export type SaveQueue = Pick<DiskQueue, 'pull'> & {
  /** Asks for a save after a pause, which each call begins anew. It never comes later than `SAVE_MAX_WAIT_MS` after the first one. */
  schedule: (waitMs?: number) => void
  /** Saves now what waits to be saved, or could not be saved the last time. */
  flush: () => Promise<void>
  /** Waits for the disk; answers whether nothing is left to save. */
  idle: () => Promise<boolean>
  /** Drops a save that is only scheduled. */
  cancel: () => void
}

/** One save may lead to the next, when another writer was quicker or the person types on. */
export const FLUSH_ROUNDS = 6

type SaveQueueOptions = { label: string; onStatus: OnSaveStatus; save: () => Promise<void> }

/** Saves an open file soon after the person pauses, and often enough while they don't. */
export function createSaveQueue({ label, onStatus, save }: SaveQueueOptions): SaveQueue {
  let timer: ReturnType<typeof setTimeout> | undefined
  let pendingSince = 0
  let isSaveWaiting = false
  let hasFailed = false
  const disk = createDiskQueue({
    label,
    onError(detail) {
      hasFailed = true
      onStatus('error', detail)
    },
  })

  function queueSave() {
    clearTimeout(timer)
    timer = undefined
    pendingSince = 0
    if (isSaveWaiting) return
    isSaveWaiting = true
    void disk.run(() => {
      isSaveWaiting = false
      hasFailed = false
      return save()
    })
  }
  const isDone = () => !isSaveWaiting && timer === undefined

  return {
    pull: disk.pull,
    schedule(waitMs = SAVE_DEBOUNCE_MS) {
      clearTimeout(timer)
      const now = Date.now()
      pendingSince ||= now
      onStatus('unsaved')
      timer = setTimeout(queueSave, Math.max(0, Math.min(waitMs, pendingSince + SAVE_MAX_WAIT_MS - now)))
    },
    async flush() {
      if (hasFailed) queueSave()
      for (let round = 0; round < FLUSH_ROUNDS; round++) {
        if (timer !== undefined) queueSave()
        await disk.settled()
        if (isDone()) return
      }
    },
    async idle() {
      await disk.settled()
      return isDone()
    },
    cancel() {
      clearTimeout(timer)
      timer = undefined
    },
  }
}
