/** "interrupted" waits for the connection to come back. The last three are final. */
export const DOWNLOAD_STATES = ['progressing', 'interrupted', 'completed', 'canceled', 'failed'] as const
type DownloadState = (typeof DOWNLOAD_STATES)[number]

/** A file that the person has downloaded from a page, or is downloading. */
export type DownloadRecord = {
  id: string
  /** The name that the server suggested. */
  filename: string
  /** Null until a path is chosen, and if the file couldn't be saved in any folder. */
  path: string | null
  url: string
  receivedBytes: number
  /** 0 while the size is unknown. */
  totalBytes: number
  /** In milliseconds since 1970, like the end. */
  startedAt: number
  endedAt?: number
  state: DownloadState
  /** Set if it failed because the disk is full. */
  isDiskFull?: true
}

/**
 * How a download ended that a page had started. With a `path`, the file exists. `isRefused`: it couldn't be saved in the person’s folder
 * for downloads.
 */
export type DownloadEnd = { filename: string; path?: string; isRefused?: true } & Pick<DownloadRecord, 'isDiskFull'>

/** `exists`: the finished file is still where it was saved. */
export type ListedDownload = DownloadRecord & { exists: boolean }

export const isRunning = ({ state }: Pick<DownloadRecord, 'state'>): boolean => state === 'progressing' || state === 'interrupted'
