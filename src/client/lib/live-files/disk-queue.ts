import { logger } from '../window-logger.ts'

export type DiskQueue = {
  /** Runs a task behind all that was asked for before it. Settles after the task, however it went. */
  run: (task: () => Promise<unknown>) => Promise<void>
  /** Reads the disk behind all that was asked for before it. One that still waits covers this one too. */
  pull: (read: () => Promise<unknown>) => Promise<void>
  /** Settles when all that was asked for so far is done. */
  settled: () => Promise<void>
}

type DiskQueueOptions = {
  /** Names the file's editor in the log. */
  label: string
  /** Hears why a task failed. A failed pull is only logged: it costs the person nothing, and the next change brings another. */
  onError?: (detail: string) => void
}

/** All work on the disk for one open file, one task after the other. */
export function createDiskQueue({ label, onError }: DiskQueueOptions): DiskQueue {
  let tail = Promise.resolve()
  let waitingPull: Promise<void> | undefined

  const queue = (task: () => Promise<unknown>, onFailure?: (detail: string) => void) =>
    (tail = tail.then(task).then(
      () => {},
      (error: unknown) => {
        logger.error(`${label}:`, error)
        onFailure?.(error instanceof Error && error.message ? error.message : 'Could not save')
      },
    ))

  return {
    run: (task) => queue(task, onError),
    pull: (read) =>
      (waitingPull ??= queue(() => {
        waitingPull = undefined
        return read()
      })),
    settled: () => tail,
  }
}
