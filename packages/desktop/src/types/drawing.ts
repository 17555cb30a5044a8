/** Pages drawn out of sight, for pictures and PDF files, in a browser of their own. */
export type Drawing = {
  /** Loads an address, an HTML text or a saved page (MHTML) and lends it to `work`. */
  page<Value>(source: DrawingSource, work: (page: DrawnPage) => Promise<Value>): Promise<Value>
}

export type DrawingSource = {
  from: { address: string } | { html: string } | { mhtml: string }
  width: number
  height: number
  scale?: number
  scheme?: 'light' | 'dark'
  /** Whether the page may load this address; nothing beyond its own source when missing. */
  allow?: (address: string) => boolean
}

export type DrawnPage = {
  /** A PNG; the page's own background is left out where `transparent` is set. */
  picture(options?: { transparent?: boolean; whole?: boolean }): Promise<Uint8Array>
  pdf(options?: { landscape?: boolean; width?: number; height?: number; background?: boolean }): Promise<Uint8Array>
}
