/** A request to the app's private file host. Only the app's own windows can make one. */
export type OriginRequest = {
  method: string
  /** Below the host, decoded, without a leading slash. It may still hold `..`: resolve it before judging it. */
  path: string
  query: URLSearchParams
  headers: Record<string, string | undefined>
  /** What the page sent along. */
  body: AsyncIterable<Uint8Array>
  /** Aborts when the page no longer waits. */
  signal: AbortSignal
}

/** An answer that is sent as it comes. */
type StreamedAnswer = {
  status?: number
  headers?: Record<string, string>
  body?: string | Uint8Array | AsyncIterable<Uint8Array>
}

/** Content of a known size, of which the page may ask for parts: files, media. */
export type RangedAnswer = {
  size: number
  headers?: Record<string, string>
  /** The bytes from `start` up to `end`, without the one at `end`. */
  read(start: number, end: number): AsyncIterable<Uint8Array>
  /** Called once when the answer is sent or given up, also when nothing was read. */
  done?(): void
}

export type OriginAnswer = StreamedAnswer | RangedAnswer
export type OriginHandler = (request: OriginRequest) => OriginAnswer | Promise<OriginAnswer>

export type Origin = {
  /** Answers the addresses of one host, such as "files" or "thumbnails". */
  handle(host: string, handler: OriginHandler): () => void
  /**
   * The same for what holds nothing private, at an address without this run's secret: documents in which strangers' scripts run, which
   * see where they are.
   */
  handleOpen(host: string, handler: OriginHandler): () => void
  /** The address for a page of the app. It holds this run's secret: never store or show it. */
  addressOf(host: string, path: string): string
}
