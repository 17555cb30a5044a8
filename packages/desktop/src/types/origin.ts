/** A request to the app's private file host. Only the app's own windows can send one. */
export type OriginRequest = {
  method: string
  /** The decoded path below the host, without a leading slash. It may still contain `..`, so resolve it before checking it. */
  path: string
  query: URLSearchParams
  headers: Record<string, string | undefined>
  body: AsyncIterable<Uint8Array>
  /** Aborts when the page stops waiting. */
  signal: AbortSignal
}

/** An answer that is sent while it is being produced. */
type StreamedAnswer = {
  status?: number
  headers?: Record<string, string>
  body?: string | Uint8Array | AsyncIterable<Uint8Array>
}

/** Content of a known size, such as files and media. The page may ask for ranges of it. */
export type RangedAnswer = {
  size: number
  headers?: Record<string, string>
  /** The bytes from `start` up to `end`, without the one at `end`. */
  read(start: number, end: number): AsyncIterable<Uint8Array>
  /** Called once when the answer has been sent or given up, even if nothing was read. */
  done?(): void
}

export type OriginAnswer = StreamedAnswer | RangedAnswer
export type OriginHandler = (request: OriginRequest) => OriginAnswer | Promise<OriginAnswer>

export type Origin = {
  /** Answers requests to one host, such as "files" or "thumbnails". Returns a function that stops this. */
  handle(host: string, handler: OriginHandler): () => void
  /**
   * Like `handle`, for content that isn't private, at addresses without this run's secret. For documents with strangers' scripts, which can
   * see their own address.
   */
  handleOpen(host: string, handler: OriginHandler): () => void
  /** The address for the app's own pages. It contains this run's secret, so never store or show it. */
  addressOf(host: string, path: string): string
}
