/** "interrupted" waits for the connection to come back; the last three are ends. */
export const DOWNLOAD_STATES = ['progressing', 'interrupted', 'completed', 'canceled', 'failed'] as const
type DownloadState = (typeof DOWNLOAD_STATES)[number]

/** A file that the person downloaded from a page, or is downloading. */
export type DownloadRecord = {
  id: string
  /** As its server suggested it. */
  filename: string
  /** Null while none is chosen, and where no folder could take it. */
  path: string | null
  url: string
  receivedBytes: number
  /** 0 while it is not known. */
  totalBytes: number
  /** In milliseconds since 1970, as the end. */
  startedAt: number
  endedAt?: number
  state: DownloadState
}

/** How a download ended that a page began. There is a file if it has a path. `isRefused`: the person’s folder for downloads took none. */
export type DownloadEnd = { filename: string; path?: string; isRefused?: true }

/** `exists`: the finished file is still where it was saved. */
export type ListedDownload = DownloadRecord & { exists: boolean }

export const isRunning = ({ state }: Pick<DownloadRecord, 'state'>): boolean => state === 'progressing' || state === 'interrupted'
