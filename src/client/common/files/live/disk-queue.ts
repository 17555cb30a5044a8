import { logger } from '../../base/window-logger.ts'

export type DiskQueue = {
  /** Runs a task after all earlier ones. Settles after the task, even if it fails. */
  run: (task: () => Promise<unknown>) => Promise<void>
  /** Reads the file after all earlier tasks. If another read is still waiting, that one is enough. */
  pull: (read: () => Promise<unknown>) => Promise<void>
  /** Settles when all tasks so far are done. */
  settled: () => Promise<void>
}

type DiskQueueOptions = {
  /** Names the file's editor in the log. */
  label: string
  /** Called with the reason if a task fails. A failed pull is only logged, since nothing is lost and the next change triggers another. */
  onError?: (detail: string) => void
}

/** Runs all disk work for an open file, one task after the other. */
export function createDiskQueue({ label, onError }: DiskQueueOptions): DiskQueue {
  let tail = Promise.resolve()
  let waitingPull: Promise<void> | undefined

  const queue = (task: () => Promise<unknown>, onFailure?: (detail: string) => void) =>
    (tail = tail.then(task).then(
      () => {},
      (error: unknown) => {
        logger.error(`${label}:`, error)
        onFailure?.(error instanceof Error && error.message ? error.message : 'Couldn’t save')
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
