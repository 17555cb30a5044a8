import { SAVE_DEBOUNCE_MS, SAVE_MAX_WAIT_MS } from '../../../../shared/save-pace.ts'
import { createDiskQueue, type DiskQueue } from './disk-queue.ts'

/** Whether what is on screen has been saved. An error has more details. */
export type SaveStatus = 'unsaved' | 'saving' | 'saved' | 'error'
export type OnSaveStatus = (status: SaveStatus, detail?: string) => void

export type SaveQueue = Pick<DiskQueue, 'pull'> & {
  /** Requests a save after a pause. Each call restarts the pause, but the save comes at most `SAVE_MAX_WAIT_MS` after the first one. */
  schedule: (waitMs?: number) => void
  /** Saves now what is waiting to be saved or failed to be. */
  flush: () => Promise<void>
  /** Waits for the disk. Returns whether everything is saved. */
  idle: () => Promise<boolean>
  /** Cancels a save that hasn't started. */
  cancel: () => void
}

/** A save may require another one, if another writer was faster or the person goes on typing. */
export const FLUSH_ROUNDS = 6

type SaveQueueOptions = { label: string; onStatus: OnSaveStatus; save: () => Promise<void> }

/** Saves an open file soon after the person pauses, and at intervals while they don't. */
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
